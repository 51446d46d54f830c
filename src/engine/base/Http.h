// Sends HTTP and HTTPS requests on one I/O thread.
//
// - Certificates are validated.
// - A redirect to another server (other scheme, host or port) is followed without credentials.
// - If another server would receive HttpRequest::Body, the redirect is not followed but returned as the response.
// - Bodies, headers and queries are never logged.
// - If the connection ends without a response, GET, HEAD and idempotent requests are sent again, but no others.
// - By default, a request times out after a minute in which no data is sent or received. Its total time is not limited.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "Jobs.h"

namespace plom {

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

inline constexpr double DEFAULT_IDLE_TIMEOUT_SECONDS = 60;               // seconds without sent or received data
inline constexpr std::size_t MAX_PICTURE_BYTES = std::size_t{64} << 20;  // for responses with a picture or terrain

struct HttpFormPart {
  std::string Name;
  std::string FileName;                        // empty if this part is a text, not a file
  std::string ContentType;                     // if empty, derived from the file name
  std::shared_ptr<const std::string> Content;  // shared by all copies of the request
  std::string FilePath;                        // the file to send instead of Content
};

struct HttpRequest {
  std::string Method = "GET";
  std::string Url;  // sent unchanged, except that blanks are encoded
  HttpHeaders Headers;
  std::string Body;
  std::vector<HttpFormPart> Form;  // if not empty, sent as multipart/form-data instead of Body
  bool IsIdempotent = false;       // may be sent twice, such as a search; not needed for GET and HEAD
  double TimeoutSeconds = 0;       // maximum time for the complete request, on the current clock; 0: no limit
  double IdleTimeoutSeconds = DEFAULT_IDLE_TIMEOUT_SECONDS;  // maximum time in which no data is sent or received
  double ConnectTimeoutSeconds = 20;                         // maximum time until the connection is ready
  std::size_t MaxResponseBytes = std::size_t{512} << 20;     // decompressed; a longer response is a failure
  std::optional<HttpHeaders> RedirectHeaders;                // replaces Headers when a redirect is followed

  // Called on the I/O thread with the number of bytes received so far, and the length of the complete response. Not
  // called if the server sends no length.
  std::function<void(std::uint64_t bytes, std::uint64_t totalBytes)> OnDownloadProgress;
};

// Answered: a complete response was received, with any status.
// ConnectionFailed: the connection could not be made, or ended before the response was complete.
// Failed: another error, such as a response that is too long.
enum class HttpOutcome { Answered, Failed, ConnectionFailed, Cancelled, ConnectionTimedOut, TimedOut };

struct HttpResponse {
  HttpOutcome Outcome = HttpOutcome::Answered;
  int Status = 0;  // 0 without a complete response: see Error
  HttpHeaders Headers;
  std::string Body;                   // decompressed
  std::string Error;                  // why there is no complete response; contains no URL and no secrets
  bool MayHaveReachedServer = false;  // after a failure: true if the complete request was sent

  // The value of the first header with this name, ignoring case. Empty if there is none.
  std::string Header(std::string_view name) const;
};

class HttpCall : public AsyncOperation {
 public:
  virtual const HttpResponse& Response() const = 0;  // throws std::logic_error while IsDone() is false
  virtual void Cancel() = 0;                         // a running request ends with the outcome Cancelled
};

// Starts a request. Calls onDone exactly once, on the I/O thread, right before IsDone() becomes true.
std::shared_ptr<HttpCall> SendHttp(HttpRequest request, std::function<void(const HttpResponse&)> onDone = {});

void SetHttpConnectionsPerServer(int count);  // maximum number; call it before the first request

// Cancels all requests and ends the I/O thread. The next request starts a new thread.
void StopHttp();

// While isOffline is true, all requests fail as if there were no network, also those that are already running.
void SetHttpOffline(bool isOffline);

// Trusts the certificate authorities in this file instead of the system's. Needed on phones, which have no system file
// with authorities, and for test servers with their own authority. An empty path restores the system's authorities.
void SetHttpCertificateAuthority(std::string path);

// Replaces each "{name}" by its value, percent-encoded. Throws std::invalid_argument if a value is missing.
std::string FillUrlTemplate(std::string_view pattern, const std::vector<std::pair<std::string, std::string>>& values);

}  // namespace plom
