// Runs actions on the main thread. Any thread may post them.
#pragma once

#include <functional>

namespace plom {

// Runs the action on the main thread, in this frame or in the next.
void PostToMainThread(std::function<void()> action);

// Checks the condition in each frame, and runs the action as soon as it is true. If the condition throws, the exception
// is logged and the action runs, too.
void PostToMainThreadWhen(std::function<bool()> condition, std::function<void()> action);

// Called by the frame loop: runs all posted actions, also those that the actions post. Exceptions are logged.
void RunPostedActions();

void RegisterMainThread();
bool IsMainThread();

}  // namespace plom
