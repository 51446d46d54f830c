/*
 * Runs a deletion and remembers a thing whose request failed but may have been stored, so that a
 * later 404 or 410 for it counts as success.
 */
#include "Deletions.h"

#include "HttpExchange.h"
#include "Task.h"

namespace plom {

Routine Deletions::Delete(std::string thing, Routine request) {
  constexpr int NOT_FOUND = 404, GONE = 410;
  const Task<> deleting(std::move(request));
  co_yield deleting.Run();
  try {
    deleting.Wait();
  } catch (const RequestFailure& failure) {
    const bool isGone = failure.Status() == NOT_FOUND || failure.Status() == GONE;
    // A 404 on the first try still throws, as the thing enters the set only afterwards.
    if (isGone && _perhapsGone.contains(thing)) co_return;
    if (failure.MayBeStored) _perhapsGone.insert(thing);
    throw;
  }
}

}  // namespace plom
