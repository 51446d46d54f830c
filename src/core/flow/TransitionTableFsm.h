// A state machine with a table of transitions. Each state can have an enter and an exit action. Events are queued, and
// handled one after another on the main thread.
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

inline constexpr float DEFAULT_EVENTS_DELAY = 0.1f;  // seconds between checks of an empty queue

// A state with its enter and exit actions. An action is a function, or a method of the target. If it returns a routine,
// the state machine waits for the routine's end.
template <class StateType, class Target>
class StateDescriptor {
 public:
  using Action = std::function<void(Target&)>;
  using RoutineFactory = std::function<Routine(Target&)>;

  explicit StateDescriptor(StateType state) : State(state) {}

  template <class Callable>
  StateDescriptor& Enter(Callable callable) {
    SetAction(_enter, std::move(callable), "enter", "Enter action or coroutine already set.");
    return *this;
  }
  template <class Callable>
  StateDescriptor& Exit(Callable callable) {
    SetAction(_exit, std::move(callable), "exit", "Exit action or coroutine already set.");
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
  template <class Callable>
  static void SetAction(RoutineFactory& storedAction, Callable callable, const char* actionName,
                        const char* alreadySetMessage) {
    if constexpr (std::is_same_v<Callable, Action> || std::is_same_v<Callable, RoutineFactory>)
      if (!callable)
        throw std::invalid_argument(std::string("Value cannot be null: ") + actionName +
                                    (std::is_same_v<Callable, Action> ? "Action" : "Coroutine"));
    if (storedAction) throw std::logic_error(alreadySetMessage);
    if constexpr (std::is_same_v<std::invoke_result_t<Callable&, Target&>, Routine>)
      storedAction = std::move(callable);
    else
      storedAction = [callable = std::move(callable)](Target& target) mutable {
        std::invoke(callable, target);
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
                     float queueCheckIntervalSeconds = DEFAULT_EVENTS_DELAY)
      : _actionTarget(*target),
        _currentState(initialState),
        _eventsDelay(queueCheckIntervalSeconds),
        _log(LogManager::GetLogger(logPrefix)) {}
  TransitionTableFsm(const TransitionTableFsm&) = delete;

  Descriptor& CreateState(StateType state) {
    for (const auto& descriptor : _stateDescriptors)
      if (descriptor->State == state) throw std::logic_error(Format("State {0} already created.", state));
    return *_stateDescriptors.emplace_back(std::make_unique<Descriptor>(state));
  }
  // Adds a row to the transition table. If the new state `to` is missing, the event only runs the action.
  void AddTransition(StateType from, EventType event, std::optional<StateType> to = {}, Action action = {}) {
    _transitions.push_back({from, event, to, std::move(action)});
  }
  // In states where nothing handles this event, the state machine ignores the event instead of logging an error.
  void AddSilentEvent(EventType event) { _silentEvents.push_back(event); }
  // Adds an action for all states that have no transition for the event.
  void AddGlobalAction(EventType event, Action action) { _globalActions.push_back({{}, event, {}, std::move(action)}); }

  // Adds the event to the end of the queue. Any thread may call it. With logAsTrace, the steps of the
  // transition are logged only as traces: use it for frequent events.
  void TriggerEvent(EventType event, bool logAsTrace = false) {
    const std::lock_guard lock(_queueMutex);
    _eventQueue.push_back({event, logAsTrace});
  }

  // Returns the routine that handles the events. Start the routine, and stop it before the state machine is destroyed.
  Routine StartFsm() { return HandleEvents(this); }

  bool IsInState(StateType state) const { return _currentState == state; }  // false for the parent of the current state
  StateType GetCurrentState() const { return _currentState; }
  // True if the current state has a transition for the event. Global actions do not count.
  bool HasTransitionFor(EventType event) const {
    return std::any_of(_transitions.begin(), _transitions.end(), [&](const Transition& transition) {
      return transition.From == _currentState && transition.Event == event;
    });
  }
  // True if the queue is empty and no event is being handled.
  bool AreAllEventsHandled() const {
    const std::lock_guard lock(_queueMutex);
    return _eventQueue.empty() && !_isHandlingEvent;
  }

 private:
  struct Transition {
    std::optional<StateType> From;
    EventType Event;
    std::optional<StateType> To;
    Action TransitionAction;
  };
  struct QueuedEvent {
    EventType Event;
    bool LogAsTrace;
  };
  using StateAction = Routine (Descriptor::*)(Target&) const;

  static Routine HandleEvents(TransitionTableFsm* fsm) {
    constexpr float MIN_DELAY_SECONDS = 0.001f;  // with a shorter delay, the queue is checked in each frame
    fsm->_isHandlingEvent = false;               // may be true if the previous routine was stopped
    co_yield NextFrame{};
    co_yield fsm->RunStateAction(fsm, &fsm->FindStateDescriptor(fsm->_currentState), &Descriptor::RunEnter);
    while (true) {
      const auto queuedEvent = fsm->TakeEvent();
      if (!queuedEvent) {
        if (std::abs(fsm->_eventsDelay) > MIN_DELAY_SECONDS)
          co_yield Seconds{fsm->_eventsDelay};
        else
          co_yield NextFrame{};
        continue;
      }
      fsm->_isHandlingEvent = true;
      const auto eventHandlingTask = AsTask(HandleEvent(fsm, queuedEvent->Event, queuedEvent->LogAsTrace));
      co_yield eventHandlingTask.Run();
      fsm->_isHandlingEvent = false;
      if (eventHandlingTask.IsFaulted()) fsm->_log->LogException(eventHandlingTask.Exception());
    }
  }

  static Routine HandleEvent(TransitionTableFsm* fsm, EventType event, bool logAsTrace) {
    const auto logStep = [](TransitionTableFsm* machine, bool asTrace, const std::string& message) {
      asTrace ? machine->_log->LogTrace(message) : machine->_log->LogInfo(message);
    };
    const auto transition = fsm->FindTransition(event);
    if (!transition) {
      if (std::find(fsm->_silentEvents.begin(), fsm->_silentEvents.end(), event) != fsm->_silentEvents.end()) co_return;
      throw std::logic_error(Format("FSM. State {0} can't handle event {1}.", fsm->_currentState, event));
    }
    logStep(fsm, logAsTrace, Format("FSM. Handle event {0} in state {1}.", event, fsm->_currentState));

    if (transition->To) {
      const StateType targetState = *transition->To;
      const Descriptor& oldState = fsm->FindStateDescriptor(fsm->_currentState);
      const Descriptor& nextState = fsm->FindStateDescriptor(targetState);
      const auto& oldParentState = oldState.ParentState();
      const auto& nextParentState = nextState.ParentState();
      const bool isEnteringChildState = nextParentState == fsm->_currentState;
      const bool isReturningToParentState = oldParentState == targetState;

      if (!isEnteringChildState) {
        logStep(fsm, logAsTrace, Format("FSM. Exit from state {0}.", oldState.State));
        co_yield RunStateAction(fsm, &oldState, &Descriptor::RunExit);
      }
      if (oldParentState && !isReturningToParentState) {
        logStep(fsm, logAsTrace, Format("FSM. Exit from parent state {0}", *oldParentState));
        co_yield RunStateAction(fsm, &fsm->FindStateDescriptor(*oldParentState), &Descriptor::RunExit);
      }
      if (nextParentState && !isEnteringChildState) {
        logStep(fsm, logAsTrace, Format("FSM. Enter to parent state {0}.", *nextParentState));
        co_yield RunStateAction(fsm, &fsm->FindStateDescriptor(*nextParentState), &Descriptor::RunEnter);
      }
      logStep(fsm, logAsTrace, Format("FSM. Transit to state {0}.", targetState));
      fsm->_currentState = targetState;
      if (!isReturningToParentState) {
        logStep(fsm, logAsTrace, Format("FSM. Enter to state {0}.", targetState));
        co_yield RunStateAction(fsm, &nextState, &Descriptor::RunEnter);
      }
    }

    if (transition->TransitionAction) {
      logStep(fsm, logAsTrace, Format("FSM. Call action in state {0}.", fsm->_currentState));
      try {
        transition->TransitionAction(fsm->_actionTarget);
      } catch (...) {
        logStep(fsm, logAsTrace, Format("FSM. Call action in state {0} failed.", fsm->_currentState));
        fsm->_log->LogException(std::current_exception());
      }
    }
  }

  // Runs an enter or exit action to its end. If it fails, the exception is logged, and the transition continues.
  static Routine RunStateAction(TransitionTableFsm* fsm, const Descriptor* state, StateAction action) {
    Routine routine;
    try {
      routine = (state->*action)(fsm->_actionTarget);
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
    if (_eventQueue.empty()) return {};
    const auto queuedEventCount = _eventQueue.size();
    const QueuedEvent event = _eventQueue.front();
    _eventQueue.pop_front();
    lock.unlock();  // listeners of the log may call TriggerEvent(), which locks the mutex
    _log->LogTraceFormat("Handle event, queue contains {0} events", queuedEventCount);
    return event;
  }

  // Returns the current state's transition for the event, else the event's global action. Returns a copy, because the
  // action may add transitions.
  std::optional<Transition> FindTransition(EventType event) const {
    const auto isTransitionForEvent = [&](const Transition& transition) {
      return transition.From == _currentState && transition.Event == event;
    };
    if (auto transition = FindSingleTransition(_transitions, isTransitionForEvent, event)) return transition;
    return FindSingleTransition(
        _globalActions, [&](const Transition& transition) { return transition.Event == event; }, event);
  }

  template <class Predicate>
  std::optional<Transition> FindSingleTransition(const std::vector<Transition>& transitions,
                                                 Predicate isTransitionForEvent, EventType event) const {
    const auto firstMatch = std::find_if(transitions.begin(), transitions.end(), isTransitionForEvent);
    if (firstMatch == transitions.end()) return {};
    if (std::find_if(firstMatch + 1, transitions.end(), isTransitionForEvent) != transitions.end())
      throw std::logic_error(
          Format("FSM. State {0} has more than one transition for event {1}.", _currentState, event));
    return *firstMatch;
  }

  const Descriptor& FindStateDescriptor(StateType state) const {
    for (const auto& descriptor : _stateDescriptors)
      if (descriptor->State == state) return *descriptor;
    throw std::logic_error(Format("FSM. State {0} was never created.", state));
  }

  Target& _actionTarget;
  StateType _currentState;
  const float _eventsDelay;
  const LogPtr _log;
  std::vector<std::unique_ptr<Descriptor>> _stateDescriptors;
  std::vector<Transition> _transitions;
  std::vector<Transition> _globalActions;
  std::vector<EventType> _silentEvents;
  mutable std::mutex _queueMutex;
  std::deque<QueuedEvent> _eventQueue;
  bool _isHandlingEvent = false;
};

}  // namespace plom
