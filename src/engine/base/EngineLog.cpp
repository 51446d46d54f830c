/*
 * Sends each log entry to the console and then to all listeners, on the thread that writes it. The
 * list of listeners is copied under a mutex and called without it, so a listener may subscribe or
 * unsubscribe. A flag per thread stops entries written by a listener from reaching listeners
 * again. Releasing a subscription removes its listener and, outside of listener calls, waits until
 * running calls have ended.
 */
#include "EngineLog.h"

#include <cxxabi.h>
#include <execinfo.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <mutex>
#include <shared_mutex>
#include <typeinfo>

#include "Clock.h"
#include "Text.h"

namespace plom {
namespace {

struct Listener {
  std::function<void(const LogEntry&)> Callback;
  std::shared_mutex CallbackMutex;  // locked (shared) while Callback runs: Unsubscribe() waits for the end of this call
  // Another thread may still hold a copy of the list that contains this listener. The flag makes
  // it skip the listener, whose Callback may already be empty.
  std::atomic<bool> IsUnsubscribed{false};
};

// Per thread, so that entries from other threads still reach the listeners while one thread is
// calling them.
thread_local bool isCallingListeners = false;

struct LogState {
  std::mutex Mutex;
  std::vector<std::shared_ptr<Listener>> Listeners;
  std::atomic<bool> IsConsoleEnabled{true};
};

LogState& State() {
  static auto* state = new LogState;  // never freed: threads may use it until the process ends
  return *state;
}

std::string Demangle(const char* name) {
  int status = 0;
  // The demangler allocates the name with malloc, so it must be released with free. If the name
  // cannot be demangled, it is returned as it is.
  const std::unique_ptr<char, void (*)(void*)> readableName(abi::__cxa_demangle(name, nullptr, nullptr, &status),
                                                            std::free);
  return status == 0 ? readableName.get() : name;
}

// Returns the function's name from a line of the call stack, such as "program(function+0x12) [0x...]".
std::string FunctionNameIn(std::string_view line) {
  const auto bracketIndex = line.find('(');
  const auto plusIndex = line.find('+', bracketIndex);
  // A line such as "program(+0x12)" has no function name, so the result is empty and
  // CurrentStack() leaves the line out.
  if (bracketIndex == std::string_view::npos || plusIndex == std::string_view::npos || plusIndex == bracketIndex + 1)
    return {};
  return Demangle(std::string(line.substr(bracketIndex + 1, plusIndex - bracketIndex - 1)).c_str());
}

std::string CurrentStack() {
  constexpr int MAX_STACK_FRAMES = 32;
  constexpr int SKIPPED_STACK_FRAMES = 3;
  void* addresses[MAX_STACK_FRAMES];
  const int frameCount = backtrace(addresses, MAX_STACK_FRAMES);
  // One allocation holds the pointers and all texts, so a single free is enough. It can be null,
  // which the loop below checks.
  const std::unique_ptr<char*, void (*)(void*)> lines(backtrace_symbols(addresses, frameCount), std::free);
  std::string stack;
  for (int i = SKIPPED_STACK_FRAMES; lines && i < frameCount; ++i)
    if (const std::string functionName = FunctionNameIn(lines.get()[i]); !functionName.empty())
      stack += "  at " + functionName + "\n";
  return stack;
}

void WriteToConsole(const LogEntry& entry) {
  // Indexed by the value of LogKind, so the letters must keep the order of its members, and a new
  // kind needs a letter here.
  constexpr std::array<char, 5> KIND_LETTERS{'I', 'W', 'E', 'X', 'A'};
  const std::string consoleText = FormatTime(entry.Time, "HH:mm:ss.fff") + " " +
                                  KIND_LETTERS[static_cast<std::size_t>(entry.Kind)] + " " + entry.Text + "\n" +
                                  (entry.Kind == LogKind::Exception ? entry.Stack : "");
  // A single write per entry keeps entries of different threads from mixing.
  std::fwrite(consoleText.data(), 1, consoleText.size(), stderr);
}

std::string DescribeWithCauses(const std::exception& error) {
  const std::string text = Demangle(typeid(error).name()) + ": " + error.what();
  try {
    // Does nothing if the exception has no nested one. Otherwise the handler describes the cause,
    // which may have causes itself, so the text gets one "Caused by" line per level.
    std::rethrow_if_nested(error);
  } catch (...) {
    return text + "\nCaused by " + DescribeException(std::current_exception());
  }
  return text;
}

void PublishEntry(const LogEntry& entry) {
  if (State().IsConsoleEnabled) WriteToConsole(entry);
  if (isCallingListeners) return;  // a listener has written this entry: calling listeners again could recurse forever
  std::vector<std::shared_ptr<Listener>> listeners;
  {
    const std::lock_guard lock(State().Mutex);
    listeners = State().Listeners;
  }
  isCallingListeners = true;
  for (const auto& listener : listeners) {
    // A shared lock, so several threads can run the same callback at once. Listeners must cope
    // with that.
    const std::shared_lock callbackLock(listener->CallbackMutex);
    // Must be checked after locking: Unsubscribe() sets the flag before it waits for the lock, so
    // a callback it has taken away is never called.
    if (listener->IsUnsubscribed) continue;
    try {
      listener->Callback(entry);
    } catch (...) {
      // Reported on the console only. The exception goes no further, so the remaining listeners
      // are still called and the flag is reset below.
      const std::string failureText = DescribeException(std::current_exception());
      if (State().IsConsoleEnabled)
        WriteToConsole({LogKind::Error, "A log listener failed: " + failureText, {}, entry.Time});
    }
  }
  isCallingListeners = false;
}

// Removes a listener and waits for its calls on other threads, as the caller may then free the listener's data.
void Unsubscribe(const std::shared_ptr<Listener>& listener) {
  {
    const std::lock_guard lock(State().Mutex);
    std::erase(State().Listeners, listener);
  }
  listener->IsUnsubscribed = true;
  if (isCallingListeners) return;  // called by a listener: waiting for its own call would block forever
  // Destroys the callback on this thread. Otherwise, a thread that writes to the log might destroy it later.
  std::function<void(const LogEntry&)> releasedCallback;
  // Waits until no thread runs the callback. The lock is declared after releasedCallback and so is
  // released first: the callback's destructor runs without it.
  const std::lock_guard lock(listener->CallbackMutex);
  releasedCallback.swap(listener->Callback);
}

}  // namespace

void WriteLog(LogKind kind, std::string_view text) {
  const bool needsStack = kind != LogKind::Info && kind != LogKind::Warning;
  PublishEntry({kind, std::string(text), needsStack ? CurrentStack() : std::string(), CurrentClock().UtcNow()});
}

std::string DescribeException(std::exception_ptr exception) {
  // Rethrowing a null pointer would be undefined behaviour.
  if (!exception) return "No exception.";
  try {
    std::rethrow_exception(exception);
  } catch (const std::exception& error) {
    return DescribeWithCauses(error);
  } catch (...) {
    // Names the type of exceptions that do not derive from std::exception: "throw 42" gives "int".
    // This works only inside a catch block.
    const std::type_info* exceptionType = abi::__cxa_current_exception_type();
    return exceptionType ? Demangle(exceptionType->name()) : "Unknown exception";
  }
}

void WriteException(std::exception_ptr exception) {
  // The stack is that of the code that logs the exception, not of the place that threw it.
  PublishEntry({LogKind::Exception, DescribeException(exception), CurrentStack(), CurrentClock().UtcNow()});
}

void WriteException(const std::exception& exception) {
  PublishEntry({LogKind::Exception, DescribeWithCauses(exception), CurrentStack(), CurrentClock().UtcNow()});
}

Subscription ListenToLog(std::function<void(const LogEntry&)> listener) {
  const auto newListener = std::make_shared<Listener>(std::move(listener));
  const std::lock_guard lock(State().Mutex);
  State().Listeners.push_back(newListener);
  // The deleter holds the listener and unsubscribes it when the subscription is released.
  return {newListener.get(), [newListener](void*) { Unsubscribe(newListener); }};
}

void SetConsoleLogEnabled(bool enabled) { State().IsConsoleEnabled = enabled; }

}  // namespace plom
