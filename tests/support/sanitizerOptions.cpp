// The sanitizers ask for these settings. The files name what Qt and its neighbours do inside.
extern "C" {
#pragma GCC visibility push(default)
const char* __lsan_default_options() {
    return "suppressions='" SUPPRESSIONS "leaks':print_suppressions=0";
}
const char* __tsan_default_options() {
    return "suppressions='" SUPPRESSIONS "threads':ignore_noninstrumented_modules=1";
}
const char* __ubsan_default_options() {
    return "print_stacktrace=1";
}
#pragma GCC visibility pop
}
