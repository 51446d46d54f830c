#include "Http.h"

#include <curl/curl.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <thread>

#include "Clock.h"
#include "EngineLog.h"
#include "Text.h"

namespace plom {
namespace {

constexpr int MAXIMUM_REDIRECTS = 10;
constexpr int DEFAULT_CONNECTIONS_PER_SERVER = 255;
constexpr const char* ACCEPTED_ENCODINGS = "gzip, deflate";  // no brotli: some servers take half a minute to pack 15 MB

// Of a connection that says nothing: asked after 20 s, and given up for lost 30 s later. Seconds, but for the last.
constexpr int SILENCE_BEFORE_PROBES = 20;
constexpr int PROBE_INTERVAL = 10;
constexpr int PROBES = 3;
constexpr int LONGEST_UNCONFIRMED_MS = 50000;
// The system takes no more than this ahead of the line: on a slow one it would take minutes' worth at once, and then
// nothing would seem to move.
constexpr int MOST_BYTES_AHEAD = 64 << 10;

int WatchConnection(void*, curl_socket_t socket, curlsocktype) {
  const auto set = [&](int level, int option, int value) { setsockopt(socket, level, option, &value, sizeof value); };
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
#ifdef TCP_KEEPIDLE
  set(IPPROTO_TCP, TCP_KEEPIDLE, SILENCE_BEFORE_PROBES);
#else
  set(IPPROTO_TCP, TCP_KEEPALIVE, SILENCE_BEFORE_PROBES);
#endif
#ifdef TCP_NOTSENT_LOWAT
  set(IPPROTO_TCP, TCP_NOTSENT_LOWAT, MOST_BYTES_AHEAD);
#endif
  set(IPPROTO_TCP, TCP_KEEPINTVL, PROBE_INTERVAL);
  set(IPPROTO_TCP, TCP_KEEPCNT, PROBES);
#ifdef TCP_USER_TIMEOUT
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, LONGEST_UNCONFIRMED_MS);
#endif
  return CURL_SOCKOPT_OK;
}

bool IsConnectionFailure(CURLcode result) {
  switch (result) {
    case CURLE_COULDNT_RESOLVE_HOST:
    case CURLE_COULDNT_CONNECT:
    case CURLE_OPERATION_TIMEDOUT:
    case CURLE_GOT_NOTHING:
    case CURLE_SEND_ERROR:
    case CURLE_RECV_ERROR:
    case CURLE_PARTIAL_FILE: return true;
    default: return false;
  }
}

class Call : public HttpCall {
 public:
  bool IsDone() const override { return _isDone.load(std::memory_order_acquire); }
  const HttpResponse& Response() const override {
    if (!IsDone()) throw std::logic_error("The request has not ended yet.");
    return _response;
  }
  void Cancel() override { _isCancelled = true; }
  bool IsCancelled() const { return _isCancelled; }

  void Finish(HttpResponse response, const std::function<void(const HttpResponse&)>& onDone) {
    _response = std::move(response);
    try {
      if (onDone) onDone(_response);
    } catch (...) {
      WriteException(std::current_exception());
    }
    _isDone.store(true, std::memory_order_release);
  }

 private:
  HttpResponse _response;
  std::atomic<bool> _isCancelled{false};
  std::atomic<bool> _isDone{false};
};

std::string HostOf(const std::string& url) {
  const std::unique_ptr<CURLU, void (*)(CURLU*)> parsed(curl_url(), curl_url_cleanup);
  std::string host;
  if (curl_url_set(parsed.get(), CURLUPART_URL, url.c_str(), 0) != CURLUE_OK) return host;
  for (const CURLUPart part : {CURLUPART_SCHEME, CURLUPART_HOST, CURLUPART_PORT}) {
    char* text = nullptr;
    if (curl_url_get(parsed.get(), part, &text, CURLU_DEFAULT_PORT) == CURLUE_OK) host += ToLowerInvariant(text) + "/";
    curl_free(text);
  }
  return host;
}

// What says nothing about who asks.
bool IsAnonymousHeader(std::string_view name) {
  for (const std::string_view harmless : {"accept", "accept-language", "content-type", "user-agent"})
    if (EqualsIgnoreCase(name, harmless)) return true;
  return false;
}

std::string& CertificateAuthority() {
  static std::string path;
  return path;
}

// One request on its way, redirects included. Lives on the I/O thread.
class Transfer {
 public:
  Transfer(HttpRequest request, std::function<void(const HttpResponse&)> onDone, std::shared_ptr<Call> call)
      : Owner(std::move(call)),
        _request(std::move(request)),
        _onDone(std::move(onDone)),
        _clockHold(CurrentClock().PauseWhileBusy()),
        _start(CurrentClock().MonotonicSeconds()),
        _lastMove(_start) {
    _request.Url = Replace(_request.Url, " ", "%20");
  }
  ~Transfer() { Clear(); }
  Transfer(const Transfer&) = delete;

  CURL* Begin() {
    Clear();
    _response = {};
    _hasAllHeaders = false;
    _connectingSince = CurrentClock().MonotonicSeconds();
    _easy = curl_easy_init();
    Set(CURLOPT_PRIVATE, this);
    Set(CURLOPT_URL, _request.Url.c_str());
    Set(CURLOPT_PROTOCOLS_STR, "http,https");
    Set(CURLOPT_PATH_AS_IS, 1L);
    Set(CURLOPT_NOSIGNAL, 1L);
    Set(CURLOPT_QUICK_EXIT, 1L);  // else whoever ends a request during a slow name look-up waits for the look-up
    Set(CURLOPT_ACCEPT_ENCODING, ACCEPTED_ENCODINGS);
    Set(CURLOPT_WRITEFUNCTION, &Transfer::OnBody);
    Set(CURLOPT_WRITEDATA, this);
    Set(CURLOPT_HEADERFUNCTION, &Transfer::OnHeader);
    Set(CURLOPT_HEADERDATA, this);
    Set(CURLOPT_SOCKOPTFUNCTION, &WatchConnection);
    // The library sends a request again by itself when a connection that was used before ends without an answer.
    if (!IsHarmless()) Set(CURLOPT_FRESH_CONNECT, 1L);
    if (!CertificateAuthority().empty()) Set(CURLOPT_CAINFO, CertificateAuthority().c_str());
    SetBody();
    SetHeaders();
    if (_request.OnDownloadProgress) {
      Set(CURLOPT_NOPROGRESS, 0L);
      Set(CURLOPT_XFERINFOFUNCTION, &Transfer::OnProgress);
      Set(CURLOPT_XFERINFODATA, this);
    }
    return _easy;
  }

  // True when the answer sends it on to another address.
  bool FollowRedirect() {
    char* target = nullptr;
    curl_easy_getinfo(_easy, CURLINFO_REDIRECT_URL, &target);
    const bool isRedirect = _response.Status >= 301 && _response.Status <= 308 && _response.Status != 304 && target;
    if (!isRedirect || ++_redirects > MAXIMUM_REDIRECTS) return false;
    const std::string next = target;
    const bool becomesGet = _response.Status == 303 || (_response.Status <= 302 && _request.Method == "POST");
    if (HostOf(next) != HostOf(_request.Url)) {
      if (!becomesGet && !_request.Body.empty()) return false;  // tokens travel in bodies, too
      std::erase_if(_request.Headers, [](const auto& header) { return !IsAnonymousHeader(header.first); });
    }
    if (_request.RedirectHeaders) _request.Headers = *_request.RedirectHeaders;
    if (becomesGet && _request.Method != "HEAD") {
      _request.Method = "GET";
      _request.Body.clear();
      _request.Form.clear();
    }
    _request.Url = next;
    return true;
  }

  void ReadStatus() {
    long status = 0;
    curl_easy_getinfo(_easy, CURLINFO_RESPONSE_CODE, &status);
    _response.Status = static_cast<int>(status);
  }

  // A server may hang up just as a request comes in on a connection that was idle. One that changes nothing when it is
  // repeated is sent once more.
  bool ShallBeRepeated(CURLcode result) {
    const bool gotNothing = result == CURLE_GOT_NOTHING || result == CURLE_SEND_ERROR || result == CURLE_RECV_ERROR;
    ReadStatus();
    return gotNothing && IsHarmless() && _response.Status == 0 && !std::exchange(_isRepeated, true);
  }

  void Finish(HttpOutcome end, const std::string& error) {
    _response.End = end;
    if (end != HttpOutcome::Answered) {
      _response.MayHaveArrived = HasLeft();
      _response.Status = 0;
      _response.Error = error;
    }
    Owner->Finish(std::move(_response), _onDone);
    _clockHold = nullptr;
  }

  bool HasAllHeaders() const { return _hasAllHeaders; }
  bool IsAnswerTooLong() const { return _isAnswerTooLong; }
  bool IsOverdue() const { return HasPassed(_request.TimeoutSeconds, _start); }
  void NoteWhatMoved() {
    curl_off_t sent = 0, received = 0;
    curl_easy_getinfo(_easy, CURLINFO_SIZE_UPLOAD_T, &sent);
    curl_easy_getinfo(_easy, CURLINFO_SIZE_DOWNLOAD_T, &received);
    if (std::exchange(_moved, sent + received) != sent + received) _lastMove = CurrentClock().MonotonicSeconds();
  }
  bool IsSilent() const { return HasPassed(_request.IdleTimeoutSeconds, _lastMove); }
  bool IsConnectionOverdue() const {
    curl_off_t readyAfter = 0;  // microseconds; 0 until the server can be talked to
    curl_easy_getinfo(_easy, CURLINFO_PRETRANSFER_TIME_T, &readyAfter);
    return readyAfter == 0 && HasPassed(_request.ConnectTimeoutSeconds, _connectingSince);
  }
  CURL* Easy() const { return _easy; }

  const std::shared_ptr<Call> Owner;

 private:
  template <class Value>
  void Set(CURLoption option, Value value) {
    curl_easy_setopt(_easy, option, value);
  }

  bool HasLeft() const {
    if (!_easy) return false;
    long head = 0;
    curl_off_t sent = 0, whole = 0;
    curl_easy_getinfo(_easy, CURLINFO_REQUEST_SIZE, &head);
    curl_easy_getinfo(_easy, CURLINFO_SIZE_UPLOAD_T, &sent);
    curl_easy_getinfo(_easy, CURLINFO_CONTENT_LENGTH_UPLOAD_T, &whole);
    return head > 0 && sent >= whole;
  }

  bool IsHarmless() const { return _request.IsIdempotent || _request.Method == "GET" || _request.Method == "HEAD"; }

  static bool HasPassed(double limitSeconds, double since) {
    return limitSeconds > 0 && CurrentClock().MonotonicSeconds() > since + limitSeconds;
  }

  void SetBody() {
    if (!_request.Form.empty()) {
      _form = curl_mime_init(_easy);
      for (const HttpFormPart& part : _request.Form) {
        curl_mimepart* mimePart = curl_mime_addpart(_form);
        curl_mime_name(mimePart, part.Name.c_str());
        if (!part.FilePath.empty())
          curl_mime_filedata(mimePart, part.FilePath.c_str());
        else
          SetContent(mimePart, part.Content);
        if (!part.FileName.empty()) curl_mime_filename(mimePart, part.FileName.c_str());
        if (!part.ContentType.empty()) curl_mime_type(mimePart, part.ContentType.c_str());
      }
      Set(CURLOPT_MIMEPOST, _form);
    } else if (!_request.Body.empty() || _request.Method == "POST" || _request.Method == "PUT") {
      Set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(_request.Body.size()));
      Set(CURLOPT_POSTFIELDS, _request.Body.data());
    }
    if (_request.Method == "HEAD") Set(CURLOPT_NOBODY, 1L);
    Set(CURLOPT_CUSTOMREQUEST, _request.Method.c_str());
  }

  // Read where it lies: a film would be held twice.
  struct Reader {
    std::shared_ptr<const std::string> Content;
    std::size_t Position = 0;
  };
  static void SetContent(curl_mimepart* part, const std::shared_ptr<const std::string>& content) {
    if (!content) return;
    const auto read = [](char* buffer, std::size_t size, std::size_t count, void* reader) {
      auto& [text, position] = *static_cast<Reader*>(reader);
      const std::size_t copied = text->copy(buffer, size * count, position);
      position += copied;
      return copied;
    };
    const auto seek = [](void* reader, curl_off_t offset, int origin) {
      if (origin != SEEK_SET) return CURL_SEEKFUNC_CANTSEEK;
      static_cast<Reader*>(reader)->Position = static_cast<std::size_t>(offset);
      return CURL_SEEKFUNC_OK;
    };
    const auto release = [](void* reader) { delete static_cast<Reader*>(reader); };
    curl_mime_data_cb(part, static_cast<curl_off_t>(content->size()), read, seek, release, new Reader{content});
  }

  void SetHeaders() {
    bool hasContentType = !_request.Form.empty();
    for (const auto& [name, value] : _request.Headers) {
      if (name.find_first_of("\r\n") != std::string::npos || value.find_first_of("\r\n") != std::string::npos) continue;
      hasContentType = hasContentType || EqualsIgnoreCase(name, "Content-Type");
      _headers = curl_slist_append(_headers, (name + (value.empty() ? ";" : ": " + value)).c_str());
    }
    _headers = curl_slist_append(_headers, "Expect:");
    if (!hasContentType) _headers = curl_slist_append(_headers, "Content-Type:");
    Set(CURLOPT_HTTPHEADER, _headers);
  }

  void Clear() {
    if (_easy) curl_easy_cleanup(_easy);
    if (_headers) curl_slist_free_all(_headers);
    if (_form) curl_mime_free(_form);
    _easy = nullptr;
    _headers = nullptr;
    _form = nullptr;
  }

  static std::size_t OnBody(char* bytes, std::size_t size, std::size_t count, Transfer* transfer) {
    std::string& body = transfer->_response.Body;
    transfer->_isAnswerTooLong = size * count > transfer->_request.MaximumAnswerBytes - body.size();
    if (transfer->_isAnswerTooLong) return CURL_WRITEFUNC_ERROR;
    body.append(bytes, size * count);
    return size * count;
  }

  static std::size_t OnHeader(char* bytes, std::size_t size, std::size_t count, Transfer* transfer) {
    const std::string_view line(bytes, size * count);
    if (line.starts_with("HTTP/")) {
      transfer->_response.Headers.clear();  // of an interim answer
      transfer->_hasAllHeaders = false;
    } else if (Trim(line).empty()) {
      transfer->_hasAllHeaders = true;
    } else if (const auto colon = line.find(':'); colon != std::string_view::npos) {
      transfer->_response.Headers.emplace_back(Trim(line.substr(0, colon)), Trim(line.substr(colon + 1)));
    }
    return size * count;
  }

  static int OnProgress(Transfer* transfer, curl_off_t expected, curl_off_t received, curl_off_t, curl_off_t) {
    try {
      transfer->ReadStatus();
      const bool isRedirect = transfer->_response.Status / 100 == 3;
      if (!isRedirect && expected > 0)
        transfer->_request.OnDownloadProgress(static_cast<std::uint64_t>(received),
                                              static_cast<std::uint64_t>(expected));
    } catch (...) {
      WriteException(std::current_exception());
    }
    return 0;
  }

  HttpRequest _request;
  std::function<void(const HttpResponse&)> _onDone;
  std::shared_ptr<void> _clockHold;
  double _start;
  double _lastMove;
  curl_off_t _moved = 0;  // bytes, out and in
  double _connectingSince = 0;
  int _redirects = 0;
  bool _isRepeated = false;
  CURL* _easy = nullptr;
  curl_slist* _headers = nullptr;
  curl_mime* _form = nullptr;
  HttpResponse _response;
  bool _hasAllHeaders = false;
  bool _isAnswerTooLong = false;
};

std::atomic<bool> isOffline{false};

class IoThread {
 public:
  explicit IoThread(int connectionsPerServer) : _multi(curl_multi_init()) {
    curl_multi_setopt(_multi, CURLMOPT_MAX_HOST_CONNECTIONS, static_cast<long>(connectionsPerServer));
    _thread = std::thread([this] { Run(); });
  }

  ~IoThread() {
    _isStopped = true;
    curl_multi_wakeup(_multi);
    _thread.join();
    curl_multi_cleanup(_multi);
  }

  void Add(std::unique_ptr<Transfer> transfer) {
    {
      const std::lock_guard lock(_mutex);
      _arrivals.push_back(std::move(transfer));
    }
    curl_multi_wakeup(_multi);
  }

 private:
  void Run() {
    constexpr int LONGEST_WAIT_MS = 50;  // between looks at time-outs and cancellations
    constexpr int IDLE_WAIT_MS = 60000;
    while (!_isStopped) {
      for (auto& transfer : TakeArrivals()) {
        curl_multi_add_handle(_multi, transfer->Begin());
        _transfers.push_back(std::move(transfer));
      }
      while (isOffline && !_transfers.empty())
        End(*_transfers.back(), HttpOutcome::ConnectionFailed, "The request failed: there is no network.");
      int running = 0;
      curl_multi_perform(_multi, &running);
      ReadMessages();
      EndOverdue();
      curl_multi_poll(_multi, nullptr, 0, _transfers.empty() ? IDLE_WAIT_MS : LONGEST_WAIT_MS, nullptr);
    }
    for (auto& transfer : TakeArrivals()) _transfers.push_back(std::move(transfer));
    while (!_transfers.empty()) End(*_transfers.back(), HttpOutcome::Cancelled, "The request was cancelled.");
  }

  std::vector<std::unique_ptr<Transfer>> TakeArrivals() {
    const std::lock_guard lock(_mutex);
    return std::exchange(_arrivals, {});
  }

  void ReadMessages() {
    int left = 0;
    while (const CURLMsg* message = curl_multi_info_read(_multi, &left)) {
      if (message->msg != CURLMSG_DONE) continue;
      const CURLcode result = message->data.result;
      Transfer* transfer = nullptr;
      curl_easy_getinfo(message->easy_handle, CURLINFO_PRIVATE, &transfer);
      if (transfer->IsAnswerTooLong()) {
        End(*transfer, HttpOutcome::Failed, "The request failed: the answer is too long.");
        continue;
      }
      if (result != CURLE_OK && transfer->ShallBeRepeated(result)) {
        SendAgain(*transfer);
        continue;
      }
      if (result != CURLE_OK) {
        End(*transfer, IsConnectionFailure(result) ? HttpOutcome::ConnectionFailed : HttpOutcome::Failed,
            std::string("The request failed: ") + curl_easy_strerror(result) + ".");
        continue;
      }
      if (!transfer->HasAllHeaders()) {
        End(*transfer, HttpOutcome::ConnectionFailed, "The request failed: the answer was cut off.");
        continue;
      }
      transfer->ReadStatus();
      if (transfer->FollowRedirect())
        SendAgain(*transfer);
      else
        End(*transfer, HttpOutcome::Answered);
    }
  }

  void SendAgain(Transfer& transfer) {
    curl_multi_remove_handle(_multi, transfer.Easy());
    curl_multi_add_handle(_multi, transfer.Begin());
  }

  void EndOverdue() {
    for (std::size_t i = _transfers.size(); i-- > 0;) {
      Transfer& transfer = *_transfers[i];
      transfer.NoteWhatMoved();
      if (transfer.Owner->IsCancelled())
        End(transfer, HttpOutcome::Cancelled, "The request was cancelled.");
      else if (transfer.IsSilent() || transfer.IsOverdue())
        End(transfer, HttpOutcome::TimedOut, "The request timed out.");
      else if (transfer.IsConnectionOverdue())
        End(transfer, HttpOutcome::ConnectionTimedOut, "The connection timed out.");
    }
  }

  void End(Transfer& transfer, HttpOutcome end, const std::string& error = {}) {
    const auto place =
        std::find_if(_transfers.begin(), _transfers.end(), [&](const auto& t) { return t.get() == &transfer; });
    const std::unique_ptr<Transfer> ended = std::move(*place);
    _transfers.erase(place);
    if (ended->Easy()) curl_multi_remove_handle(_multi, ended->Easy());
    ended->Finish(end, error);
  }

  CURLM* _multi;
  std::thread _thread;
  std::atomic<bool> _isStopped{false};
  std::mutex _mutex;
  std::vector<std::unique_ptr<Transfer>> _arrivals;
  std::vector<std::unique_ptr<Transfer>> _transfers;
};

struct HttpState {
  std::mutex Mutex;
  std::unique_ptr<IoThread> Io;
  int ConnectionsPerServer = DEFAULT_CONNECTIONS_PER_SERVER;
};

HttpState& State() {
  static auto* state = [] {
    curl_global_init(CURL_GLOBAL_DEFAULT);
    std::atexit([] { StopHttp(); });  // before statics go
    return new HttpState;
  }();
  return *state;
}

}  // namespace

std::string HttpResponse::Header(std::string_view name) const {
  for (const auto& [header, value] : Headers)
    if (EqualsIgnoreCase(header, name)) return value;
  return {};
}

std::shared_ptr<HttpCall> SendHttp(HttpRequest request, std::function<void(const HttpResponse&)> onDone) {
  auto call = std::make_shared<Call>();
  auto transfer = std::make_unique<Transfer>(std::move(request), std::move(onDone), call);
  HttpState& state = State();
  const std::lock_guard lock(state.Mutex);
  if (!state.Io) state.Io = std::make_unique<IoThread>(state.ConnectionsPerServer);
  state.Io->Add(std::move(transfer));
  return call;
}

void SetHttpConnectionsPerServer(int count) {
  const std::lock_guard lock(State().Mutex);
  State().ConnectionsPerServer = count;
}

void StopHttp() {
  std::unique_ptr<IoThread> io;
  {
    const std::lock_guard lock(State().Mutex);
    io = std::move(State().Io);
  }
}

void SetHttpOffline(bool offline) { isOffline = offline; }

void SetHttpCertificateAuthority(std::string path) { CertificateAuthority() = std::move(path); }

std::string FillUrlTemplate(std::string_view pattern, const std::vector<std::pair<std::string, std::string>>& values) {
  std::string url;
  while (true) {
    const auto open = pattern.find('{');
    url += pattern.substr(0, open);
    if (open == std::string_view::npos) return url;
    const auto close = pattern.find('}', open);
    const std::string_view name = pattern.substr(open + 1, close - open - 1);
    const auto value =
        std::find_if(values.begin(), values.end(), [&](const auto& entry) { return entry.first == name; });
    if (close == std::string_view::npos || value == values.end())
      throw std::invalid_argument("The address has no value for {" + std::string(name) + "}.");
    url += PercentEncode(value->second);
    pattern.remove_prefix(close + 1);
  }
}

}  // namespace plom
