// The server of a demo organisation on a port of this machine. It has all services that the application uses, over
// HTTP.
//
//   DemoServer server;                       // on a free port
//   AppSettings::Instance().ReplaceBackendServer(server.Url());
//   server.AddFault({.Path = "/placemarks/", .Status = 500, .Times = 2});
//   server.SetBytesPerSecond(20000);         // in real time, for both directions together
//
//   // Stores the tag, but sends no response:
//   server.AddFault({.Path = "/tags", .IsResponseLost = true, .Times = 1});
//
//   // Responds with a gateway timeout, and stores the tag 5 s later:
//   server.AddFault({.Path = "/tags", .Status = 504, .IsResponseLost = true, .HandledAfterSeconds = 5});
//
// Later responses include the posted data. Other programs can cause the same faults by requests to the server: POST
// /demo/fail?path=…&status=…&times=…&delay=…&cut=1&garble=1&lost=1&stored-after=…, /demo/speed?bytes=…,
// /demo/close-source?slug=…, /demo/expire-tokens, /demo/end-shared-links, /demo/move?token=…&team=… and /demo/mend. GET
// /demo/requests lists all requests. An example in a script: demo "fail?path=/tags&lost=1&times=1".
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
    std::string Target;  // path and query, unchanged
    std::vector<std::pair<std::string, std::string>> Headers;
    std::string Body;  // for uploaded files, only their names, types and sizes
    int Status = 0;    // of the response, even if IsResponseLost hides it from the client; 0 with IsResponseCut
  };

  // A fault of all requests whose target contains the path.
  struct Fault {
    std::string Path;
    int Status = 0;  // HTTP status that replaces the response; 0: none
    double DelaySeconds = 0;
    bool IsResponseCut = false;      // the connection closes in the middle of the response
    bool IsResponseGarbled = false;  // the response's bytes are damaged
    // The server handles the request, but the client gets no response: the connection closes or, if Status is set, a
    // gateway responds with that status.
    bool IsResponseLost = false;
    double HandledAfterSeconds = 0;  // only with IsResponseLost: the delay before the request is handled
    int Times = -1;                  // how many requests fail; -1: all until ClearFaults
  };

  struct Options {
    int Port = 0;                               // 0: any free port
    std::filesystem::path RequestLogPath = {};  // this file gets every request as a line of JSON
    std::filesystem::path SitePath = {};        // the site's description; empty: scenarios/demo.site
  };

  DemoServer() : DemoServer(Options()) {}
  // Throws std::runtime_error if the port is taken or the file RequestLogPath cannot be written.
  explicit DemoServer(const Options& options);
  ~DemoServer();

  std::string Url() const;  // without "/" at the end

  struct Reply {
    int Status;
    std::string Body;
  };
  // Sends a request as a colleague in the office. Faults do not affect it, and Requests() does not contain it.
  Reply SendColleagueRequest(const std::string& method, const std::string& target, const std::string& body = {});

  void AddFault(Fault fault);
  void SetBytesPerSecond(double bytes);      // 0: no limit
  void DisableDataSource(std::string slug);  // searches then return no records of this data source
  // Ends all faults, delays and limits of the bandwidth, and makes all data sources available. Handles all postponed
  // requests now.
  void ClearFaults();
  void ExpireTokens();    // all clients must renew their access tokens
  void EndSharedLinks();  // users of shared links must sign in again
  // Moves the identity with this sign-in token to another team, given as "company/team". From now on, the identity can
  // use only this team.
  void MoveIdentityToTeam(const std::string& token, const std::string& team);
  std::vector<Request> Requests() const;
  int DelayedRequestCount() const;  // how many requests a fault is delaying now

 private:
  struct State;
  std::unique_ptr<State> _state;
};

}  // namespace plom
