// A single global integer with external linkage, which is zero before any code runs.
int x;
