// Defines one writable integer with external linkage, starting at 1.
int variable = 1;
