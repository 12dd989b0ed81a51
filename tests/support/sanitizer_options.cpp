// The leak check hangs under the emulator, already while the tests are listed during the build.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options()
{
    return "detect_leaks=0";
}
