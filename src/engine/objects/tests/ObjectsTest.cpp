/*
 * Runs small scenes through simulated frames and compares what happened with the expected hook
 * order, counters, log counts and placements. The helper components append words to one shared
 * list, and a test empties that list each time it reads it, so an expectation covers only the
 * calls since the previous read. Tests that create objects construct a rig first and then advance
 * the engine with it. Some hooks run at once when the scene is changed, others wait for the next
 * frame, so the place of a read between two steps matters. The later tests check rotations,
 * placement below parents, timers and animation clips with numbers that can be worked out by hand.
 */
#include <gtest/gtest.h>

#include "Animation.h"
#include "Scene.h"
#include "TestRig.h"
#include "Text.h"

namespace plom {
namespace {

// The list is a function-local static, so it is created at the first use and outlives the single
// test.
std::vector<std::string>& HookCalls() {
  static std::vector<std::string> calls;
  return calls;
}
// The exchange leaves an empty list behind, so two reads in a row give "" the second time.
std::string TakeHookCalls() { return Join(std::exchange(HookCalls(), {}), " "); }

struct HookRig : TestRig {
  HookRig() { HookCalls().clear(); }  // removes the calls of an earlier test
};

// Writes the object's name and the event as one word, such as "child.enabled", so a single string
// shows the order across several objects. The words are joined with spaces, so names of recorded
// objects are easiest to read without spaces.
struct HookRecorder : Component {
  void Record(const char* event) { HookCalls().push_back(Object().Name() + "." + event); }
  void OnCreated() override { Record("created"); }
  void OnEnabled() override { Record("enabled"); }
  void OnFirstFrame() override { Record("first"); }
  void OnEveryFrame() override { Record("frame"); }
  void OnDisabled() override { Record("disabled"); }
  void OnDestroyed() override { Record("destroyed"); }
};

// Has one reference meant for an object inside the copied tree and one for an object outside it.
// CopyTo passes both through the map and leaves Clicked alone, so the copy keeps its own event
// without the original's listeners.
struct CopyableComponent : Component {
  Ref<SceneObject> InnerObject, OuterObject;
  Event<> Clicked;
  void CopyTo(Component& copy, const CopyMap& map) const override {
    Component::CopyTo(copy, map);
    // The cast is unchecked and relies on the copy having the same type as this component.
    static_cast<CopyableComponent&>(copy).InnerObject = map.Find(InnerObject);
    static_cast<CopyableComponent&>(copy).OuterObject = map.Find(OuterObject);
  }
};

struct Listener : Component {
  int CallCount = 0;
  void OnEvent() { ++CallCount; }
};

// The expected strings depend on this order: the root's recorder first, then "child", then
// "sister".
void BuildFamily(SceneObject& root) {
  root.Add<HookRecorder>();
  SceneObject::Create("child", &root)->Add<HookRecorder>();
  SceneObject::Create("sister", &root)->Add<HookRecorder>();
}

TEST(Objects, ComponentHooksRunInOrder) {
  HookRig rig;
  const auto family = Instantiate(BuildFamily, "parent");
  // The tree is activated from the top down, and a component gets both of its hooks before the
  // next object has its turn.
  EXPECT_EQ(TakeHookCalls(), "parent.created parent.enabled child.created child.enabled sister.created sister.enabled");
  rig.RunFrames();
  // All first-frame hooks run before the first every-frame hook, not object by object.
  EXPECT_EQ(TakeHookCalls(), "parent.first child.first sister.first parent.frame child.frame sister.frame");
  // OnDisabled runs inside SetActive(), so "child.disabled" comes before the hooks of the
  // following frame.
  family->FindChild("child")->SetActive(false);
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "child.disabled parent.frame sister.frame");
  family->FindChild("child")->SetActive(true);
  rig.RunFrames();
  // The child left the frame list at the end of the previous frame and is appended again, so it
  // now runs after its sister. There is no second "child.first", as that hook runs once per
  // component.
  EXPECT_EQ(TakeHookCalls(), "child.enabled parent.frame sister.frame child.frame");
  family->FindChild("sister")->Get<HookRecorder>()->SetEnabled(false);
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "sister.disabled parent.frame child.frame");

  // The handle becomes empty in Destroy(), so the checks that follow need a plain reference. It
  // may be used until the next frame ends, when the memory is freed.
  const SceneObject& parent = *family;
  Destroy(family);
  EXPECT_FALSE(family);
  EXPECT_EQ(FindObject("parent"), nullptr);
  EXPECT_NE(parent.FindChild("child"), nullptr);  // still found, as the last hooks may need it
  EXPECT_NE(parent.Get<HookRecorder>(), nullptr);
  EXPECT_EQ(parent.ChildCount(), 2u);  // children stay listed until the frame ends
  EXPECT_EQ(RootObjects().size(), 1u);
  EXPECT_EQ(TakeHookCalls(), "");
  rig.RunFrames();
  // The frame hooks still run once after Destroy(). Then the tree is torn down from the last child
  // to the first, with the parent at the end. The sister gets no "disabled" because its component
  // was disabled before.
  EXPECT_EQ(
      TakeHookCalls(),
      "parent.frame child.frame sister.destroyed child.disabled child.destroyed parent.disabled parent.destroyed");
  EXPECT_TRUE(RootObjects().empty());
  Destroy(family);  // has no effect on a destroyed object
  const auto nextObject = SceneObject::Create("next");
  EXPECT_TRUE(nextObject && !family);  // the old handle stays empty, even if both objects have the same address
}

TEST(Objects, FirstFrameHooksRunInCreationOrder) {
  HookRig rig;
  const auto firstObject = SceneObject::Create("a"), secondObject = SceneObject::Create("b"),
             thirdObject = SceneObject::Create("c");
  for (const auto& object : {firstObject, secondObject, thirdObject}) object->Add<HookRecorder>();
  // Switching the object off and on before its first frame can queue its component a second time.
  // The result must still have "a.first" once, and before "c.first".
  firstObject->SetActive(false);
  firstObject->SetActive(true);
  secondObject->Get<HookRecorder>()->SetEnabled(false);
  TakeHookCalls();
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "a.first c.first a.frame c.frame");
  // The component missed the first frame while it was disabled, so its first-frame hook is still
  // due. It runs in the next frame, before the every-frame hooks, and "b.frame" comes last because
  // b joined the list last.
  secondObject->Get<HookRecorder>()->SetEnabled(true);
  EXPECT_EQ(TakeHookCalls(), "b.enabled");
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "b.first a.frame c.frame b.frame");
}

// Disables and enables a component in each frame.
struct Reenabler : Component {
  Ref<Component> ReenabledComponent;
  void OnEveryFrame() override {
    ReenabledComponent->SetEnabled(false);
    ReenabledComponent->SetEnabled(true);
  }
};

// The frame list holds the first Reenabler, the recorder and the second Reenabler, in this order.
// The recorder is switched off and on once before its own turn and once after it, but must keep
// its single place in the list: a second entry would add another "a.frame".
TEST(Objects, ReenabledComponentRunsOncePerFrame) {
  HookRig rig;
  const auto object = SceneObject::Create("a");
  auto& firstReenabler = object->Add<Reenabler>();
  firstReenabler.ReenabledComponent = &object->Add<HookRecorder>();
  object->Add<Reenabler>().ReenabledComponent = firstReenabler.ReenabledComponent;
  rig.RunFrames();
  TakeHookCalls();
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "a.disabled a.enabled a.frame a.disabled a.enabled");
}

// No frame runs in this test, so the destroyed object still has its memory when the searches run
// and must be skipped by them.
TEST(Objects, SearchesSkipDestroyedObjects) {
  HookRig rig;
  const auto oldObject = SceneObject::Create("service");
  oldObject->Add<Listener>();
  // Searching once before the destruction matters: a search that kept this first answer would fail
  // the same check below.
  EXPECT_EQ(&SingletonOf<Listener>(), oldObject->Get<Listener>());
  Destroy(oldObject);
  const auto newObject = SceneObject::Create("service");
  newObject->Add<Listener>();
  EXPECT_EQ(&SingletonOf<Listener>(), newObject->Get<Listener>());
  EXPECT_EQ(FindComponents<Listener>().size(), 1u);
}

// Is created by a timer, after the every-frame hooks of that frame. It must still get its
// first-frame and end-of-frame hooks in the same frame, while "too early" would show that it also
// got an every-frame hook.
struct DestroysItself : Component {
  void OnFirstFrame() override { HookCalls().push_back("newcomer"); }
  void OnEveryFrame() override { HookCalls().push_back("too early"); }
  void OnEndOfFrame() override { Destroy(Ref<SceneObject>(&Object())); }
  void OnDestroyed() override { HookCalls().push_back("gone"); }
};

struct Mover : Component {
  Ref<SceneObject> MovedObject;
  void OnEveryFrame() override { MovedObject->SetPosition(UP); }
};

// Yields before the first move, so starting the routine does not touch the target yet.
Routine MoveEachFrame(Ref<SceneObject> target) {
  while (true) {
    co_yield NextFrame{};
    target->SetPosition(UP);
  }
}

// Destroys the target and raises the event in the same step, when the target's handles are already
// empty but its teardown is still to come. The caller must keep the event alive until the routine
// has run.
Routine DestroyNextFrame(Ref<SceneObject> target, Event<>* event) {
  co_yield NextFrame{};
  Destroy(target);
  event->Invoke();
}

TEST(Objects, DestroyedObjectsLogNoMissingReferences) {
  HookRig rig;
  const auto screenObject = SceneObject::Create("screen"), panel = SceneObject::Create("panel", &*screenObject);
  auto& mover = screenObject->Add<Mover>();
  mover.MovedObject = panel;
  rig.RunFrames();

  // If an object is destroyed, its routines and listeners do not run in the rest of the frame, so they log nothing.
  const auto page = SceneObject::Create("page");
  auto& pageListener = page->Add<Listener>();
  Event<> pageEvent;
  pageEvent.AddListener(&pageListener, [page] { page->SetPosition(UP); });
  // This routine is owned by the mover, which survives, and is started before the one that moves
  // the page. In the next frame the page is therefore destroyed before its own routine would use
  // the empty handle.
  mover.StartRoutine(DestroyNextFrame(page, &pageEvent));
  pageListener.StartRoutine(MoveEachFrame(page));
  rig.RunFrames();
  EXPECT_EQ(rig.LogCount("destroyed or was never set"), 0);

  Destroy(panel);
  rig.RunFrames(2);
  // The mover's object is still alive, so its hook uses the empty reference once in each of the
  // two frames.
  EXPECT_EQ(rig.LogCount("destroyed or was never set"), 2);
  rig.ClearLog();
  // As in the first test, the every-frame hook of a destroyed object still runs once. The panel's
  // handle is empty by then, but a component that is itself being destroyed must not cause a log
  // message.
  Destroy(screenObject);
  rig.RunFrames(2);
  EXPECT_EQ(rig.LogCount("destroyed or was never set"), 0);
}

// Records plain words without the object's name, so that they can be compared with the words of
// the handlers, the routine and the timer.
struct FrameRecorder : Component {
  void OnFirstFrame() override { HookCalls().push_back("first"); }
  void OnEveryFrame() override { HookCalls().push_back("every"); }
  void OnEndOfFrame() override { HookCalls().push_back("late"); }
  void OnPause(bool isPaused) override { HookCalls().push_back(isPaused ? "pause" : "resume"); }
  void OnFocus(bool hasFocus) override { HookCalls().push_back(hasFocus ? "focus" : "blur"); }
  void OnQuit() override { HookCalls().push_back("quit"); }
};

// Records nothing when it is started, as it yields first. After that it adds one word early in the
// frame and one at its very end.
Routine RecordTwiceAFrame() {
  while (true) {
    co_yield NextFrame{};
    HookCalls().push_back("routine");
    co_yield EndOfFrame{};
    HookCalls().push_back("end");
  }
}

TEST(Engine, RunsFramePhasesInOrder) {
  HookRig rig;
  // The returned function captures only the pointer, which is enough for string literals, as they
  // live as long as the program.
  const auto createPhaseRecorder = [](const char* phase) { return [phase] { HookCalls().push_back(phase); }; };
  rig.TheEngine().SetFrameHandlers({.ReadPhone = createPhaseRecorder("phone"),
                                    .HandleInput = createPhaseRecorder("input"),
                                    .LayOutAndDraw = createPhaseRecorder("draw")});
  auto& recorder = SceneObject::Create("clockwork")->Add<FrameRecorder>();
  recorder.StartRoutine(RecordTwiceAFrame());
  // A delay of 0 makes the timer due in the first frame, but it still waits for the timer phase
  // after the every-frame hooks.
  recorder.StartTimer("bring", 0, [] {
    HookCalls().push_back("timer");
    SceneObject::Create("newcomer")->Add<DestroysItself>();
  });
  rig.RunFrames();
  // The newcomer created by the timer gets its first-frame hook before the end-of-frame hooks
  // begin. Its destruction is carried out before drawing, so "gone" comes before "draw".
  EXPECT_EQ(TakeHookCalls(), "phone routine input first every timer newcomer late gone draw end");
  recorder.SetEnabled(false);  // routines and frame handlers continue
  rig.RunFrames();
  rig.TheEngine().NotifyPause(true);
  rig.TheEngine().NotifyFocus(false);
  rig.TheEngine().NotifyQuit();
  // The disabled recorder no longer gets frame hooks, but it still gets the pause, focus and quit
  // hooks. The timer was a single one and does not return.
  EXPECT_EQ(TakeHookCalls(), "phone routine input draw end pause blur quit");
}

// A component on an inactive object can already be used, including its event, but OnCreated waits
// until the object is active for the first time. Passing frames do not change this.
TEST(Objects, HooksWaitForFirstActivation) {
  HookRig rig;
  const auto object = SceneObject::Create("late");
  object->SetActive(false);
  auto& component = object->Add<CopyableComponent>();
  object->Add<HookRecorder>();
  int clickCount = 0;
  const auto subscription = component.Clicked.Subscribe([&] { ++clickCount; });
  component.Clicked.Invoke();
  EXPECT_EQ(clickCount, 1);
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "");
  object->SetActive(true);
  EXPECT_EQ(TakeHookCalls(), "late.created late.enabled");
}

// Remembers how many children existed when OnCreated ran, which shows whether the tree was
// complete by then.
struct CountsChildren : Component {
  std::size_t ChildCountWhenCreated = 0;
  void OnCreated() override { ChildCountWhenCreated = Object().ChildCount(); }
};

TEST(Objects, TemplateIsBuiltBeforeHooksRun) {
  HookRig rig;
  const auto buildTree = [](SceneObject& root) {
    root.Add<CountsChildren>();
    root.SetActive(false);
    // Must not activate the object while the build function is still running. Otherwise OnCreated
    // would run here and count 0 children instead of 1.
    root.SetActive(true);
    SceneObject::Create("child", &root);
  };
  EXPECT_EQ(Instantiate(buildTree, "tree")->Get<CountsChildren>()->ChildCountWhenCreated, 1u);
}

// DestroyNow() runs the hooks at once, and here the target is the component's own object. The
// component and its object must stay usable until the hook returns, which the renaming checks.
struct DestroysTarget : Component {
  Ref<SceneObject> Target;
  void OnEveryFrame() override {
    DestroyNow(Target);
    Object().SetName("still here");
  }
};

TEST(Objects, ObjectsCanDestroyThemselvesInHook) {
  HookRig rig;
  const auto object = SceneObject::Create("object");
  object->Add<DestroysTarget>().Target = object;
  // The second frame checks that the destroyed component is no longer called after its memory has
  // been freed.
  rig.RunFrames(2);
  EXPECT_FALSE(object);
  EXPECT_TRUE(RootObjects().empty());
}

struct DestroysComponentWhenEnabled : Component {
  void OnEnabled() override { DestroyNow(Ref<Component>(this)); }
};
struct DestroysObjectWhenEnabled : Component {
  void OnEnabled() override { DestroyNow(Ref<SceneObject>(&Object())); }
};

// Here components and children disappear while the activation is going through them. Neither the
// recorder after the removed component nor the object "next" after the removed child may be
// skipped.
TEST(Objects, ActivationContinuesAfterDestructionInHook) {
  HookRig rig;
  const auto object = SceneObject::Create("object");
  // Keeps the hooks waiting until the whole tree exists, so that one SetActive(true) triggers all
  // of them.
  object->SetActive(false);
  object->Add<DestroysComponentWhenEnabled>();
  object->Add<HookRecorder>().SetEnabled(false);
  SceneObject::Create("gone", object.Get())->Add<DestroysObjectWhenEnabled>();
  SceneObject::Create("next", object.Get())->Add<HookRecorder>();
  object->SetActive(true);
  EXPECT_EQ(TakeHookCalls(), "object.created next.created next.enabled");  // OnCreated is called even if disabled
  // DestroyNow() takes the child out of its parent's list immediately, whereas Destroy() leaves it
  // listed until the frame ends.
  EXPECT_EQ(object->ChildCount(), 1u);
}

// Counts before it yields, so starting the routine already gives 1, and each resumption adds 1.
// The counter must outlive the routine.
Routine CountForever(int* stepCount) {
  while (true) {
    ++*stepCount;
    co_yield NextFrame{};
  }
}

// Is added while its object is being destroyed, and starts a routine in its own OnDestroyed().
struct StartsRoutineWhenDestroyed : Component {
  int* StepCount;
  explicit StartsRoutineWhenDestroyed(int* stepCount) : StepCount(stepCount) {}
  void OnDestroyed() override { StartRoutine(CountForever(StepCount)); }
};
// OnDisabled also runs while the object is torn down, so the new component joins an object that is
// already being destroyed and must be destroyed with it.
struct AddsComponentWhenDisabled : Component {
  int* StepCount = nullptr;
  void OnDisabled() override { Object().Add<StartsRoutineWhenDestroyed>(StepCount); }
};

// When its object is destroyed, destroys another component and adds a child.
struct ChangesSceneWhenDestroyed : Component {
  Ref<Component> ComponentToDestroy;
  void OnDestroyed() override {
    Destroy(ComponentToDestroy);
    SceneObject::Create("late child", &Object())->Add<HookRecorder>();
  }
};

TEST(Objects, DestroysObjectsAddedDuringDestruction) {
  HookRig rig;
  const auto keptObject = SceneObject::Create("stays"), destroyedObject = SceneObject::Create("goes");
  destroyedObject->Add<ChangesSceneWhenDestroyed>().ComponentToDestroy = &keptObject->Add<HookRecorder>();
  // A plain pointer is needed, as the handles of the child become empty along with those of its
  // parent. The object itself can be used until the next frame has ended.
  SceneObject* child = SceneObject::Create("child", destroyedObject.Get()).Get();
  Destroy(destroyedObject);
  child->SetParent(nullptr);  // the child has left its destroyed parent, but must still be destroyed
  // In this frame the teardown hook destroys the kept object's recorder and adds a child to the
  // dying object. Both must be gone by the next frame, where a surviving recorder would write a
  // word.
  rig.RunFrames();
  TakeHookCalls();
  rig.RunFrames();
  EXPECT_EQ(TakeHookCalls(), "");
  EXPECT_EQ(RootObjects(), std::vector{keptObject.Get()});
}

TEST(Objects, DestructionStopsActionsListenersAndRoutines) {
  HookRig rig;
  const auto object = SceneObject::Create("object");
  auto& listener = object->Add<Listener>();
  Event<> event;
  event.AddListener(&listener, &Listener::OnEvent);
  int postedActionCount = 0, stepCount = 0;
  listener.Post([&] { ++postedActionCount; });
  rig.RunFrames();
  // The first action ran in the frame above. This one is still waiting when its owner is destroyed
  // and must be dropped, so the count stays 1.
  listener.Post([&] { ++postedActionCount; });
  object->Add<AddsComponentWhenDisabled>().StepCount = &stepCount;
  const auto versionBeforeDestruction = object->SubtreeVersion();
  DestroyNow(Ref<Component>(&listener));
  EXPECT_NE(object->SubtreeVersion(), versionBeforeDestruction);
  event.AddListener(&listener, &Listener::OnEvent);  // has no effect: the listener has been destroyed
  event.Invoke();
  EXPECT_EQ(listener.CallCount, 0);  // the memory of a destroyed component is valid until the frame ends
  Destroy(object);
  rig.RunFrames(3);
  EXPECT_EQ(postedActionCount, 1);
  // The routine started in OnDestroyed runs up to its first yield and is never resumed. A 0 would
  // mean that the component added during the teardown did not get its OnDestroyed hook.
  EXPECT_EQ(stepCount, 1);
}

// Cannot be constructed without an argument, so copying an object that has this component fails.
struct Uncopyable : Component {
  explicit Uncopyable(int) {}
};

TEST(Objects, FailedCreationLeavesNoObjects) {
  HookRig rig;
  EXPECT_THROW(InstantiateWith([](SceneObject&) { throw std::runtime_error("no size"); }, "half"), std::runtime_error);
  EXPECT_TRUE(RootObjects().empty());
  const auto object = SceneObject::Create("object");
  // The component is on the child, so the copy fails below its root. The partly made copy must be
  // removed, leaving only the original as a root.
  SceneObject::Create("child", object.Get())->Add<Uncopyable>(1);
  EXPECT_THROW(Copy(*object), std::logic_error);
  EXPECT_EQ(RootObjects().size(), 1u);
}

TEST(Objects, FindObjectSkipsInactiveObjects) {
  HookRig rig;
  const auto root = SceneObject::Create("root");
  // Creates three children with the same name, of which only the first is inactive.
  for (const bool isActive : {false, true, true}) SceneObject::Create("item", root.Get())->SetActive(isActive);
  const auto button = SceneObject::Create("button", root->Child(2));
  SceneObject::Create("button", root->Child(0));
  EXPECT_EQ(FindObject("/root/item"), root->Child(1));
  // The first active "item" has no button, so the search must go on to the next object with the
  // same name instead of giving up.
  EXPECT_EQ(FindObject("/root/item/button"), button);
  // The button below the inactive item comes earlier in the tree, but it is skipped because its
  // parent is inactive.
  EXPECT_EQ(FindObject("button"), button);
  EXPECT_EQ(FindObject("/root/none"), nullptr);
}

TEST(Objects, CopyReferencesItsOwnChildren) {
  HookRig rig;
  const auto otherObject = SceneObject::Create("other");
  const auto original = SceneObject::Create("original");
  auto& component = original->Add<CopyableComponent>();
  component.InnerObject = SceneObject::Create("part", original.Get());
  component.OuterObject = otherObject;
  original->SetLocalPosition({1, 2, 3});
  int callCount = 0;
  const auto subscription = component.Clicked.Subscribe([&] { ++callCount; });
  component.StartTimer("timer", 0, 0.01, [&] { ++callCount; });
  component.StartRoutine(CountForever(&callCount));
  original->Add<HookRecorder>();
  rig.RunFrames();
  // The routine counts once when it starts and once in the frame, and the timer adds the third
  // call. The frame may last several periods of 0.01 seconds, but a timer is called at most once
  // per frame.
  EXPECT_EQ(std::exchange(callCount, 0), 3);
  TakeHookCalls();
  const auto copy = Copy(*original, otherObject.Get());
  EXPECT_EQ(TakeHookCalls(), "original.created original.enabled");
  // Deactivating the object stops its routine, but timers continue on inactive objects and have to
  // be cancelled separately. After that, only something wrongly copied could still raise the
  // count.
  original->SetActive(false);
  component.CancelAllTimers();
  rig.RunFrames();
  copy->Get<CopyableComponent>()->Clicked.Invoke();
  EXPECT_EQ(callCount, 0);  // listeners, timers and routines are not copied
  EXPECT_EQ(copy->Get<CopyableComponent>()->InnerObject, copy->FindChild("part"));
  EXPECT_EQ(copy->Get<CopyableComponent>()->OuterObject, otherObject);
  EXPECT_EQ(copy->LocalPosition(), Vector3(1, 2, 3));
}

TEST(Objects, OtherHooksRunAfterException) {
  struct Thrower : Component {
    void OnEveryFrame() override { throw std::runtime_error("broken hook"); }
  };
  HookRig rig;
  const auto object = SceneObject::Create("a");
  // The throwing component is added first, so its hook runs before the recorder's and could
  // prevent it.
  object->Add<Thrower>();
  object->Add<HookRecorder>();
  rig.RunFrames();
  EXPECT_EQ(rig.LogCount("broken hook"), 1);
  EXPECT_EQ(TakeHookCalls(), "a.created a.enabled a.first a.frame");
}

// Also checks ToEuler(), NearlyEqual(), LookRotation() and SignedAngle().
TEST(Placement, EulerAnglesRotateClockwise) {
  EXPECT_TRUE(NearlyEqual(FromEuler({0, 90, 0}) * FORWARD, RIGHT));  // clockwise from above: north becomes east
  EXPECT_TRUE(NearlyEqual(FromEuler({90, 0, 0}) * FORWARD, -UP));
  // The angles must come back in the range from 0 to 360: a pitch of 350 returned as -10 would be
  // the same rotation but fail the comparison.
  for (const Vector3 eulerAngles :
       {Vector3(10, 200, 30), Vector3(350, 0, 0), Vector3(0, 359, 90), Vector3(80, 45, 300)})
    EXPECT_LT(glm::distance(ToEuler(FromEuler(eulerAngles)), eulerAngles), 0.01f) << eulerAngles.y;
  // Adding 360 to a tiny negative angle can round to exactly 360, as neighbouring floats there are
  // about 3e-5 apart. The result must still be below 360.
  for (const float nearlyZeroYaw : {-1e-3f, -1e-5f, -1e-6f})
    EXPECT_LT(ToEuler(FromEuler({0, nearlyZeroYaw, 0})).y, 360);
  // The differences of about 9e-6 and 1.2e-5 lie on either side of the tolerance.
  EXPECT_TRUE(NearlyEqual({1, 2, 3}, {1, 2, 3.000009f}));
  EXPECT_FALSE(NearlyEqual({1, 2, 3}, {1, 2, 3.000012f}));
  for (const float pitch : {89.0f, 89.8f, 90.0f, 270.1f}) {  // a phone whose camera points nearly straight down or up
    const Quaternion rotation = FromEuler({pitch, 30, 40});
    const Quaternion convertedRotation = FromEuler(ToEuler(rotation));
    // Near a pitch of 90 or 270 degrees, yaw and roll turn about almost the same axis, so
    // different angles can describe one rotation. The test therefore compares the rotated axes,
    // not the angles.
    EXPECT_TRUE(NearlyEqual(convertedRotation * FORWARD, rotation * FORWARD) &&
                NearlyEqual(convertedRotation * UP, rotation * UP))
        << pitch;
  }
  EXPECT_TRUE(NearlyEqual(LookRotation({1, 0, 1}) * FORWARD, glm::normalize(Vector3(1, 0, 1))));
  // Looking straight up leaves no horizontal direction from which the sides could be derived, but
  // the result must still be a valid rotation.
  EXPECT_TRUE(NearlyEqual(LookRotation(UP) * FORWARD, UP));
  EXPECT_NEAR(SignedAngle(FORWARD, RIGHT, UP), 90, 1e-3);
}

TEST(Placement, ParentChangeKeepsWorldPlacement) {
  HookRig rig;
  const auto parent = SceneObject::Create("parent");
  const auto child = SceneObject::Create("child", parent.Get());
  child->SetLocalPosition({0, 0, 1});
  parent->SetLocalScale({2, 2, 2});
  parent->SetEuler({0, 90, 0});
  // The scale turns the offset (0, 0, 1) into (0, 0, 2), and the yaw of 90 degrees turns forward
  // into right, which gives (2, 0, 0).
  EXPECT_TRUE(NearlyEqual(child->Position(), {2, 0, 0}));
  parent->SetPosition({10, 0, 0});
  EXPECT_TRUE(NearlyEqual(child->Position(), {12, 0, 0}));
  child->SetParent(nullptr);
  EXPECT_TRUE(NearlyEqual(child->LocalPosition(), {12, 0, 0}));
  EXPECT_TRUE(NearlyEqual(child->LocalScale(), {2, 2, 2}));
  // Keeps the local numbers instead of the world placement, so the child moves in the world while
  // its local position stays (12, 0, 0).
  child->SetParent(parent.Get(), Keep::LocalPlacement);
  EXPECT_TRUE(NearlyEqual(child->LocalPosition(), {12, 0, 0}));
  // An object cannot become a child of its own descendant. The call must fail without changing the
  // tree, which the next search confirms.
  EXPECT_THROW(parent->SetParent(child.Get()), std::invalid_argument);
  EXPECT_EQ(FindObject("/parent/child"), child.Get());
}

TEST(Placement, HeadingIgnoresPhoneTilt) {
  const auto phoneRotation = [](float heading, float roll, float tilt) {
    // The rightmost factor is applied first: the tilt, then the roll, then the heading.
    return FromEuler({0, heading, 0}) * AngleAxis(roll, FORWARD) * AngleAxis(tilt, RIGHT);
  };
  const auto headingError = [&](float heading, float roll, float tilt) {
    // The remainder lies between -180 and 180, so headings of 359.9 and 0 differ by 0.1 and not by
    // 359.9.
    return std::abs(std::remainder(HeadingOf(phoneRotation(heading, roll, tilt)) - heading, 360.0f));
  };
  // Beyond a tilt of 90 degrees the forward axis points backwards over the ground, yet the heading
  // must not flip.
  for (const float heading : {0.0f, 100.0f, 359.0f})
    for (float tilt = -80; tilt <= 130; tilt += 0.5f) {
      EXPECT_LT(headingError(heading, 0, tilt), 0.01f) << tilt;
      for (const float roll : {-3.0f, 3.0f}) {
        EXPECT_LT(headingError(heading, roll, tilt), 4) << tilt;
        // Two tilts that are half a degree apart must give nearly the same error, so the heading
        // has no sudden jump anywhere in the range.
        EXPECT_LT(std::abs(headingError(heading, roll, tilt) - headingError(heading, roll, tilt + 0.5f)), 0.2f) << tilt;
      }
    }
  // In landscape or upside down, the heading is the camera's direction, even if it points 40 degrees up or down.
  for (const float roll : {-90.0f, -60.0f, 60.0f, 90.0f, 180.0f})
    for (const float pitch : {-40.0f, 0.0f, 40.0f}) EXPECT_NEAR(HeadingOf(FromEuler({pitch, 30, roll})), 30, 0.01f);
}

TEST(Placement, MovingParentChangesChildPlacementVersion) {
  HookRig rig;
  const auto parent = SceneObject::Create("parent");
  const auto child = SceneObject::Create("child", parent.Get());
  for (int i = 1; i < 4; ++i) {  // never reads the position, because that would update the matrix
    const auto versionBeforeMove = child->PlacementVersion();
    parent->SetPosition(Vector3(i, 0, 0));
    EXPECT_NE(child->PlacementVersion(), versionBeforeMove) << i;
  }
  parent->SetLocalScale({1, 1, 0});
  child->SetPosition({1, 2, 3});
  EXPECT_TRUE(NearlyEqual(child->Position(), {1, 2, 0}));  // the flat parent allows only z = 0
}

// Forward(), Up() and Right() must match the axes of the matrix, and a new parent must not change the matrix.
TEST(Placement, DirectionsMatchMatrixBelowMirroredParents) {
  HookRig rig;
  struct Case {
    Vector3 OuterScale, InnerScale;
  };
  const Vector3 eulerAngles(20, 70, 10);
  // The scales cover one negative axis, two negative axes, which together are only a half turn,
  // and a mirrored object below another mirrored one.
  for (const auto& [outerScale, innerScale] : {Case{{-1, 1, 1}, {1, 1, 1}}, Case{{1, 1, -2}, {1, 1, 1}},
                                               Case{{-1, 1, -1}, {1, 1, 1}}, Case{{-1, 1, 1}, {3, -3, 3}}}) {
    const auto parent = SceneObject::Create("mirror");
    parent->SetLocalScale(outerScale);
    parent->SetEuler({0, 30, 0});
    const auto middleObject = SceneObject::Create("middle", parent.Get());
    // Dividing by the outer scale makes the combined scale equally large on all axes: for an outer
    // z of -2 the inner z is 0.5, giving -1. Otherwise the rotated child would be sheared and its
    // axes would not stay perpendicular.
    middleObject->SetLocalScale(innerScale / glm::abs(outerScale));
    const auto child = SceneObject::Create("child", middleObject.Get());
    child->SetLocalEuler(eulerAngles);
    const auto matrixAxis = [&](int axis) { return glm::normalize(Vector3(child->LocalToWorld()[axis])); };
    EXPECT_TRUE(NearlyEqual(child->Forward(), matrixAxis(2)));
    EXPECT_TRUE(NearlyEqual(child->Up(), matrixAxis(1)));
    EXPECT_TRUE(NearlyEqual(child->Right(), matrixAxis(0)));
    EXPECT_TRUE(NearlyEqual(child->DirectionToLocal(child->Forward()), FORWARD));

    const Matrix4 worldMatrix = child->LocalToWorld();
    const auto isMatrixUnchanged = [&] {
      bool isSame = true;
      // The first three columns are the axes and the fourth is the position, so all of the
      // placement is compared.
      for (int axis = 0; axis < 4; ++axis)
        isSame = isSame && glm::distance(child->LocalToWorld()[axis], worldMatrix[axis]) < 1e-5f;
      return isSame;
    };
    child->SetParent(nullptr);
    EXPECT_TRUE(isMatrixUnchanged());
    child->SetParent(middleObject.Get());
    EXPECT_TRUE(isMatrixUnchanged());
    child->SetRotation(FromEuler(eulerAngles));
    EXPECT_TRUE(NearlyEqual(child->Forward(), FromEuler(eulerAngles) * FORWARD));
    EXPECT_TRUE(NearlyEqual(child->Rotation() * UP, FromEuler(eulerAngles) * UP));
  }
}

TEST(Timers, TimersRepeatUntilCancelledOrDestroyed) {
  HookRig rig;
  const auto object = SceneObject::Create("clock");
  auto& timerOwner = object->Add<HookRecorder>();
  int repeatedCallCount = 0, singleCallCount = 0;
  timerOwner.StartTimer("repeated", 0.1, 0.1, [&] { ++repeatedCallCount; });
  timerOwner.StartTimer("once", 0.5, [&] { ++singleCallCount; });
  // A second timer with the same name replaces the first, so only one of the two calls happens.
  timerOwner.StartTimer("once", 0.7, [&] { ++singleCallCount; });
  object->SetActive(false);  // timers continue on inactive objects
  rig.Wait(2);
  EXPECT_NEAR(repeatedCallCount, 19, 1);
  EXPECT_EQ(singleCallCount, 1);
  repeatedCallCount = 0;
  rig.RunFrames(1, 60);  // one frame of a minute: the missed calls are skipped
  EXPECT_EQ(repeatedCallCount, 1);
  // One call from the long frame and about ten in this second give 11.
  rig.Wait(1);
  EXPECT_NEAR(repeatedCallCount, 11, 1);
  timerOwner.CancelTimer("repeated");
  const int callCountAtCancel = repeatedCallCount;
  rig.Wait(0.4);
  EXPECT_EQ(repeatedCallCount, callCountAtCancel);

  // The timer is due at once, but its owner is destroyed before the next timer phase, so the count
  // stays 1.
  timerOwner.StartTimer("of the destroyed", 0, [&] { ++singleCallCount; });
  Destroy(object);
  rig.RunFrames();
  EXPECT_EQ(singleCallCount, 1);
}

TEST(Animation, AnimatorPlaysTracksAndRaisesEvents) {
  HookRig rig;
  const auto object = SceneObject::Create("panel");
  auto& animator = object->Add<Animator>();
  float alpha = 0;
  int eventCount = 0;
  animator.AddClip({.Name = "show",
                    .Tracks = {{[&](float value) { alpha = value; }, {{0, 0}, {1, 1}}}},
                    .Events = {{0.9, [&] { ++eventCount; }}}});
  animator.AddClip({.Name = "hide", .Tracks = {{[&](float value) { alpha = value; }, {{0, 1}, {0.5, 0}}}}});
  animator.Play("show");
  rig.Wait(0.5);
  EXPECT_NEAR(alpha, 0.5, 0.05);
  animator.Play("hide");  // stops the clip "show" before its event
  rig.Wait(2);
  // The comparison is exact: a clip that ends must apply the value of its last key, not the value
  // of the last frame before it.
  EXPECT_EQ(alpha, 0);
  EXPECT_EQ(eventCount, 0);
  EXPECT_FALSE(animator.IsPlaying());
  animator.Play("show");
  rig.Wait(2);
  EXPECT_EQ(eventCount, 1);
  EXPECT_EQ(alpha, 1);

  animator.AddClip({.Name = "slide",
                    .Events = {{0,
                                [&] {
                                  // The count is 1 before the clip starts. The events raise it to
                                  // 2, 3 and 4, and only the first two of them restart the clip,
                                  // from inside its own event.
                                  if (++eventCount < 4) animator.Play("slide");
                                }}},
                    .PlacementTracks = {{PlacementPart::Position, {{0, {0, 0, 0}}, {1, {2, 0, 0}}}},
                                        {PlacementPart::Rotation, {{0, {0, 0, 0}}, {1, {0, 90, 0}}}}}});
  animator.Play("slide");
  rig.RunFrames(3);
  EXPECT_EQ(eventCount, 4);  // the event restarts the clip in each frame, until eventCount is 4
  rig.Wait(2);
  EXPECT_TRUE(NearlyEqual(object->LocalPosition(), {2, 0, 0}));
  EXPECT_NEAR(object->LocalEuler().y, 90, 1e-3);
}

}  // namespace
}  // namespace plom
