// Sends log entries to the remote log service. Any thread may use it. Log() never waits for the network.
#pragma once

#include "LogMessage.h"

namespace plom {

// All instances share two queues: one for errors, and one for other entries, which holds at most 1000. Each queue has a
// thread, which takes batches of ten entries, and sends each entry in a request of its own. If a request fails, its
// entry and the rest of the batch are lost.
class LogentriesLog : public IExternalLog {
 public:
  LogentriesLog(std::string_view serverUrl, std::string_view token, LogContext context);

  void Log(std::string_view message, LogLevel level) override;

  // Sends the entries in the queues, for at most this time, and stops the threads. Call it at the end of the process.
  // The next new LogentriesLog starts the threads again.
  static void StopSending(double limitSeconds = 1);

 private:
  const std::string _address;  // contains the token: never log it
  const LogContext _logContext;
};

}  // namespace plom
