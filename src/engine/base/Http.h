// HTTP and HTTPS requests on one I/O thread.
//
// Certificates are validated. On a redirect to another host all credentials are dropped; one that asks to send a body
// there is not followed but is the answer, while forms go on. Nothing here writes a body, a header or a query to the
// log. What may not be repeated is sent once and no more, whatever becomes of its connection. A request ends after a
// minute of silence, and may take any time while something moves.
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

inline constexpr double IDLE_TIMEOUT = 60;                               // seconds
inline constexpr std::size_t MAX_PICTURE_BYTES = std::size_t{64} << 20;  // of an answer with a picture or terrain

struct HttpFormPart {
  std::string Name;
  std::string FileName;                        // empty: a plain field
  std::string ContentType;                     // empty: chosen by the receiver
  std::shared_ptr<const std::string> Content;  // shared by all copies of the request
  std::string FilePath;                        // instead of Content: streamed from this file
};

struct HttpRequest {
  std::string Method = "GET";
  std::string Url;  // goes out as it is, but for blanks, which are encoded
  HttpHeaders Headers;
  std::string Body;
  std::vector<HttpFormPart> Form;  // when not empty, sent as multipart/form-data instead of Body
  bool IsIdempotent = false;       // a second one does no harm, as of a search; so it is with each GET and HEAD
  double TimeoutSeconds = 0;       // on the current clock; 0: none
  double IdleTimeoutSeconds = IDLE_TIMEOUT;                 // the same while nothing moves, neither out nor in
  double ConnectTimeoutSeconds = 20;                        // the same until the server can be talked to
  std::size_t MaximumAnswerBytes = std::size_t{512} << 20;  // unpacked; a longer answer is a failure
  std::optional<HttpHeaders> RedirectHeaders;               // sent instead of Headers once a redirect is followed

  // Bytes so far and in all, on the I/O thread; an answer that does not tell its length reports nothing.
  std::function<void(std::uint64_t bytes, std::uint64_t totalBytes)> OnDownloadProgress;
};

// ConnectionFailed: there was no connection, or it broke.
enum class HttpOutcome { Answered, Failed, ConnectionFailed, Cancelled, ConnectionTimedOut, TimedOut };

struct HttpResponse {
  HttpOutcome End = HttpOutcome::Answered;
  int Status = 0;  // 0: no answer came, Error says why
  HttpHeaders Headers;
  std::string Body;             // decompressed
  std::string Error;            // a plain sentence without address or secrets
  bool MayHaveArrived = false;  // without an answer: whether the whole request has left

  // The first header of that name in any case, or empty text.
  std::string Header(std::string_view name) const;
};

class HttpCall : public AsyncOperation {
 public:
  virtual const HttpResponse& Response() const = 0;  // once done
  virtual void Cancel() = 0;                         // ends with the error "The request was cancelled."
};

// Every call ends exactly once. onDone runs on the I/O thread right before the call reads as done.
std::shared_ptr<HttpCall> SendHttp(HttpRequest request, std::function<void(const HttpResponse&)> onDone = {});

void SetHttpConnectionsPerServer(int count);  // before the first request

// Cancels what is under way and joins the I/O thread. A later request starts it again.
void StopHttp();

// As without a network: every request fails, also those under way.
void SetHttpOffline(bool isOffline);

// Trusts this certificate authority file instead of the system's: a phone has none, a test's server one of its own.
void SetHttpCertificateAuthority(std::string path);

// Fills "{name}" placeholders with percent-encoded values; a placeholder without a value is an std::invalid_argument.
std::string FillUrlTemplate(std::string_view pattern, const std::vector<std::pair<std::string, std::string>>& values);

}  // namespace plom
