// Runs actions on the main thread. Any thread may post them.
#pragma once

#include <functional>

namespace plom {

// Runs the action on the main thread, in this frame or in the next.
void PostToMainThread(std::function<void()> action);

// Checks the condition in each frame, and runs the action once, as soon as the condition is true. If the condition
// throws, logs the exception and runs the action anyway.
void PostToMainThreadWhen(std::function<bool()> condition, std::function<void()> action);

// Called by the frame loop: runs all posted actions, also those that the actions post. Exceptions are logged.
void RunPostedActions();

void RegisterMainThread();
bool IsMainThread();

}  // namespace plom
