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
  animator.AddClip({.Name = "show", .Tracks = {{[&](float value) { alpha = value; }, {{0, 0}, {1, 1}}}}, .Events = {{0.9, [&] { ++events; }}}});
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
}

}  // namespace
}  // namespace plom
