// Finds the placemarks in a box, even if there are more than the service returns for one request. If a response reaches
// the request's limit, the box is divided into quarters, and each quarter is searched separately.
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

  // If several requests are needed, calls onResponse with each response as soon as it arrives.
  explicit BoxSearch(SendRequest sendRequest, ResponseHandler onResponse = {})
      : _sendSearchRequest(std::move(sendRequest)), _onResponse(std::move(onResponse)) {}

  // Sends up to 21 requests, one after the other. The result's status is PartialSuccess if records may be missing, for
  // example because the request for a quarter has failed. box.Size must be PlacemarkSize::Base. This object must
  // outlive the routine.
  RoutineOf<Response> Find(PlacemarkSearchInBboxRequest box);
  // Returns the exception of the last failed request for a quarter, or null if no such request has failed.
  const std::exception_ptr& Failure() const { return _lastQuarterFailure; }

 private:
  Routine SearchQuarters(std::size_t boxIndex);

  const SendRequest _sendSearchRequest;
  const ResponseHandler _onResponse;
  struct SearchedBox {
    PlacemarkSearchInBboxRequest Box;
    Response SearchResult;  // null once all four quarters of this box have been searched successfully
  };
  std::vector<SearchedBox> _searchedBoxes;  // in the order of their responses
  std::exception_ptr _lastQuarterFailure;
};

}  // namespace plom
