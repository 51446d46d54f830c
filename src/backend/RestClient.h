// Sends requests to one service: fills in address templates, sends JSON and converts JSON responses to records.
//
//   Routine TagsApiClient::RemoveTag(…) const {
//     return _client.Send(
//         {.Method = "DELETE", .UrlTemplate = "/tags/{tagId}", .Parameters = {{"tagId", tagId.Text()}}});
//   }
#pragma once

#include "HttpExchange.h"
#include "Json.h"

namespace plom {

// An argument that a request needs: a text, list, Guid or pointer that must not be empty or null.
struct RequiredArgument {
  template <class T>
  RequiredArgument(const std::string& name, const T& value)
      : RequiredArgument(name, value, "Value cannot be null: " + name) {}
  template <class T>
  RequiredArgument(const std::string&, const T& value, std::string errorMessage)
      : ErrorMessage(std::move(errorMessage)) {
    if constexpr (requires { value.empty(); })
      IsMissing = value.empty();
    else if constexpr (requires { value.IsEmpty(); })
      IsMissing = value.IsEmpty();
    else
      IsMissing = !value;
  }

  std::string ErrorMessage;
  bool IsMissing = false;
};

inline constexpr const char* JSON_UTF8_CONTENT_TYPE = "application/json; charset=UTF-8";

using RestParameters = std::vector<std::pair<std::string, std::string>>;

struct RestRequest {
  std::string Method = "GET";
  std::string UrlTemplate;                          // address template, relative to the service's address
  std::vector<RequiredArgument> RequiredArguments;  // if one is missing, the routine fails before it sends anything
  RestParameters Parameters;  // values for the {placeholders} in UrlTemplate; percent-encoded in the URL
  HttpHeaders Headers;
  std::string Body;  // JSON
  std::string ContentType = "application/json";
  std::vector<HttpFormPart> Form;

  // The next four members have the same meaning as in HttpRequest.
  double TimeoutSeconds = 0;
  double IdleTimeoutSeconds = DEFAULT_IDLE_TIMEOUT_SECONDS;
  std::size_t MaxResponseBytes = HttpRequest().MaxResponseBytes;
  bool IsIdempotent = false;

  bool IsAuthorized = true;
  bool HasSecretResponse = false;  // if true, the response is neither logged nor quoted in error messages
};

// Parses a JSON response. For an empty or null response, returns a null pointer if T is a pointer, returns an empty
// list if T is a list, and throws JsonError for all other types. Removes null pointers from lists.
template <class T>
T ParseResponse(const std::string& body) {
  constexpr bool ACCEPTS_EMPTY_RESPONSE = json::IsInstanceOf<T, std::shared_ptr> || json::IsInstanceOf<T, std::vector>;
  if (ACCEPTS_EMPTY_RESPONSE && body.empty()) return T();
  const JsonDocument response(body);
  if (!ACCEPTS_EMPTY_RESPONSE && response.Root().IsNull()) throw JsonError("The response is null.");
  T result = response.Root().As<T>();
  if constexpr (json::IsInstanceOf<T, std::vector>)
    if constexpr (json::IsInstanceOf<typename T::value_type, std::shared_ptr>) std::erase(result, nullptr);
  return result;
}

// Runs the request and returns the body of its response.
RoutineOf<std::string> LoadResponseBody(RoutineOf<HttpResponsePtr> request);

class RestClient {
 public:
  // The default parameters fill placeholders for which a request has no value. Throws std::invalid_argument if the
  // address is empty or the session is null.
  RestClient(std::string baseAddress, SessionPtr executionContext, RestParameters defaultParameters = {});

  // Throws RequestFailure unless the response's status is 200, 201 or 204.
  RoutineOf<HttpResponsePtr> Send(RestRequest request) const { return SendAndGetResponse(*this, std::move(request)); }

  // Like Send, but returns the response's JSON as a record of type T.
  template <class T>
  RoutineOf<T> Read(RestRequest request) const {
    return SendAndParse<T>(*this, std::move(request));
  }

  // Like Send, but returns the bytes of an image.
  RoutineOf<std::string> LoadImageBytes(RestRequest request) const {
    request.MaxResponseBytes = MAX_PICTURE_BYTES;
    return LoadResponseBody(Send(std::move(request)));
  }

  // Returns the request with its complete URL, as HttpCoroutineFactory and HttpTaskFactory need it. Throws
  // std::invalid_argument if a required argument is missing.
  HttpRequest Build(RestRequest request) const;

  const SessionPtr& SessionProperties() const { return _sessionProperties; }

 private:
  // These coroutines take the client by value, because it may be destroyed before its requests finish.
  static RoutineOf<HttpResponsePtr> SendAndGetResponse(RestClient client, RestRequest request);
  template <class T>
  static RoutineOf<T> SendAndParse(RestClient client, RestRequest request) {
    const auto exchange = client.CreateExchange(std::move(request));
    co_yield exchange->Send();
    T result{};
    try {
      result = ParseResponse<T>(exchange->Response()->Body);
    } catch (const JsonError&) {
      exchange->ThrowInvalidResponse();
    }
    co_yield result;
  }
  std::shared_ptr<HttpExchange> CreateExchange(RestRequest request) const;

  std::string _baseAddress;
  SessionPtr _sessionProperties;
  RestParameters _defaultParameters;
};

// Returns the parameter "api-version", which most backend requests need, and logs its value.
RestParameters ApiVersionParameter(ILog& log);

}  // namespace plom
