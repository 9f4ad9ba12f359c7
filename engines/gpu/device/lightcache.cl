// Stored indirect light. Devices follow every path to its end.
