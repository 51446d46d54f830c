// Everything that lies in a box. A service answers with so many records and no more, and which ones it leaves out is up
// to it: where an answer is as long as it may be, the box's quarters are asked for.
#pragma once

#include <functional>

#include "PlacemarkSearch.h"
#include "Routine.h"

namespace plom {

class BoxSearch {
 public:
  using Answer = PlacemarksSearchResultPtr;
  using Ask = std::function<RoutineOf<Answer>(const PlacemarkSearchInBboxRequest&)>;

  using AnswerHandler = std::function<void(const Answer&)>;

  // What has come is heard at once where the rest is still to be asked for.
  explicit BoxSearch(Ask ask, AnswerHandler hear = {}) : _ask(std::move(ask)), _hear(std::move(hear)) {}

  // One question after the other, and a few at most: the largest parts come first. What is cut off even then is a
  // PartialSuccess, and so it is without a quarter that failed. For records of the size Base. This must outlive the
  // routine.
  RoutineOf<Answer> Find(PlacemarkSearchInBboxRequest box);
  // Why a quarter is missing, which may come another time; or none.
  const std::exception_ptr& Failure() const { return _failure; }

 private:
  Routine AskForQuarters(std::size_t part);

  const Ask _ask;
  const AnswerHandler _hear;
  struct Part {
    PlacemarkSearchInBboxRequest Box;
    Answer Found;  // none once its quarters tell all that it does
  };
  std::vector<Part> _parts;  // as they have come
  std::exception_ptr _failure;
};

}  // namespace plom
