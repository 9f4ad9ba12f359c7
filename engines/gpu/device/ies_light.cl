// Lights with measured distributions. No plug-in gives a record of one.
