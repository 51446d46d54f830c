// A scene with its session on a simulated phone, for the tests of this folder.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "ExecutionContext.h"
#include "LogManager.h"
#include "Phone.h"
#include "System.h"
#include "TemporaryFolder.h"
#include "TestRig.h"

namespace plom {

class TestSystem : public ISystem {
 public:
  std::string Name = "<unknown>";
  const TemporaryFolder Folder;

  std::string DeviceName() const override { return Name; }
  std::string DeviceModel() const override { return "Model 7"; }
  std::string DeviceId() const override { return "device-1"; }
  std::string OperatingSystem() const override { return "Test OS 1"; }
  std::string ApplicationVersion() const override { return "1.2.3"; }
  std::string Language() const override { return "en"; }
  std::filesystem::path DataFolder() const override { return Folder.Path; }
  bool IsNetworkReachable() const override { return true; }
  void OpenBrowser(const std::string&) override {}
  void KeepScreenOn(bool) override {}
  void Vibrate(double) override {}
  void Quit() override {}
};

class CoreTest : public ::testing::Test {
 protected:
  CoreTest() {
    SetCurrentPhone({.System = System});
    EarlyLog();
    Session = &SceneObject::Create("Session")->Add<ExecutionContext>();
  }

  // Taken before the log factory was installed, once for the whole program.
  static ILog& EarlyLog() {
    static const LogPtr early = [] {
      auto log = LogManager::GetLogger("Early");
      LogManager::SetFactory(std::make_shared<CustomLogFactory>());
      return log;
    }();
    return *early;
  }

  // The texts written since the last call.
  std::vector<std::string> Lines() {
    std::vector<std::string> lines;
    for (const LogEntry& entry : Rig.Log()) lines.push_back(entry.Text);
    Rig.ClearLog();
    return lines;
  }

  const std::shared_ptr<TestSystem> System = std::make_shared<TestSystem>();
  TestRig Rig;
  Ref<ExecutionContext> Session;
};

struct Host : Component {};

// The message of what the function throws; empty when it throws nothing.
template <class Function>
std::string FailureOf(Function function) {
  try {
    function();
  } catch (const std::exception& error) {
    return error.what();
  }
  return {};
}

}  // namespace plom
