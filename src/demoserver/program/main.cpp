// plom-demoserver [--port N] [--record FILE] [--site FILE]
#include <csignal>
#include <cstdio>
#include <string_view>

#include "DemoServer.h"
#include "Text.h"

namespace {

constexpr const char* USAGE =
    "plom-demoserver [--port N] [--record FILE] [--site FILE]\n"
    "  --port N       the port on this machine (default 8080; 0: any free port)\n"
    "  --record FILE  write every request to this file, one line of JSON each\n"
    "  --site FILE    description of the organisation's data (default: scenarios/demo.site)\n"
    "Prints its address and runs until it is interrupted. Meanwhile, these requests simulate faults:\n"
    "  curl -d '' 'ADDRESS/demo/fail?path=/placemarks/&status=500&times=2'\n"
    "                 for all requests whose address contains the path; also delay=SECONDS, cut=1, garble=1,\n"
    "                 lost=1 (the request is handled, but the connection closes before the response; with a status,\n"
    "                 a gateway sends that), stored-after=SECONDS (with lost=1: it is handled only then, or at\n"
    "                 /demo/mend)\n"
    "  curl -d '' 'ADDRESS/demo/speed?bytes=20000'   per second, for both directions together; 0: no limit\n"
    "  curl -d '' ADDRESS/demo/expire-tokens\n"
    "  curl -d '' ADDRESS/demo/end-shared-links\n"
    "  curl -d '' 'ADDRESS/demo/move?token=demo&team=acme/south'\n"
    "  curl -d '' ADDRESS/demo/mend\n"
    "  curl ADDRESS/demo/requests\n";
constexpr int DEFAULT_PORT = 8080;

plom::DemoServer::Options ReadOptions(int argumentCount, char** arguments) {
  plom::DemoServer::Options options{.Port = DEFAULT_PORT};
  for (int i = 1; i < argumentCount; i += 2) {
    const std::string optionName = arguments[i];
    if (i + 1 == argumentCount) throw std::invalid_argument(optionName + " needs a value.");
    const std::string optionValue = arguments[i + 1];
    if (optionName == "--port") {
      const auto port = plom::ParseInteger(optionValue);
      if (!port || *port < 0 || *port > 65535)
        throw std::invalid_argument("--port is a number from 0 to 65535, not " + optionValue + ".");
      options.Port = static_cast<int>(*port);
    } else if (optionName == "--record") {
      options.RequestLogPath = optionValue;
    } else if (optionName == "--site") {
      options.SitePath = optionValue;
    } else {
      throw std::invalid_argument("There is no option " + optionName + ".");
    }
  }
  return options;
}

}  // namespace

int main(int argumentCount, char** arguments) {
  if (argumentCount == 2 && std::string_view(arguments[1]) == "--help") return std::fputs(USAGE, stdout), 0;
  try {
    // Blocks the signals before any thread starts, so that only sigwait receives them.
    sigset_t stopSignals;
    sigemptyset(&stopSignals);
    sigaddset(&stopSignals, SIGINT);
    sigaddset(&stopSignals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &stopSignals, nullptr);

    const plom::DemoServer server(ReadOptions(argumentCount, arguments));
    std::puts(server.Url().c_str());
    std::fflush(stdout);
    int receivedSignal = 0;
    sigwait(&stopSignals, &receivedSignal);
    return 0;
  } catch (const std::invalid_argument& error) {
    std::fprintf(stderr, "%s\n%s", error.what(), USAGE);
    return 2;
  } catch (const std::exception& error) {
    std::fprintf(stderr, "%s\n", error.what());
    return 1;
  }
}
