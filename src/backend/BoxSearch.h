// Finds all placemarks in a box. A service returns a limited number of records and may omit any of the others. So if a
// response reaches the limit, the box is divided into quarters, and each is searched separately.
#pragma once

#include <functional>

#include "PlacemarkSearch.h"
#include "Routine.h"

namespace plom {

class BoxSearch {
 public:
  using Response = PlacemarksSearchResultPtr;
  using SendRequest = std::function<RoutineOf<Response>(const PlacemarkSearchInBboxRequest&)>;

  using ResponseHandler = std::function<void(const Response&)>;

  // If more than one request is needed, onResponse is called with each response as soon as it comes.
  explicit BoxSearch(SendRequest sendRequest, ResponseHandler onResponse = {})
      : _sendRequest(std::move(sendRequest)), _onResponse(std::move(onResponse)) {}

  // Sends at most 21 requests, one after the other, for the largest boxes first. The result is a PartialSuccess if it
  // still may lack records, or if the request for a quarter failed. The box must ask for records of the size Base. This
  // object must outlive the routine.
  RoutineOf<Response> Find(PlacemarkSearchInBboxRequest box);
  // The last failure of a request for a quarter, or null. Another search may succeed.
  const std::exception_ptr& Failure() const { return _failure; }

 private:
  Routine SearchQuarters(std::size_t part);

  const SendRequest _sendRequest;
  const ResponseHandler _onResponse;
  struct Part {
    PlacemarkSearchInBboxRequest Box;
    Response Found;  // null once the responses for its four quarters have replaced it
  };
  std::vector<Part> _searchedBoxes;  // in the order of their responses
  std::exception_ptr _failure;
};

}  // namespace plom
