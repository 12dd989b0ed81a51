/// What a module does when it ends, the destruction of its static objects included: the newest handler runs first.
#pragma once

extern "C" {

/// Registers a handler. Returns 0, or -1 when there is no memory: the handler is then not registered.
int vorta_atexit(void (*handler)(void));
/// Runs all handlers, each once.
void vorta_finalize(void);

} // extern "C"
