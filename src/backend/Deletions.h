// Deletions whose answer was lost. The organisation does not know the thing any more when it is asked again: then it is
// done.
#pragma once

#include <set>
#include <string>

#include "Routine.h"

namespace plom {

class Deletions {
 public:
  // Fails as the request does, unless the thing is gone since an earlier try. Outlives the routine.
  Routine Delete(std::string thing, Routine request);

 private:
  std::set<std::string> _perhapsGone;
};

}  // namespace plom
