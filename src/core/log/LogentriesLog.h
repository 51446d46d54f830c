// Sends each line to the remote log service, errors first. Any thread; it never waits for the network.
#pragma once

#include "LogMessage.h"

namespace plom {

// All instances share two queues with a sender thread each. Lines are lost while there is no network; of warnings and
// information no more than 1000 wait.
class LogentriesLog : public IExternalLog {
 public:
  LogentriesLog(std::string_view serverUrl, std::string_view token, LogContext context);

  void Log(std::string_view message, LogLevel level) override;

  // Sends what is waiting for at most that long, then ends the threads. For the process's end; a new log starts anew.
  static void StopSending(double limitSeconds = 1);

 private:
  const std::string _address;  // holds the token: never log it
  const LogContext _context;
};

}  // namespace plom
