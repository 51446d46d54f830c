/*
 * Runs table-driven state machines in the test rig's frames and checks the order in which their
 * handlers run. Enter handlers, exit handlers and transition actions append words to one shared
 * ActionLog, so a single string comparison shows both what ran and in which order. The fixture
 * creates the states; a test adds its transitions, starts the machine as a routine on the host,
 * triggers events and lets frames pass before it looks at the result. Some tests also compare log
 * texts, and take the earlier ones out first.
 */
#include "PlomTest.h"
#include "TransitionTableFsm.h"

namespace plom {

enum class Room : std::uint8_t { Hall, House, Kitchen, Bath, Garden, Shed };
PLOM_DESCRIBE_ENUM(Room, Hall, House, Kitchen, Bath, Garden, Shed)
enum class Walk : std::uint8_t { ToHall, ToHouse, ToKitchen, ToBath, ToGarden, ToShed, Look, Whistle, Shout };
PLOM_DESCRIBE_ENUM(Walk, ToHall, ToHouse, ToKitchen, ToBath, ToGarden, ToShed, Look, Whistle, Shout)

namespace {

// The context that the machine passes to its handlers. Each entry begins with a space, so that
// entries stay separate when they are joined.
struct Walker {
  std::string ActionLog;
  void LockDoor() { ActionLog += " locked"; }
};

// An enter handler that takes time. The one-second wait between the two entries lets a test look
// at the machine while it is still entering a state.
Routine OpenDoor(Walker& walker) {
  walker.ActionLog += " opening";
  co_yield Seconds{1};
  walker.ActionLog += " open";
}

class StateMachineTest : public PlomTest {
 protected:
  using Fsm = TransitionTableFsm<Walk, Room, Walker>;

  StateMachineTest() {
    // Shed is left out on purpose: tests create it with their own handlers, or use it as a state
    // that does not exist.
    for (const Room room : {Room::Hall, Room::House, Room::Kitchen, Room::Bath, Room::Garden})
      Machine.CreateState(room)
          .Enter([room](Walker& walker) { walker.ActionLog += " +" + ToText(room); })
          .Exit([room](Walker& walker) { walker.ActionLog += " -" + ToText(room); });
  }

  void StartMachine() {
    RoutineHost.StartRoutine(Machine.StartFsm());
    Rig.RunFrames(2);
    // Drops what the start has written, so that expectations begin with the first event.
    TheWalker.ActionLog.clear();
  }

  // Triggers an event and returns the log of the actions that have run.
  std::string TriggerAndGetActions(Walk event) {
    TheWalker.ActionLog.clear();
    Machine.TriggerEvent(event);
    // TriggerEvent() only queues the event; the handlers run in these frames. Two are enough for
    // handlers that do not wait, but not for OpenDoor().
    Rig.RunFrames(2);
    return TheWalker.ActionLog;
  }

  Walker TheWalker;
  // Keeps a pointer to TheWalker, which must therefore be declared first, so that it is destroyed
  // last. "Walk" becomes the prefix of the machine's log lines.
  Fsm Machine{&TheWalker, Room::Hall, "Walk", 0};
  Host& RoutineHost = SceneObject::Create("host")->Add<Host>();
};

TEST_F(StateMachineTest, ExitsAndEntersParentStates) {
  // Needs its own machine, because Machine already has these rooms without parents, and creating a
  // room twice throws.
  Fsm fsmWithParentStates(&TheWalker, Room::Hall, "Nested", 0);
  // The explicit auto& keeps the reference, so that Parent() below applies to the state inside the
  // machine.
  const auto createState = [&](Room room) -> auto& {
    return fsmWithParentStates.CreateState(room)
        .Enter([room](Walker& walker) { walker.ActionLog += " +" + ToText(room); })
        .Exit([room](Walker& walker) { walker.ActionLog += " -" + ToText(room); });
  };
  createState(Room::Hall);
  createState(Room::House);
  createState(Room::Kitchen).Parent(Room::House);
  createState(Room::Bath).Parent(Room::House);
  const auto logAction = [](Walker& walker) { walker.ActionLog += " act"; };
  for (const Room startRoom : {Room::Hall, Room::House, Room::Kitchen, Room::Bath}) {
    fsmWithParentStates.AddTransition(startRoom, Walk::ToHall, Room::Hall, logAction);
    fsmWithParentStates.AddTransition(startRoom, Walk::ToHouse, Room::House, logAction);
    fsmWithParentStates.AddTransition(startRoom, Walk::ToKitchen, Room::Kitchen, logAction);
    fsmWithParentStates.AddTransition(startRoom, Walk::ToBath, Room::Bath, logAction);
  }
  RoutineHost.StartRoutine(fsmWithParentStates.StartFsm());
  Rig.RunFrames(2);

  struct Case {
    Walk Event;
    std::string ExpectedActions;
  };
  // The cases depend on their order, because each one starts in the state where the last one
  // ended. From House, ToKitchen enters only the child. From Kitchen, ToKitchen or ToBath also
  // leaves and re-enters the parent House, but ToHouse from Bath leaves only the child.
  for (const auto& [event, expectedActions] : {Case{Walk::ToHall, " -Hall +Hall act"},
                                               {Walk::ToHouse, " -Hall +House act"},
                                               {Walk::ToKitchen, " +Kitchen act"},
                                               {Walk::ToKitchen, " -Kitchen -House +House +Kitchen act"},
                                               {Walk::ToBath, " -Kitchen -House +House +Bath act"},
                                               {Walk::ToHouse, " -Bath act"},
                                               {Walk::ToBath, " +Bath act"},
                                               {Walk::ToHall, " -Bath -House +Hall act"},
                                               {Walk::ToBath, " -Hall +House +Bath act"}}) {
    TheWalker.ActionLog.clear();
    fsmWithParentStates.TriggerEvent(event);
    Rig.RunFrames(2);
    EXPECT_EQ(TheWalker.ActionLog, expectedActions) << ToText(event);
  }
}

TEST_F(StateMachineTest, LogsEachStepOfTransition) {
  Machine.AddTransition(Room::Hall, Walk::ToGarden, Room::Garden,
                        [](Walker&) { throw std::runtime_error("stumbled"); });
  StartMachine();
  TakeLogTexts();
  TriggerAndGetActions(Walk::ToGarden);
  TriggerAndGetActions(Walk::ToHall);
  // The first seven lines come from ToGarden. ToHall adds just the last one, because Garden has no
  // transition for it.
  EXPECT_EQ(TakeLogTexts(),
            (std::vector<std::string>{"Walk: FSM. Handle event ToGarden in state Hall.",
                                      "Walk: FSM. Exit from state Hall.", "Walk: FSM. Transit to state Garden.",
                                      "Walk: FSM. Enter to state Garden.", "Walk: FSM. Call action in state Garden.",
                                      "Walk: FSM. Call action in state Garden failed.", "std::runtime_error: stumbled",
                                      "std::logic_error: FSM. State Garden can't handle event ToHall."}));
  // The action runs after the new state was entered, so its exception does not undo the
  // transition.
  EXPECT_TRUE(Machine.IsInState(Room::Garden));
}

TEST_F(StateMachineTest, HandlesEventsOneAfterAnother) {
  Session->SetProperty("IsTraceLogEnabled", true);
  Machine.CreateState(Room::Shed).Enter(OpenDoor).Exit(&Walker::LockDoor);
  Machine.AddTransition(Room::Hall, Walk::ToShed, Room::Shed, [this](Walker& walker) {
    // Triggered while ToShed is still being handled, so this event has to wait until the action
    // has ended: " inside" comes before " looking".
    Machine.TriggerEvent(Walk::Look);
    walker.ActionLog += " inside";
  });
  // Without a target state, only the action runs; the state is neither left nor entered again.
  Machine.AddTransition(Room::Shed, Walk::Look, {}, [](Walker& walker) { walker.ActionLog += " looking"; });
  Machine.AddTransition(Room::Shed, Walk::ToHall, Room::Hall);
  StartMachine();
  TakeLogTexts();
  Machine.TriggerEvent(Walk::ToShed);
  // Queued before any frame has run, so it arrives while ToShed is still waiting.
  Machine.TriggerEvent(Walk::Look, true);
  Rig.RunFrames(5);
  EXPECT_EQ(TheWalker.ActionLog, " -Hall opening");
  // The new state already counts as current while its enter coroutine is still running.
  EXPECT_TRUE(Machine.IsInState(Room::Shed));
  Rig.RunUntil([&] { return TheWalker.ActionLog.ends_with("looking looking"); }, 2);
  EXPECT_EQ(TheWalker.ActionLog, " -Hall opening open inside looking looking");
  const auto logLines = TakeLogTexts();
  const auto countLogLines = [&](const std::string& line) {
    return std::count(logLines.begin(), logLines.end(), line);
  };
  // The queue holds ToShed and Look at first, then the two Look events, then one: the sizes are 2,
  // 2 and 1.
  EXPECT_EQ(countLogLines("TRACE Walk: Handle event, queue contains 2 events"), 2);
  // The two Look events differ only in the second argument of TriggerEvent(). One is logged as a
  // trace line, the other as a normal line.
  EXPECT_EQ(countLogLines("TRACE Walk: FSM. Handle event Look in state Shed."), 1);
  EXPECT_EQ(countLogLines("Walk: FSM. Handle event Look in state Shed."), 1);
  EXPECT_EQ(TriggerAndGetActions(Walk::ToHall), " locked +Hall");
}

// Also tests that silent events are ignored, and that invalid transitions are logged and do not change the state.
TEST_F(StateMachineTest, TransitionsOverrideGlobalActions) {
  Machine.AddGlobalAction(Walk::Whistle, [](Walker& walker) { walker.ActionLog += " global"; });
  Machine.AddTransition(Room::Garden, Walk::Whistle, {}, [](Walker& walker) { walker.ActionLog += " row"; });
  Machine.AddTransition(Room::Hall, Walk::ToGarden, Room::Garden);
  Machine.AddTransition(Room::Hall, Walk::ToBath, Room::Shed);  // the state Shed was not created
  Machine.AddTransition(Room::Hall, Walk::Look, {});
  // Adding the same transition twice is accepted here; the error appears only when the event is
  // triggered.
  Machine.AddTransition(Room::Hall, Walk::Look, {});
  Machine.AddSilentEvent(Walk::Shout);
  StartMachine();
  EXPECT_EQ(TriggerAndGetActions(Walk::Whistle), " global");
  TakeLogTexts();
  TriggerAndGetActions(Walk::Shout);
  EXPECT_TRUE(TakeLogTexts().empty());
  EXPECT_EQ(TriggerAndGetActions(Walk::ToBath), "");  // no exit action runs, because the new state was not created
  EXPECT_EQ(TriggerAndGetActions(Walk::Look), "");
  // One error is from ToBath with its missing target, the other from the ambiguous Look.
  EXPECT_EQ(Rig.LogCount("std::logic_error"), 2);
  EXPECT_TRUE(Machine.IsInState(Room::Hall));
  TriggerAndGetActions(Walk::ToGarden);
  EXPECT_EQ(TriggerAndGetActions(Walk::Whistle), " row");
}

TEST_F(StateMachineTest, RejectsDuplicateStatesAndActions) {
  using Action = std::function<void(Walker&)>;
  EXPECT_EQ(ExceptionMessageOf([&] { Machine.CreateState(Room::Hall); }), "State Hall already created.");
  auto& shedState = Machine.CreateState(Room::Shed).Enter(OpenDoor).Parent(Room::House);
  // Coroutines and plain functions share one slot, so a function is rejected after OpenDoor was
  // set.
  EXPECT_EQ(ExceptionMessageOf([&] { shedState.Enter([](Walker&) {}); }), "Enter action or coroutine already set.");
  EXPECT_EQ(ExceptionMessageOf([&] { shedState.Parent(Room::House); }), "Parent state already set.");
  // No exit action has been set yet, so it is the empty function itself that is rejected.
  EXPECT_EQ(ExceptionMessageOf([&] { shedState.Exit(Action()); }), "Value cannot be null: exitAction");
}

}  // namespace
}  // namespace plom
