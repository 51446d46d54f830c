// The demo organisation on a port of this machine: every service that the application talks to, over plain HTTP.
//
//   DemoServer server;                       // a free port
//   AppSettings::Instance().ReplaceBackendServer(server.Url());
//   server.Fail({.Path = "/placemarks/", .Status = 500, .Times = 2});
//   server.Fail({.Path = "/tags", .IsAnswerLost = true, .Times = 1});   // stored, but the phone does not learn it
//   server.Fail({.Path = "/tags", .Status = 504, .IsAnswerLost = true, .StoredAfterSeconds = 5});   // and only later
//   server.SetBytesPerSecond(20000);                                    // of real time, up and down together
//
// What is posted is kept and shows in later answers. The same switches are paths of the server, for programs that run
// beside it: POST /demo/fail?path=…&status=…&times=…&delay=…&cut=1&garble=1&lost=1&stored-after=…, /demo/speed?bytes=…,
// /demo/close-source?slug=…, /demo/expire-tokens, /demo/end-shared-links, /demo/move?token=…&team=…, /demo/mend, and
// GET /demo/requests. A script says: demo "fail?path=/tags&lost=1&times=1".
#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

namespace plom {

class DemoServer {
 public:
  struct Request {
    std::string Method;
    std::string Target;  // path and query as they came
    std::vector<std::pair<std::string, std::string>> Headers;
    std::string Body;  // of an upload: the names, types and sizes of its files
    int Status = 0;    // of the answer, also of a lost one; 0 when it was cut
  };

  // What goes wrong with requests whose target contains the path.
  struct Fault {
    std::string Path;
    int Status = 0;  // answered instead; 0 leaves the answer
    double DelaySeconds = 0;
    bool IsCut = false;      // the connection ends in the middle of the answer
    bool IsGarbled = false;  // the answer's bytes are damaged
    // The connection ends when the request has taken effect, before the answer; with a status, a gateway answers that.
    bool IsAnswerLost = false;
    double StoredAfterSeconds = 0;  // when the answer is lost: that end comes first, the effect so much later
    int Times = -1;                 // how often; -1: until it is mended
  };

  struct Options {
    int Port = 0;                       // 0: a free one
    std::filesystem::path Record = {};  // every request as a line of JSON
    std::filesystem::path Site = {};    // the description; empty: the demo's own
  };

  DemoServer() : DemoServer(Options()) {}
  // std::runtime_error when the port is taken.
  explicit DemoServer(const Options& options);
  ~DemoServer();

  std::string Url() const;  // without "/" at the end

  struct Reply {
    int Status;
    std::string Body;
  };
  // Of a colleague at his desk, at once: no fault concerns him, and he is not among the requests.
  Reply Ask(const std::string& method, const std::string& target, const std::string& body = {});

  void Fail(Fault fault);
  void SetBytesPerSecond(double bytes);  // 0: as fast as this machine is
  void CloseSource(std::string slug);    // is away: searches tell what the other sources of records have
  // Ends all faults, delays under way and a slow line included; what was to take effect later does now.
  void ClearFaults();
  void ExpireTokens();    // access tokens are refused until they are renewed
  void EndSharedLinks();  // whoever is a guest by then is refused for good
  // Whoever signed in with the token works for this team alone from now on, as "company/team".
  void Move(const std::string& token, const std::string& team);
  std::vector<Request> Requests() const;
  int DelayedRequests() const;  // whose fault's delay is under way

 private:
  struct State;
  std::unique_ptr<State> _state;
};

}  // namespace plom
