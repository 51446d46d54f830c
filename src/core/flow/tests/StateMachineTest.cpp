#include "PlomTest.h"
#include "TransitionTableFsm.h"

namespace plom {

enum class Room : std::uint8_t { Hall, House, Kitchen, Bath, Garden, Shed };
PLOM_DESCRIBE_ENUM(Room, Hall, House, Kitchen, Bath, Garden, Shed)
enum class Walk : std::uint8_t { ToHall, ToHouse, ToKitchen, ToBath, ToGarden, ToShed, Look, Whistle, Shout };
PLOM_DESCRIBE_ENUM(Walk, ToHall, ToHouse, ToKitchen, ToBath, ToGarden, ToShed, Look, Whistle, Shout)

namespace {

struct Walker {
  std::string Done;
  void Lock() { Done += " locked"; }
};

Routine Open(Walker& walker) {
  walker.Done += " opening";
  co_yield Seconds{1};
  walker.Done += " open";
}

class StateMachineTest : public PlomTest {
 protected:
  using Fsm = TransitionTableFsm<Walk, Room, Walker>;

  StateMachineTest() {
    for (const Room room : {Room::Hall, Room::House, Room::Kitchen, Room::Bath, Room::Garden})
      Machine.CreateState(room)
          .Enter([room](Walker& walker) { walker.Done += " +" + ToText(room); })
          .Exit([room](Walker& walker) { walker.Done += " -" + ToText(room); });
  }

  void Start() {
    Owner.StartRoutine(Machine.StartFsm());
    Rig.RunFrames(2);
    Person.Done.clear();
  }

  // What one event does.
  std::string After(Walk event) {
    Person.Done.clear();
    Machine.TriggerEvent(event);
    Rig.RunFrames(2);
    return Person.Done;
  }

  Walker Person;
  Fsm Machine{&Person, Room::Hall, "Walk", 0};
  Host& Owner = SceneObject::Create("host")->Add<Host>();
};

TEST_F(StateMachineTest, ParentsAreLeftAndEnteredAsTheTableOfTransitionsSays) {
  Fsm nested(&Person, Room::Hall, "Nested", 0);
  const auto describe = [&](Room room) -> auto& {
    return nested.CreateState(room)
        .Enter([room](Walker& walker) { walker.Done += " +" + ToText(room); })
        .Exit([room](Walker& walker) { walker.Done += " -" + ToText(room); });
  };
  describe(Room::Hall);
  describe(Room::House);
  describe(Room::Kitchen).Parent(Room::House);
  describe(Room::Bath).Parent(Room::House);
  const auto act = [](Walker& walker) { walker.Done += " act"; };
  for (const Room from : {Room::Hall, Room::House, Room::Kitchen, Room::Bath}) {
    nested.AddTransition(from, Walk::ToHall, Room::Hall, act);
    nested.AddTransition(from, Walk::ToHouse, Room::House, act);
    nested.AddTransition(from, Walk::ToKitchen, Room::Kitchen, act);
    nested.AddTransition(from, Walk::ToBath, Room::Bath, act);
  }
  Owner.StartRoutine(nested.StartFsm());
  Rig.RunFrames(2);

  struct Case {
    Walk Event;
    std::string Order;
  };
  for (const auto& [event, order] : {Case{Walk::ToHall, " -Hall +Hall act"},
                                     {Walk::ToHouse, " -Hall +House act"},
                                     {Walk::ToKitchen, " +Kitchen act"},
                                     {Walk::ToKitchen, " -Kitchen -House +House +Kitchen act"},
                                     {Walk::ToBath, " -Kitchen -House +House +Bath act"},
                                     {Walk::ToHouse, " -Bath act"},
                                     {Walk::ToBath, " +Bath act"},
                                     {Walk::ToHall, " -Bath -House +Hall act"},
                                     {Walk::ToBath, " -Hall +House +Bath act"}}) {
    Person.Done.clear();
    nested.TriggerEvent(event);
    Rig.RunFrames(2);
    EXPECT_EQ(Person.Done, order) << ToText(event);
  }
}

TEST_F(StateMachineTest, LogsEachStepInItsWords) {
  Machine.AddTransition(Room::Hall, Walk::ToGarden, Room::Garden,
                        [](Walker&) { throw std::runtime_error("stumbled"); });
  Start();
  Lines();
  After(Walk::ToGarden);
  After(Walk::ToHall);
  EXPECT_EQ(Lines(),
            (std::vector<std::string>{"Walk: FSM. Handle event ToGarden in state Hall.",
                                      "Walk: FSM. Exit from state Hall.", "Walk: FSM. Transit to state Garden.",
                                      "Walk: FSM. Enter to state Garden.", "Walk: FSM. Call action in state Garden.",
                                      "Walk: FSM. Call action in state Garden failed.", "std::runtime_error: stumbled",
                                      "std::logic_error: FSM. State Garden can't handle event ToHall."}));
  EXPECT_TRUE(Machine.IsInState(Room::Garden));
}

TEST_F(StateMachineTest, EventsWaitForRoutinesAndForEachOther) {
  Session->SetProperty("IsTraceLogEnabled", true);
  Machine.CreateState(Room::Shed).Enter(Open).Exit(&Walker::Lock);
  Machine.AddTransition(Room::Hall, Walk::ToShed, Room::Shed, [this](Walker& walker) {
    Machine.TriggerEvent(Walk::Look);
    walker.Done += " inside";
  });
  Machine.AddTransition(Room::Shed, Walk::Look, {}, [](Walker& walker) { walker.Done += " looking"; });
  Machine.AddTransition(Room::Shed, Walk::ToHall, Room::Hall);
  Start();
  Lines();
  Machine.TriggerEvent(Walk::ToShed);
  Machine.TriggerEvent(Walk::Look, true);
  Rig.RunFrames(5);
  EXPECT_EQ(Person.Done, " -Hall opening");
  EXPECT_TRUE(Machine.IsInState(Room::Shed));
  Rig.RunUntil([&] { return Person.Done.ends_with("looking looking"); }, 2);
  EXPECT_EQ(Person.Done, " -Hall opening open inside looking looking");
  const auto lines = Lines();
  const auto count = [&](const std::string& line) { return std::count(lines.begin(), lines.end(), line); };
  EXPECT_EQ(count("TRACE Walk: Handle event, queue contains 2 events"), 2);
  EXPECT_EQ(count("TRACE Walk: FSM. Handle event Look in state Shed."), 1);
  EXPECT_EQ(count("Walk: FSM. Handle event Look in state Shed."), 1);
  EXPECT_EQ(After(Walk::ToHall), " locked +Hall");
}

TEST_F(StateMachineTest, RowsWinOverGlobalActionsAndSilentEventsPassUnheard) {
  Machine.AddGlobalAction(Walk::Whistle, [](Walker& walker) { walker.Done += " global"; });
  Machine.AddTransition(Room::Garden, Walk::Whistle, {}, [](Walker& walker) { walker.Done += " row"; });
  Machine.AddTransition(Room::Hall, Walk::ToGarden, Room::Garden);
  Machine.AddTransition(Room::Hall, Walk::ToBath, Room::Shed);  // never created
  Machine.AddTransition(Room::Hall, Walk::Look, {});
  Machine.AddTransition(Room::Hall, Walk::Look, {});
  Machine.AddSilentEvent(Walk::Shout);
  Start();
  EXPECT_EQ(After(Walk::Whistle), " global");
  Lines();
  After(Walk::Shout);
  EXPECT_TRUE(Lines().empty());
  EXPECT_EQ(After(Walk::ToBath), "");  // nothing is left before the whole transition is known
  EXPECT_EQ(After(Walk::Look), "");
  EXPECT_EQ(Rig.Logged("std::logic_error"), 2);
  EXPECT_TRUE(Machine.IsInState(Room::Hall));
  After(Walk::ToGarden);
  EXPECT_EQ(After(Walk::Whistle), " row");
}

TEST_F(StateMachineTest, MistakesInBuildingFailAtOnce) {
  using Action = std::function<void(Walker&)>;
  EXPECT_EQ(FailureOf([&] { Machine.CreateState(Room::Hall); }), "State Hall already created.");
  auto& shed = Machine.CreateState(Room::Shed).Enter(Open).Parent(Room::House);
  EXPECT_EQ(FailureOf([&] { shed.Enter([](Walker&) {}); }), "Enter action or coroutine already set.");
  EXPECT_EQ(FailureOf([&] { shed.Parent(Room::House); }), "Parent state already set.");
  EXPECT_EQ(FailureOf([&] { shed.Exit(Action()); }), "Value cannot be null: exitAction");
}

}  // namespace
}  // namespace plom
