/*
 * Tests scene components by running frames of a TestRig and then reading the values the components
 * have written. The last test calls the generator of anchor names directly, without a scene.
 */
#include "TemplateHelpers.h"

#include <gtest/gtest.h>

#include "SceneAnchors.h"
#include "SceneObject.h"
#include "TestRig.h"

namespace plom {
namespace {

TEST(TemplateHelpers, FixedScaleCompensatesParentScale) {
  TestRig rig;
  const auto parent = SceneObject::Create("Parent");
  parent->SetLocalScale({2, 4, 8});
  using Axis = FixedScale::Axis;
  const struct {
    Axis FixedAxis;
    Vector3 ChildScale;
  } cases[]{{Axis::None, {0.5f, 0.25f, 0.125f}},
            {Axis::X, {0.5f, 1, 1}},
            {Axis::Y, {1, 0.25f, 1}},
            {Axis::Z, {1, 1, 0.125f}}};
  // Each expected scale is the inverse of the parent's (2, 4, 8) on the compensated axes and 1
  // elsewhere. Axis::None compensates all three axes: 1/2, 1/4, 1/8.
  for (const auto& [axis, expectedScale] : cases) {
    const auto child = SceneObject::Create("Child", &*parent);
    child->SetLocalScale(Vector3(1));
    auto& fixedScale = child->Add<FixedScale>();
    fixedScale.ParentTransform = &*parent;
    fixedScale.FixedScaleForAxis = axis;
    rig.RunFrames();
    EXPECT_TRUE(NearlyEqual(child->LocalScale(), expectedScale)) << static_cast<int>(axis);
  }
}

TEST(TemplateHelpers, MeasurerKeepsDistanceToDestroyedObject) {
  TestRig rig;
  const auto startObject = SceneObject::Create("From"), endObject = SceneObject::Create("To");
  // The offset (3, 4, 0) from the start object gives a distance of exactly 5.
  endObject->SetPosition({3, 4, 0});
  auto& measurer = startObject->Add<DistanceMeasurer>();
  measurer.From = &*startObject;
  measurer.To = &*endObject;
  rig.RunFrames();
  EXPECT_FLOAT_EQ(measurer.Distance, 5);
  Destroy(endObject);
  // Runs frames without the end object: the last measured distance must remain.
  rig.RunFrames();
  EXPECT_FLOAT_EQ(measurer.Distance, 5);
}

TEST(SceneAnchors, AnchorNameDefaultsToObjectName) {
  EXPECT_EQ(AnchorNameGenerator::GenerateAnchorName("Pipe", ""), "Pipe");
  EXPECT_EQ(AnchorNameGenerator::GenerateAnchorName("Pipe", "Corner"), "Corner");
}

}  // namespace
}  // namespace plom
