// What a test tries to load: a module that calls a function that no controller has, and one that has no entries.

#ifdef CALLS_UNKNOWN_FUNCTION
extern "C" void misspelt_platform_function();
extern "C" __attribute__((visibility("default"))) void work() { misspelt_platform_function(); }
#endif
