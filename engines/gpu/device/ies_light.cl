// Empty: lights with measured distributions would stand here, but no plug-in gives a record of one.
