#include "life_cycle/exit_handlers.h"

#include <cstdint>
#include <cstdlib>
#include <new>

namespace
{

using Handler = void (*)();

struct Block
{
    Block* older;
    int16_t used;
    int16_t capacity;
    Handler* handlers() { return reinterpret_cast<Handler*>(this + 1); }
};

constexpr int16_t first_capacity = 6;
constexpr int16_t further_capacity = 20;

/// Enough for most modules, so that they need no memory for it.
constinit struct
{
    Block head{nullptr, 0, first_capacity};
    Handler handlers[first_capacity] = {};
} first_block;

constinit Block* newest = &first_block.head;

Block* addBlock()
{
    auto* block = static_cast<Block*>(std::malloc(sizeof(Block) + further_capacity * sizeof(Handler)));
    if (block)
        newest = new (block) Block{newest, 0, further_capacity};
    return block;
}

} // namespace

int vorta_atexit(Handler handler)
{
    if (newest->used == newest->capacity && !addBlock())
        return -1;
    newest->handlers()[newest->used++] = handler;
    return 0;
}

/// A handler is taken out before it runs: it may register further ones, and a second call finds none.
void vorta_finalize()
{
    for (;;) {
        if (newest->used > 0) {
            newest->handlers()[--newest->used]();
        } else if (newest->older) {
            Block* done = newest;
            newest = done->older;
            std::free(done);
        } else {
            return;
        }
    }
}
