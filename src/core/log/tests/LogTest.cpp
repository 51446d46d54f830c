#include <gmock/gmock.h>
#include <httplib.h>
#include <sys/resource.h>

#include <csignal>
#include <thread>

#include "AppSettings.h"
#include "FileLog.h"
#include "Files.h"
#include "LogHandlersManager.h"
#include "LogentriesLog.h"
#include "PlomTest.h"

namespace plom {
namespace {

// A local server that replaces the remote log service and stores the messages.
class LogService {
 public:
  LogService() {
    _server.new_task_queue = [] { return new httplib::ThreadPool(8); };
    _server.set_keep_alive_max_count(1);
    _server.Post("/noformat/logs/(.*)", [this](const httplib::Request& request, httplib::Response& response) {
      const std::lock_guard lock(_mutex);
      const auto message = FromJson<LogMessage>(request.body);
      response.status = message.Message == RefusedMessage ? 500 : 204;
      _receivedMessages.push_back(request.matches[1].str() + " " + message.Level + " " + message.Message);
    });
    const int port = _server.bind_to_any_port("127.0.0.1");
    Url = "http://127.0.0.1:" + std::to_string(port);
    _serverThread = std::thread([this] { _server.listen_after_bind(); });
    while (!_server.is_running()) std::this_thread::yield();
  }
  ~LogService() {
    LogentriesLog::StopSending();
    _server.stop();
    _serverThread.join();
  }

  std::vector<std::string> ReceivedMessages() {
    const std::lock_guard lock(_mutex);
    return _receivedMessages;
  }

  std::string Url;
  std::string RefusedMessage;

 private:
  httplib::Server _server;
  std::thread _serverThread;
  std::mutex _mutex;
  std::vector<std::string> _receivedMessages;
};

// A logger that was created before SetFactory() was called.
const LogPtr EARLY_LOGGER = LogManager::GetLogger("Early");

struct Outer {
  template <class T>
  struct Nested {};
};

class LogTest : public PlomTest {
 protected:
  std::string ReadLogFile(const std::string& day) const { return ReadFile(Phone.System->Folder / (day + ".txt")); }
};

TEST_F(LogTest, WritesClassNameAndOnlyEnabledTraces) {
  const LogPtr log = LogManager::GetLogger<Outer::Nested<std::vector<int>>>();
  EARLY_LOGGER->LogError("not written");
  log->LogTraceFormat("a {9} pattern that would throw", 1);
  log->LogInfoFormat("{0:0.0} m", 1.25);
  Session->SetProperty("IsTraceLogEnabled", true);
  log->LogTrace("now");
  log->LogException(std::make_exception_ptr(std::out_of_range("far")));
  EXPECT_EQ(TakeLogTexts(), (std::vector<std::string>{"Nested: 1.3 m", "TRACE Nested: now", "std::out_of_range: far"}));
  EXPECT_EQ(ExceptionMessageOf([] { LogManager::SetFactory(std::make_shared<StubLogFactory>()); }),
            "Log factory already configured.");
  EXPECT_EQ(ExceptionMessageOf([] { LogManager::SetFactory(nullptr); }), "Value cannot be null: factory");
}

TEST_F(LogTest, WritesOneFilePerDay) {
  Rig.Clock().Advance(14 * 3600 - 1.001);  // the clock shows 23:59:58.999
  const LogContext context{.Project = "Plom",
                           .AppVersion = "1",
                           .DeviceType = "Android",
                           .DeviceId = "d",
                           .DeviceInfo = "i",
                           .SessionId = "s"};
  const auto createExpectedLine = [](const std::string& time, const std::string& message) {
    return "Date: " + time + ", Project: Plom, Level: Warn,  Message: " + message +
           ", DeviceType: Android, DeviceId: d, DeviceName: , AppVersion: 1,SessionId: s, DeviceInfo: i\n";
  };
  const auto logFolder = Phone.System->Folder / "later";
  FileLog log(logFolder, context);
  EXPECT_THROW(log.Log("pending", LogLevel::Warn), std::runtime_error);
  std::filesystem::create_directory(logFolder);
  Rig.Clock().Advance(1);
  log.Log("evening", LogLevel::Warn);
  Rig.Clock().Advance(0.001);
  log.Log("morning", LogLevel::Warn);
  EXPECT_EQ(ReadFile(logFolder / "01-05-2024.txt"), createExpectedLine("2024-05-01T23:59:58.999Z", "pending") +
                                                        createExpectedLine("2024-05-01T23:59:59.999Z", "evening"));
  EXPECT_EQ(ReadFile(logFolder / "02-05-2024.txt"), createExpectedLine("2024-05-02T00:00:00.000Z", "morning"));
}

TEST_F(LogTest, WritesNewestLinesAfterFullDisk) {
  FileLog log(Phone.System->Folder.Path, {});
  log.Log("before", LogLevel::Info);
  const std::string linesBeforeFullDisk = ReadLogFile("01-05-2024");
  const auto originalSignalHandler = std::signal(SIGXFSZ, SIG_IGN);
  rlimit originalFileSizeLimit{};
  getrlimit(RLIMIT_FSIZE, &originalFileSizeLimit);
  const rlimit fullDiskLimit{linesBeforeFullDisk.size() + 10,
                             originalFileSizeLimit.rlim_max};  // no space for another line
  setrlimit(RLIMIT_FSIZE, &fullDiskLimit);
  int failureCount = 0;
  for (int i = 0; i < 1500; ++i) {
    if (i % 500 == 0) Rig.Clock().Advance(1);
    try {
      log.Log(std::to_string(i) + ".", LogLevel::Info);
    } catch (const std::runtime_error&) {
      ++failureCount;
    }
  }
  const std::string linesWhileDiskFull = ReadLogFile("01-05-2024");
  setrlimit(RLIMIT_FSIZE, &originalFileSizeLimit);
  std::signal(SIGXFSZ, originalSignalHandler);
  EXPECT_EQ(failureCount, 3);
  EXPECT_EQ(linesWhileDiskFull, linesBeforeFullDisk);

  Rig.Clock().Advance(1);
  log.Log("after", LogLevel::Info);
  const auto lines = Split(ReadLogFile("01-05-2024"), '\n');
  ASSERT_EQ(lines.size(), 1002u);  // 1001 lines, and an empty text after the last line feed
  EXPECT_THAT(lines[1], ::testing::HasSubstr("Message: 501.,"));
  EXPECT_THAT(lines[1000], ::testing::HasSubstr("Message: after,"));
}

TEST_F(LogTest, SendsMessagesToRemoteLog) {
  LogService logService;
  LogentriesLog log(logService.Url, "to/ken", {.Project = "Plom"});
  log.Log("calm", LogLevel::Info);
  log.Log("alarm", LogLevel::Error);
  const auto stopWaitingAt = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (logService.ReceivedMessages().size() < 2 && std::chrono::steady_clock::now() < stopWaitingAt) {
    Rig.RunFrames(1, 0.1);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  EXPECT_THAT(logService.ReceivedMessages(), ::testing::UnorderedElementsAre("to/ken Error alarm", "to/ken Info calm"));
}

// If a request fails, the rest of its batch is dropped. If the queue is full, new messages are dropped.
TEST_F(LogTest, DropsMessagesAfterFailureOrOverflow) {
  LogService logService;
  logService.RefusedMessage = "2";
  LogentriesLog log(logService.Url, "t", {});
  LogentriesLog::StopSending();  // stops the threads, so the following messages stay in the queue
  for (int i = 0; i < 1005; ++i) log.Log(std::to_string(i), LogLevel::Info);
  const LogentriesLog restartedLog(logService.Url, "t", {});  // starts the threads again
  LogentriesLog::StopSending(60);
  const auto receivedMessages = logService.ReceivedMessages();
  ASSERT_EQ(receivedMessages.size(), 993u);  // 1000 minus the seven messages after "2" in its batch
  EXPECT_EQ(receivedMessages[3], "t Info 10");
  EXPECT_EQ(receivedMessages.back(), "t Info 999");
}

TEST_F(LogTest, MissingContextIsNullInJson) {
  const std::string json = ToJson(LogMessage("m", LogLevel::Error, {.Project = "Plom"}));
  EXPECT_EQ(json, R"({"Date":"2024-05-01T10:00:00Z","Project":"Plom","Level":"Error","Message":"m","AppVersion":null,)"
                  R"("DeviceType":null,"DeviceId":null,"DeviceName":null,"DeviceInfo":null,"SessionId":null})");
}

TEST_F(LogTest, ForwardsEngineLogToFileAndService) {
  LogService logService;
  AppSettings& settings = AppSettings::Instance();
  const AppSettings originalSettings = settings;
  settings.ReplaceBackendServer(logService.Url);
  const auto logObject = SceneObject::Create("Log");
  logObject->Add<LogHandlersManager>();
  WriteLog(LogKind::Warning, "careful");
  WriteLog(LogKind::Assert, "deleting an allocation that is older than its permitted lifetime of 4 frames");
  std::thread([] { WriteException(std::runtime_error("broken")); }).join();
  WriteLog(LogKind::Error, "with its stack");
  DestroyNow(logObject);
  WriteLog(LogKind::Error, "too late");
  LogentriesLog::StopSending(60);
  settings = originalSettings;

  std::string sentMessages;
  for (const std::string& message : logService.ReceivedMessages()) sentMessages += message + "\n";
  const std::string fileContent = ReadLogFile("01-05-2024");
  for (const std::string& logText : {sentMessages, fileContent}) {
    EXPECT_NE(logText.find("careful"), std::string::npos);
    EXPECT_NE(logText.find("std::runtime_error: broken"), std::string::npos);
    EXPECT_NE(logText.find("with its stack Stacktrace: "), std::string::npos);
    EXPECT_EQ(logText.find("too late"), std::string::npos);
  }
  EXPECT_EQ(sentMessages.find("allocation"), std::string::npos);
  EXPECT_NE(fileContent.find("Level: Info,  Message: deleting an allocation"), std::string::npos);
  EXPECT_NE(fileContent.find(
                "DeviceName: Model 7, AppVersion: 1.2.3,SessionId: " + Session->GetProperty<Guid>("SessionId").Text() +
                ", DeviceInfo: Plom version: 1.2.3, Os: Test OS 1, Device model: Model 7"),
            std::string::npos);
}

}  // namespace
}  // namespace plom
