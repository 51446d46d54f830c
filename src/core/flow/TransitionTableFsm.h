// The state machine behind every flow: states with enter and exit work, a table of rows, and a queue of events that are
// handled one at a time on the main thread.
//
//   _fsm = std::make_unique<Fsm>(this, State::Idle, "Door");
//   _fsm->CreateState(State::Idle);
//   _fsm->CreateState(State::Open).Enter(&Door::Ring);
//   _fsm->AddTransition(State::Idle, Event::Knock, State::Open);
//   StartRoutine(_fsm->StartFsm());
//   _fsm->TriggerEvent(Event::Knock);
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "LogManager.h"
#include "Task.h"

namespace plom {

inline constexpr float DEFAULT_EVENTS_DELAY = 0.1f;  // seconds between looks at an empty queue

// A state with its work. An enter or exit is a function or a method of the target: either a plain action, or one that
// returns a routine, which holds the machine until it ends.
template <class StateType, class Target>
class StateDescriptor {
 public:
  using Action = std::function<void(Target&)>;
  using RoutineFactory = std::function<Routine(Target&)>;

  explicit StateDescriptor(StateType state) : State(state) {}

  template <class Work>
  StateDescriptor& Enter(Work work) {
    Set(_enter, std::move(work), "enter", "Enter action or coroutine already set.");
    return *this;
  }
  template <class Work>
  StateDescriptor& Exit(Work work) {
    Set(_exit, std::move(work), "exit", "Exit action or coroutine already set.");
    return *this;
  }
  StateDescriptor& Parent(StateType state) {
    if (_parent) throw std::logic_error("Parent state already set.");
    _parent = state;
    return *this;
  }

  Routine RunEnter(Target& target) const { return _enter ? _enter(target) : Routine(); }
  Routine RunExit(Target& target) const { return _exit ? _exit(target) : Routine(); }
  const std::optional<StateType>& ParentState() const { return _parent; }

  const StateType State;

 private:
  template <class Work>
  static void Set(RoutineFactory& slot, Work work, const char* name, const char* alreadySet) {
    if constexpr (std::is_same_v<Work, Action> || std::is_same_v<Work, RoutineFactory>)
      if (!work)
        throw std::invalid_argument(std::string("Value cannot be null: ") + name +
                                    (std::is_same_v<Work, Action> ? "Action" : "Coroutine"));
    if (slot) throw std::logic_error(alreadySet);
    if constexpr (std::is_same_v<std::invoke_result_t<Work&, Target&>, Routine>)
      slot = std::move(work);
    else
      slot = [work = std::move(work)](Target& target) mutable {
        std::invoke(work, target);
        return Routine();
      };
  }

  RoutineFactory _enter;
  RoutineFactory _exit;
  std::optional<StateType> _parent;
};

template <DescribedEnum EventType, DescribedEnum StateType, class Target>
class TransitionTableFsm {
 public:
  using Descriptor = StateDescriptor<StateType, Target>;
  using Action = std::function<void(Target&)>;

  TransitionTableFsm(Target* target, StateType initialState, std::string_view logPrefix,
                     float eventsDelaySeconds = DEFAULT_EVENTS_DELAY)
      : _target(*target),
        _currentState(initialState),
        _eventsDelay(eventsDelaySeconds),
        _log(LogManager::GetLogger(logPrefix)) {}
  TransitionTableFsm(const TransitionTableFsm&) = delete;

  Descriptor& CreateState(StateType state) {
    for (const auto& descriptor : _states)
      if (descriptor->State == state) throw std::logic_error(Format("State {0} already created.", state));
    return *_states.emplace_back(std::make_unique<Descriptor>(state));
  }
  // Without a target state the machine stays where it is: no exit, no enter, only the action.
  void AddTransition(StateType from, EventType event, std::optional<StateType> to = {}, Action action = {}) {
    _transitions.push_back({from, event, to, std::move(action)});
  }
  // Dropped without a word when nothing handles it.
  void AddSilentEvent(EventType event) { _silentEvents.push_back(event); }
  // In any state that has no row for the event.
  void AddGlobalAction(EventType event, Action action) { _globalActions.push_back({{}, event, {}, std::move(action)}); }

  // From any thread; always queued behind what is being handled. Frequent events log at trace level.
  void TriggerEvent(EventType event, bool logAsTrace = false) {
    const std::lock_guard lock(_queueMutex);
    _queue.push_back({event, logAsTrace});
  }

  // The machine's loop; the owner starts it once. It keeps nothing alive: stop it before the machine goes.
  Routine StartFsm() { return Loop(this); }

  bool IsInState(StateType state) const { return _currentState == state; }  // parents do not count
  StateType GetCurrentState() const { return _currentState; }
  // By a row of the present state; what holds in any state does not count.
  bool Handles(EventType event) const {
    return std::any_of(_transitions.begin(), _transitions.end(),
                       [&](const Transition& row) { return row.From == _currentState && row.Event == event; });
  }
  // All that was raised has been handled.
  bool AreAllEventsHandled() const {
    const std::lock_guard lock(_queueMutex);
    return _queue.empty() && !_isHandling;
  }

 private:
  struct Transition {
    std::optional<StateType> From;
    EventType Event;
    std::optional<StateType> To;
    Action Do;
  };
  struct QueuedEvent {
    EventType Event;
    bool LogAsTrace;
  };
  using Work = Routine (Descriptor::*)(Target&) const;

  static Routine Loop(TransitionTableFsm* fsm) {
    constexpr float NO_DELAY = 0.001f;
    fsm->_isHandling = false;  // it may have been stopped meanwhile
    co_yield NextFrame{};
    co_yield fsm->RunWork(fsm, &fsm->Describe(fsm->_currentState), &Descriptor::RunEnter);
    while (true) {
      const auto event = fsm->TakeEvent();
      if (!event) {
        if (std::abs(fsm->_eventsDelay) > NO_DELAY)
          co_yield Seconds{fsm->_eventsDelay};
        else
          co_yield NextFrame{};
        continue;
      }
      fsm->_isHandling = true;
      const auto handling = AsTask(Handle(fsm, event->Event, event->LogAsTrace));
      co_yield handling.Run();
      fsm->_isHandling = false;
      if (handling.IsFaulted()) fsm->_log->LogException(handling.Exception());
    }
  }

  static Routine Handle(TransitionTableFsm* fsm, EventType event, bool logAsTrace) {
    const auto log = [](TransitionTableFsm* machine, bool asTrace, const std::string& message) {
      asTrace ? machine->_log->LogTrace(message) : machine->_log->LogInfo(message);
    };
    const auto row = fsm->FindRow(event);
    if (!row) {
      if (std::find(fsm->_silentEvents.begin(), fsm->_silentEvents.end(), event) != fsm->_silentEvents.end()) co_return;
      throw std::logic_error(Format("FSM. State {0} can't handle event {1}.", fsm->_currentState, event));
    }
    log(fsm, logAsTrace, Format("FSM. Handle event {0} in state {1}.", event, fsm->_currentState));

    if (row->To) {
      const StateType to = *row->To;
      const Descriptor& old = fsm->Describe(fsm->_currentState);
      const Descriptor& next = fsm->Describe(to);
      const auto& oldParent = old.ParentState();
      const auto& nextParent = next.ParentState();
      const bool fromParentToChild = nextParent == fsm->_currentState;
      const bool fromChildToParent = oldParent == to;

      if (!fromParentToChild) {
        log(fsm, logAsTrace, Format("FSM. Exit from state {0}.", old.State));
        co_yield RunWork(fsm, &old, &Descriptor::RunExit);
      }
      if (oldParent && !fromChildToParent) {
        log(fsm, logAsTrace, Format("FSM. Exit from parent state {0}", *oldParent));
        co_yield RunWork(fsm, &fsm->Describe(*oldParent), &Descriptor::RunExit);
      }
      if (nextParent && !fromParentToChild) {
        log(fsm, logAsTrace, Format("FSM. Enter to parent state {0}.", *nextParent));
        co_yield RunWork(fsm, &fsm->Describe(*nextParent), &Descriptor::RunEnter);
      }
      log(fsm, logAsTrace, Format("FSM. Transit to state {0}.", to));
      fsm->_currentState = to;
      if (!fromChildToParent) {
        log(fsm, logAsTrace, Format("FSM. Enter to state {0}.", to));
        co_yield RunWork(fsm, &next, &Descriptor::RunEnter);
      }
    }

    if (row->Do) {
      log(fsm, logAsTrace, Format("FSM. Call action in state {0}.", fsm->_currentState));
      try {
        row->Do(fsm->_target);
      } catch (...) {
        log(fsm, logAsTrace, Format("FSM. Call action in state {0} failed.", fsm->_currentState));
        fsm->_log->LogException(std::current_exception());
      }
    }
  }

  // Runs an enter or exit to its end. Its failure is logged; the transition goes on.
  static Routine RunWork(TransitionTableFsm* fsm, const Descriptor* state, Work work) {
    Routine routine;
    try {
      routine = (state->*work)(fsm->_target);
    } catch (...) {
      fsm->_log->LogException(std::current_exception());
    }
    if (!routine) co_return;
    const auto task = AsTask(routine);
    co_yield task.Run();
    if (task.IsFaulted()) fsm->_log->LogException(task.Exception());
  }

  std::optional<QueuedEvent> TakeEvent() {
    std::unique_lock lock(_queueMutex);
    if (_queue.empty()) return {};
    const auto count = _queue.size();
    const QueuedEvent event = _queue.front();
    _queue.pop_front();
    lock.unlock();  // whoever listens to the log may raise an event
    _log->LogTraceFormat("Handle event, queue contains {0} events", count);
    return event;
  }

  // By value: a row's action may add rows.
  std::optional<Transition> FindRow(EventType event) const {
    const auto matches = [&](const Transition& row) { return row.From == _currentState && row.Event == event; };
    if (auto row = Single(_transitions, matches, event)) return row;
    return Single(
        _globalActions, [&](const Transition& row) { return row.Event == event; }, event);
  }

  template <class Predicate>
  std::optional<Transition> Single(const std::vector<Transition>& rows, Predicate matches, EventType event) const {
    const auto first = std::find_if(rows.begin(), rows.end(), matches);
    if (first == rows.end()) return {};
    if (std::find_if(first + 1, rows.end(), matches) != rows.end())
      throw std::logic_error(Format("FSM. State {0} has more than one row for event {1}.", _currentState, event));
    return *first;
  }

  const Descriptor& Describe(StateType state) const {
    for (const auto& descriptor : _states)
      if (descriptor->State == state) return *descriptor;
    throw std::logic_error(Format("FSM. State {0} was never created.", state));
  }

  Target& _target;
  StateType _currentState;
  const float _eventsDelay;
  const LogPtr _log;
  std::vector<std::unique_ptr<Descriptor>> _states;
  std::vector<Transition> _transitions;
  std::vector<Transition> _globalActions;
  std::vector<EventType> _silentEvents;
  mutable std::mutex _queueMutex;
  std::deque<QueuedEvent> _queue;
  bool _isHandling = false;
};

}  // namespace plom
