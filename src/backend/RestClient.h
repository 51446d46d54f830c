// Calls one service: addresses with placeholders, JSON bodies, answers as records.
//
//   Routine TagsApiClient::RemoveTag(…) const {
//     return _client.Send({.Method = "DELETE", .Resource = "/tags/{tagId}", .Parameters = {{"tagId", tagId.Text()}}});
//   }
#pragma once

#include "HttpExchange.h"
#include "Json.h"

namespace plom {

// An argument that a call cannot do without: a text, list, Guid or pointer.
struct RequiredArgument {
  template <class T>
  RequiredArgument(const std::string& name, const T& value)
      : RequiredArgument(name, value, "Value cannot be null: " + name) {}
  template <class T>
  RequiredArgument(const std::string&, const T& value, std::string problem) : Problem(std::move(problem)) {
    if constexpr (requires { value.empty(); })
      IsMissing = value.empty();
    else if constexpr (requires { value.IsEmpty(); })
      IsMissing = value.IsEmpty();
    else
      IsMissing = !value;
  }

  std::string Problem;
  bool IsMissing = false;
};

inline constexpr const char* JSON_IN_UTF8 = "application/json; charset=UTF-8";

using RestParameters = std::vector<std::pair<std::string, std::string>>;

struct RestRequest {
  std::string Method = "GET";
  std::string Resource;                    // relative to the service's address
  std::vector<RequiredArgument> Required;  // the first that is missing fails the routine before anything is sent
  RestParameters Parameters;               // values for the {placeholders}, percent-encoded there
  HttpHeaders Headers;
  std::string Body;  // JSON
  std::string ContentType = "application/json";
  std::vector<HttpFormPart> Form;

  // As in HttpRequest.
  double TimeoutSeconds = 0;
  double IdleTimeoutSeconds = IDLE_TIMEOUT;
  std::size_t MaximumAnswerBytes = HttpRequest().MaximumAnswerBytes;
  bool IsIdempotent = false;

  bool IsAuthorized = true;
  bool HasSecretAnswer = false;  // neither log nor error messages quote it
};

// Reads an answer's JSON. Nothing, or null, is a pointer to nothing or an empty list; for any other type it is a
// JsonError. Records that are null are left out of a list.
template <class T>
T ParseResponse(const std::string& body) {
  constexpr bool MAY_BE_NOTHING = json::Is<T, std::shared_ptr> || json::Is<T, std::vector>;
  if (MAY_BE_NOTHING && body.empty()) return T();
  const JsonDocument answer(body);
  if (!MAY_BE_NOTHING && answer.Root().IsNull()) throw JsonError("The answer is null.");
  T read = answer.Root().As<T>();
  if constexpr (json::Is<T, std::vector>)
    if constexpr (json::Is<typename T::value_type, std::shared_ptr>) std::erase(read, nullptr);
  return read;
}

// The bytes of the answer that the routine brings.
RoutineOf<std::string> BytesOf(RoutineOf<HttpResponsePtr> sending);

class RestClient {
 public:
  // The defaults stand for parameters that a request does not give. A missing address or session is an
  // std::invalid_argument.
  RestClient(std::string baseAddress, SessionPtr executionContext, RestParameters defaults = {});

  // Throws RequestFailure unless its status is 200, 201 or 204.
  RoutineOf<HttpResponsePtr> Send(RestRequest request) const { return SendAndYield(*this, std::move(request)); }

  // The same, with the record of type T in the answer's JSON.
  template <class T>
  RoutineOf<T> Read(RestRequest request) const {
    return SendAndRead<T>(*this, std::move(request));
  }

  // The same, with the bytes of the picture in the answer.
  RoutineOf<std::string> ReadPicture(RestRequest request) const {
    request.MaximumAnswerBytes = MAX_PICTURE_BYTES;
    return BytesOf(Send(std::move(request)));
  }

  // The same request for HttpCoroutineFactory and HttpTaskFactory.
  HttpRequest Build(RestRequest request) const;

  const SessionPtr& Session() const { return _session; }

 private:
  // By value: the client may be gone before its requests end.
  static RoutineOf<HttpResponsePtr> SendAndYield(RestClient client, RestRequest request);
  template <class T>
  static RoutineOf<T> SendAndRead(RestClient client, RestRequest request) {
    const auto exchange = client.Prepare(std::move(request));
    co_yield exchange->Send();
    T answer{};
    try {
      answer = ParseResponse<T>(exchange->Response()->Body);
    } catch (const JsonError&) {
      exchange->ThrowUnreadable();
    }
    co_yield answer;
  }
  std::shared_ptr<HttpExchange> Prepare(RestRequest request) const;

  std::string _baseAddress;
  SessionPtr _session;
  RestParameters _defaults;
};

// The parameters that clients of the backend have in common; logs the version.
RestParameters ApiVersionParameter(ILog& log);

}  // namespace plom
