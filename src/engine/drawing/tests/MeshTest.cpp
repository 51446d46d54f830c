#include "MeshPart.h"

#include <gtest/gtest.h>

#include "SceneObject.h"

namespace plom {
namespace {

Matrix4 TransformOf(const Vector3& position, const Quaternion& rotation, const Vector3& scale) {
  const glm::mat3 rotationMatrix = glm::mat3_cast(rotation);
  return {Vector4(rotationMatrix[0] * scale.x, 0), Vector4(rotationMatrix[1] * scale.y, 0),
          Vector4(rotationMatrix[2] * scale.z, 0), Vector4(position, 1)};
}

TEST(MergeMeshesTest, MergingKeepsPositionsAndOutwardNormals) {
  MeshData withoutNormals = CubeMesh()->Data();
  withoutNormals.Normals.clear();
  withoutNormals.Uv0.clear();
  withoutNormals.Submeshes.push_back({{0, 1}, MeshTopology::Lines});
  MeshData red = CubeMesh()->Data();
  red.Colours.assign(red.Positions.size(), {1, 0, 0, 1});
  const Vector3 positions[]{{5, 0, 0}, {-5, 2, 1}};
  const MeshData merged = MergeMeshes({{withoutNormals, TransformOf(positions[0], FromEuler({0, 30, 0}), {1, 2, 3})},
                                       {red, TransformOf(positions[1], FromEuler({40, 0, 0}), {-1, 1, 2})}});
  Mesh mesh(merged);  // throws if a list has the wrong length
  ASSERT_EQ(merged.Submeshes.size(), 1u);
  ASSERT_EQ(merged.Indices().size(), 2u * 36);
  EXPECT_EQ(merged.Colours.front(), WHITE);
  EXPECT_EQ(merged.Colours.back(), red.Colours.back());
  for (std::size_t i = 0; i < merged.Indices().size(); i += 3) {
    const auto a = merged.Indices()[i], b = merged.Indices()[i + 1], c = merged.Indices()[i + 2];
    const Vector3& vertex = merged.Positions[a];
    const Vector3 faceNormal = glm::normalize(glm::cross(merged.Positions[b] - vertex, merged.Positions[c] - vertex));
    EXPECT_GT(glm::dot(faceNormal, vertex - positions[i < 36 ? 0 : 1]), 0);
    EXPECT_LT(glm::distance(faceNormal, merged.Normals[a]), 1e-4f);
  }
}

}  // namespace
}  // namespace plom
