// Settings that the sanitizers' run-time libraries ask a program for, so that a test behaves alike however it is
// started. The files say what Qt and its neighbours do inside.
extern "C" {
__attribute__((visibility("default"))) const char* __lsan_default_options() {
    return "suppressions=" SUPPRESSIONS "leaks:print_suppressions=0";
}
__attribute__((visibility("default"))) const char* __ubsan_default_options() {
    return "print_stacktrace=1";
}
__attribute__((visibility("default"))) const char* __tsan_default_options() {
    return "suppressions=" SUPPRESSIONS "threads:ignore_noninstrumented_modules=1";
}
}
