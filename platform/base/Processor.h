#pragma once

// May the code of files named *Avx2.cpp run? Every such file has a portable twin that gives the same bytes.
bool UseAvx2();

// For tests and benchmarks, which run both. Asking for what the processor lacks changes nothing.
void AllowAvx2(bool);
