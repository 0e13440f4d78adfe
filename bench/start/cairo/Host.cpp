/*
 * Calls cairo once and exits with 0, as its version isn't 0.
 */
#include <cairo.h>

int main() { return cairo_version() == 0; }
