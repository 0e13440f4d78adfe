// Preloaded into a host that may start no thread
#include <cerrno>

extern "C" int pthread_create(void*, const void*, void* (*)(void*), void*) { return EAGAIN; }
