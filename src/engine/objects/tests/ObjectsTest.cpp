#include <gtest/gtest.h>

#include "Animation.h"
#include "Scene.h"
#include "TestRig.h"
#include "Text.h"

namespace plom {
namespace {

std::vector<std::string>& Story() {
  static std::vector<std::string> story;
  return story;
}
std::string TakeStory() { return Join(std::exchange(Story(), {}), " "); }

struct Teller : Component {
  void Tell(const char* event) { Story().push_back(Object().Name() + "." + event); }
  void OnCreated() override { Tell("created"); }
  void OnEnabled() override { Tell("enabled"); }
  void OnFirstFrame() override { Tell("first"); }
  void OnEveryFrame() override { Tell("frame"); }
  void OnDisabled() override { Tell("disabled"); }
  void OnDestroyed() override { Tell("destroyed"); }
};

struct Links : Component {
  Ref<SceneObject> Inside, Outside;
  Event<> Rang;
  void CopyTo(Component& copy, const CopyMap& map) const override {
    Component::CopyTo(copy, map);
    static_cast<Links&>(copy).Inside = map.Find(Inside);
    static_cast<Links&>(copy).Outside = map.Find(Outside);
  }
};

void BuildFamily(SceneObject& root) {
  root.Add<Teller>();
  SceneObject::Create("child", &root)->Add<Teller>();
}

TEST(Objects, TellTheirLifeInOrder) {
  TestRig rig;
  const auto family = Instantiate(BuildFamily, "parent");
  EXPECT_EQ(TakeStory(), "parent.created parent.enabled child.created child.enabled");
  rig.RunFrames();
  EXPECT_EQ(TakeStory(), "parent.first child.first parent.frame child.frame");
  family->FindChild("child")->SetActive(false);
  rig.RunFrames();
  EXPECT_EQ(TakeStory(), "child.disabled parent.frame");
  family->FindChild("child")->SetActive(true);
  rig.RunFrames();
  EXPECT_EQ(TakeStory(), "child.enabled parent.frame child.frame");

  Destroy(family);
  EXPECT_FALSE(family);
  EXPECT_EQ(FindObject("parent"), nullptr);
  EXPECT_EQ(TakeStory(), "");
  rig.RunFrames();
  EXPECT_EQ(TakeStory(), "parent.frame child.frame child.disabled child.destroyed parent.disabled parent.destroyed");
  Destroy(family);  // nothing happens
}

TEST(Objects, WaitForTheirFirstActivation) {
  TestRig rig;
  const auto object = SceneObject::Create("late");
  object->SetActive(false);
  auto& links = object->Add<Links>();
  object->Add<Teller>();
  int rings = 0;
  const auto token = links.Rang.Subscribe([&] { ++rings; });
  links.Rang.Invoke();
  EXPECT_EQ(rings, 1);
  rig.RunFrames();
  EXPECT_EQ(TakeStory(), "");
  object->SetActive(true);
  EXPECT_EQ(TakeStory(), "late.created late.enabled");
  EXPECT_EQ(Prototype(BuildFamily).ChildCount(), 1u);
  EXPECT_EQ(FindObject("Prototype"), nullptr);
  EXPECT_EQ(TakeStory(), "");
}

struct Suicidal : Component {
  Ref<SceneObject> Victim;
  void OnEveryFrame() override {
    DestroyNow(Victim);
    Object().SetName("still here");
  }
};

TEST(Objects, MayDestroyThemselvesInTheirOwnHook) {
  TestRig rig;
  const auto object = SceneObject::Create("object");
  object->Add<Suicidal>().Victim = object;
  rig.RunFrames(2);
  EXPECT_FALSE(object);
  EXPECT_TRUE(RootObjects().empty());
}

struct LeavesAtOnce : Component {
  void OnEnabled() override { DestroyNow(Ref<Component>(this)); }
};
struct TakesItsObjectAlong : Component {
  void OnEnabled() override { DestroyNow(Ref<SceneObject>(&Object())); }
};

TEST(Objects, LeavingWhileOthersAreActivatedSkipsNone) {
  TakeStory();
  TestRig rig;
  const auto object = SceneObject::Create("object");
  object->SetActive(false);
  object->Add<LeavesAtOnce>();
  object->Add<Teller>().SetEnabled(false);
  SceneObject::Create("gone", object.Get())->Add<TakesItsObjectAlong>();
  SceneObject::Create("next", object.Get())->Add<Teller>();
  object->SetActive(true);
  EXPECT_EQ(TakeStory(), "object.created next.created next.enabled");  // a disabled one is created all the same
  EXPECT_EQ(object->ChildCount(), 1u);
}

struct Listener : Component {
  int Heard = 0;
  void Hear() { ++Heard; }
};

Routine CountForever(int* steps) {
  while (true) {
    ++*steps;
    co_yield NextFrame{};
  }
}

// Brings a component to an object that is going, which in turn starts a routine when it goes.
struct LateStarter : Component {
  int* Steps;
  explicit LateStarter(int* steps) : Steps(steps) {}
  void OnDestroyed() override { StartRoutine(CountForever(Steps)); }
};
struct LateAdder : Component {
  int* Steps = nullptr;
  void OnDisabled() override { Object().Add<LateStarter>(Steps); }
};

TEST(Objects, TakeAlongWhatTheyBegan) {
  TestRig rig;
  const auto object = SceneObject::Create("object");
  auto& listener = object->Add<Listener>();
  Event<> event;
  event.AddListener(&listener, &Listener::Hear);
  int posts = 0, steps = 0;
  listener.Post([&] { ++posts; });
  rig.RunFrames();
  listener.Post([&] { ++posts; });
  object->Add<LateAdder>().Steps = &steps;
  const auto version = object->SubtreeVersion();
  DestroyNow(Ref<Component>(&listener));
  EXPECT_NE(object->SubtreeVersion(), version);
  event.Invoke();
  EXPECT_EQ(listener.Heard, 0);  // its memory lasts until the frame ends
  Destroy(object);
  rig.RunFrames(3);
  EXPECT_EQ(posts, 1);
  EXPECT_EQ(steps, 1);
}

struct Uncopyable : Component {
  explicit Uncopyable(int) {}
};

TEST(Objects, AHalfBuiltTreeIsTakenDown) {
  TestRig rig;
  EXPECT_THROW(InstantiateWith([](SceneObject&) { throw std::runtime_error("no size"); }, "half"), std::runtime_error);
  EXPECT_TRUE(RootObjects().empty());
  const auto object = SceneObject::Create("object");
  SceneObject::Create("child", object.Get())->Add<Uncopyable>(1);
  EXPECT_THROW(Copy(*object), std::logic_error);
  EXPECT_EQ(RootObjects().size(), 1u);
}

TEST(Objects, CopiesPointIntoTheCopy) {
  TestRig rig;
  const auto other = SceneObject::Create("other");
  const auto original = SceneObject::Create("original");
  auto& links = original->Add<Links>();
  links.Inside = SceneObject::Create("part", original.Get());
  links.Outside = other;
  original->SetLocalPosition({1, 2, 3});
  const auto copy = Copy(*original, other.Get());
  EXPECT_EQ(copy->Get<Links>()->Inside, copy->FindChild("part"));
  EXPECT_EQ(copy->Get<Links>()->Outside, other);
  EXPECT_EQ(copy->LocalPosition(), Vector3(1, 2, 3));
}

TEST(Objects, AHookThatThrowsStopsNoOther) {
  TakeStory();
  struct Thrower : Component {
    void OnEveryFrame() override { throw std::runtime_error("broken hook"); }
  };
  TestRig rig;
  const auto object = SceneObject::Create("a");
  object->Add<Thrower>();
  object->Add<Teller>();
  rig.RunFrames();
  EXPECT_EQ(rig.Logged("broken hook"), 1);
  EXPECT_EQ(TakeStory(), "a.created a.enabled a.first a.frame");
}

TEST(Placement, TurnsAsMapsDo) {
  TestRig rig;
  EXPECT_TRUE(NearlyEqual(FromEuler({0, 90, 0}) * FORWARD, RIGHT));  // clockwise from above: north becomes east
  EXPECT_TRUE(NearlyEqual(FromEuler({90, 0, 0}) * FORWARD, -UP));
  for (const Vector3 angles : {Vector3(10, 200, 30), Vector3(350, 0, 0), Vector3(0, 359, 90), Vector3(80, 45, 300)})
    EXPECT_LT(glm::distance(ToEuler(FromEuler(angles)), angles), 0.01f) << angles.y;
  for (const float pitch : {89.0f, 89.8f, 90.0f, 270.1f}) {  // a phone that looks at the ground
    const Quaternion rotation = FromEuler({pitch, 30, 40});
    const Quaternion back = FromEuler(ToEuler(rotation));
    EXPECT_TRUE(NearlyEqual(back * FORWARD, rotation * FORWARD) && NearlyEqual(back * UP, rotation * UP)) << pitch;
  }
  EXPECT_TRUE(NearlyEqual(LookRotation({1, 0, 1}) * FORWARD, glm::normalize(Vector3(1, 0, 1))));
  EXPECT_TRUE(NearlyEqual(LookRotation(UP) * FORWARD, UP));
  EXPECT_NEAR(SignedAngle(FORWARD, RIGHT, UP), 90, 1e-3);

  const auto parent = SceneObject::Create("parent");
  const auto child = SceneObject::Create("child", parent.Get());
  child->SetLocalPosition({0, 0, 1});
  parent->SetLocalScale({2, 2, 2});
  parent->SetEuler({0, 90, 0});
  EXPECT_TRUE(NearlyEqual(child->Position(), {2, 0, 0}));
  parent->SetPosition({10, 0, 0});
  EXPECT_TRUE(NearlyEqual(child->Position(), {12, 0, 0}));
  child->SetParent(nullptr);
  EXPECT_TRUE(NearlyEqual(child->LocalPosition(), {12, 0, 0}));
  EXPECT_TRUE(NearlyEqual(child->LocalScale(), {2, 2, 2}));
  child->SetParent(parent.Get(), Keep::LocalPlacement);
  EXPECT_TRUE(NearlyEqual(child->LocalPosition(), {12, 0, 0}));
  EXPECT_THROW(parent->SetParent(child.Get()), std::invalid_argument);
  EXPECT_EQ(FindObject("/parent/child"), child.Get());
}

TEST(Placement, ChangesAreSeenBelow) {
  TestRig rig;
  const auto parent = SceneObject::Create("parent");
  const auto child = SceneObject::Create("child", parent.Get());
  for (int i = 1; i < 4; ++i) {  // also by who reads nothing but the version
    const auto version = child->PlacementVersion();
    parent->SetPosition(Vector3(i, 0, 0));
    EXPECT_NE(child->PlacementVersion(), version) << i;
  }
  parent->SetLocalScale({1, 1, 0});
  child->SetPosition({1, 2, 3});
  EXPECT_TRUE(NearlyEqual(child->Position(), {1, 2, 0}));  // as near as a flat parent lets it
}

TEST(Timers, KeepTheirPace) {
  TestRig rig;
  const auto object = SceneObject::Create("clock");
  auto& owner = object->Add<Teller>();
  int repeated = 0, once = 0;
  owner.StartTimer("repeated", 0.1, 0.1, [&] { ++repeated; });
  owner.StartTimer("once", 0.5, [&] { ++once; });
  owner.StartTimer("once", 0.7, [&] { ++once; });
  object->SetActive(false);  // timers go on
  rig.RunFrames(60, 1.0 / 30);
  EXPECT_NEAR(repeated, 19, 1);
  EXPECT_EQ(once, 1);
  repeated = 0;
  rig.RunFrames(1, 1);  // at most one call a frame; what is overdue follows
  EXPECT_EQ(repeated, 1);
  owner.CancelTimer("repeated");
  rig.RunFrames(10);
  EXPECT_EQ(repeated, 1);
  TakeStory();
}

TEST(Animation, MovesAndTells) {
  TestRig rig;
  const auto object = SceneObject::Create("panel");
  auto& animator = object->Add<Animator>();
  float alpha = 0;
  int events = 0;
  animator.AddClip({.Name = "show",
                    .Tracks = {{[&](float value) { alpha = value; }, {{0, 0}, {1, 1}}}},
                    .Events = {{0.9, [&] { ++events; }}}});
  animator.AddClip({.Name = "hide", .Tracks = {{[&](float value) { alpha = value; }, {{0, 1}, {0.5, 0}}}}});
  animator.Play("show");
  rig.RunFrames(15);
  EXPECT_NEAR(alpha, 0.5, 0.05);
  animator.Play("hide");  // the pending event goes with the replaced clip
  rig.RunFrames(60);
  EXPECT_EQ(alpha, 0);
  EXPECT_EQ(events, 0);
  EXPECT_FALSE(animator.IsPlaying());
  animator.Play("show");
  rig.RunFrames(60);
  EXPECT_EQ(events, 1);
  EXPECT_EQ(alpha, 1);

  animator.AddClip({.Name = "slide",
                    .Events = {{0,
                                [&] {
                                  if (++events < 4) animator.Play("slide");
                                }}},
                    .Placements = {{PlacementPart::Position, {{0, {0, 0, 0}}, {1, {2, 0, 0}}}},
                                   {PlacementPart::Rotation, {{0, {0, 0, 0}}, {1, {0, 90, 0}}}}}});
  animator.Play("slide");
  rig.RunFrames(3);
  EXPECT_EQ(events, 4);  // one that plays its own clip anew ends the frame's turn
  rig.RunFrames(60);
  EXPECT_TRUE(NearlyEqual(object->LocalPosition(), {2, 0, 0}));
  EXPECT_NEAR(object->LocalEuler().y, 90, 1e-3);
}

}  // namespace
}  // namespace plom
