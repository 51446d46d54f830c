// Hands work over to the main thread.
#pragma once

#include <functional>

namespace plom {

// Runs the action on the main thread in the next frame, or later in this one; any thread may call it.
void PostToMainThread(std::function<void()> action);

// Runs the action in the first frame in which the condition holds, or throws.
void PostToMainThreadWhen(std::function<bool()> condition, std::function<void()> action);

// The frame loop drains everything that is posted, also by the actions themselves. An action that throws is logged.
void RunPostedActions();

void RegisterMainThread();
bool IsMainThread();

}  // namespace plom
