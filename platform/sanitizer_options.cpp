// The leak check hangs under the emulator, at the end of every program: already while the tests are listed.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options()
{
    return "detect_leaks=0";
}
