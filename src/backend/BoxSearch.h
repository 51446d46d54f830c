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

  // Sends up to 21 requests, one after the other, for the largest boxes first. box.Size must be PlacemarkSize::Base.
  // The result is a PartialSuccess if records may still be missing, or if the request for a quarter failed. This object
  // must outlive the routine.
  RoutineOf<Response> Find(PlacemarkSearchInBboxRequest box);
  // Returns the failure of the last request for a quarter that failed, or null if none did. A new search may succeed.
  const std::exception_ptr& Failure() const { return _failure; }

 private:
  Routine SearchQuarters(std::size_t part);

  const SendRequest _sendRequest;
  const ResponseHandler _onResponse;
  struct Part {
    PlacemarkSearchInBboxRequest Box;
    Response Found;  // the box's records; null after the responses for its four quarters have replaced them
  };
  std::vector<Part> _searchedBoxes;  // in the order of their responses
  std::exception_ptr _failure;
};

}  // namespace plom
