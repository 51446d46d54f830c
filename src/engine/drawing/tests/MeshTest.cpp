#include "MeshPart.h"

#include <gtest/gtest.h>

#include "SceneObject.h"

namespace plom {
namespace {

Matrix4 PlaceOf(const Vector3& position, const Quaternion& rotation, const Vector3& scale) {
  const glm::mat3 turn = glm::mat3_cast(rotation);
  return {Vector4(turn[0] * scale.x, 0), Vector4(turn[1] * scale.y, 0), Vector4(turn[2] * scale.z, 0),
          Vector4(position, 1)};
}

TEST(Meshes, AreJoinedWhereTheyStandAndFaceOutwards) {
  MeshData bare = CubeMesh()->Data();
  bare.Normals.clear();
  bare.Uv0.clear();
  bare.Submeshes.push_back({{0, 1}, MeshTopology::Lines});
  MeshData red = CubeMesh()->Data();
  red.Colours.assign(red.Positions.size(), {1, 0, 0, 1});
  const Vector3 places[]{{5, 0, 0}, {-5, 2, 1}};
  const MeshData whole = MergeMeshes({{bare, PlaceOf(places[0], FromEuler({0, 30, 0}), {1, 2, 3})},
                                      {red, PlaceOf(places[1], FromEuler({40, 0, 0}), {-1, 1, 2})}});
  Mesh mesh(whole);  // nothing is missing
  ASSERT_EQ(whole.Submeshes.size(), 1u);
  ASSERT_EQ(whole.Indices().size(), 2u * 36);
  EXPECT_EQ(whole.Colours.front(), WHITE);
  EXPECT_EQ(whole.Colours.back(), red.Colours.back());
  for (std::size_t i = 0; i < whole.Indices().size(); i += 3) {
    const auto a = whole.Indices()[i], b = whole.Indices()[i + 1], c = whole.Indices()[i + 2];
    const Vector3& corner = whole.Positions[a];
    const Vector3 facing = glm::normalize(glm::cross(whole.Positions[b] - corner, whole.Positions[c] - corner));
    EXPECT_GT(glm::dot(facing, corner - places[i < 36 ? 0 : 1]), 0);
    EXPECT_LT(glm::distance(facing, whole.Normals[a]), 1e-4f);
  }
}

}  // namespace
}  // namespace plom
