#pragma once

#include <functional>
#include <memory>

// ParallelFor in two steps: the other threads begin at once, and the one that started the loop joins them
// when it has time. Where there are no others, it does all the work then.
class StartedLoop {
public:
    StartedLoop(int count, std::function<void(int)>);
    ~StartedLoop(); // waits for the calls that have begun; the others are left out

    void Finish(); // once. Returns when all are done; one exception comes out.

private:
    struct State;

    std::unique_ptr<State> state;
};
