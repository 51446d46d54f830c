/*
 * Merges two differently prepared cubes, one of them mirrored, and checks the winding and normals
 * of each face in the single mesh that comes out.
 */
#include "MeshPart.h"

#include <gtest/gtest.h>

#include "SceneObject.h"

namespace plom {
namespace {

// The scale multiplies the columns of the rotation matrix, so a point is scaled first, then
// rotated and finally moved.
Matrix4 TransformOf(const Vector3& position, const Quaternion& rotation, const Vector3& scale) {
  const glm::mat3 rotationMatrix = glm::mat3_cast(rotation);
  return {Vector4(rotationMatrix[0] * scale.x, 0), Vector4(rotationMatrix[1] * scale.y, 0),
          Vector4(rotationMatrix[2] * scale.z, 0), Vector4(position, 1)};
}

TEST(MergeMeshesTest, MergingKeepsPositionsAndOutwardNormals) {
  MeshData cubeWithoutNormals = CubeMesh()->Data();
  cubeWithoutNormals.Normals.clear();
  cubeWithoutNormals.Uv0.clear();
  // The merged mesh must leave out this list of lines: it has one submesh, with 36 indices for
  // each cube.
  cubeWithoutNormals.Submeshes.push_back({{0, 1}, MeshTopology::Lines});
  MeshData redCube = CubeMesh()->Data();
  redCube.Colours.assign(redCube.Positions.size(), {1, 0, 0, 1});
  // The second cube's scale of -1 in x turns its triangles inside out, so merging must reverse
  // their corner order to keep the faces outward.
  const Vector3 positions[]{{5, 0, 0}, {-5, 2, 1}};
  const MeshData mergedMesh =
      MergeMeshes({{cubeWithoutNormals, TransformOf(positions[0], FromEuler({0, 30, 0}), {1, 2, 3})},
                   {redCube, TransformOf(positions[1], FromEuler({40, 0, 0}), {-1, 1, 2})}});
  Mesh mesh(mergedMesh);  // throws if a list has the wrong length
  ASSERT_EQ(mergedMesh.Submeshes.size(), 1u);
  ASSERT_EQ(mergedMesh.Indices().size(), 2u * 36);
  EXPECT_EQ(mergedMesh.Colours.front(), WHITE);
  EXPECT_EQ(mergedMesh.Colours.back(), redCube.Colours.back());
  for (std::size_t i = 0; i < mergedMesh.Indices().size(); i += 3) {
    const auto a = mergedMesh.Indices()[i], b = mergedMesh.Indices()[i + 1], c = mergedMesh.Indices()[i + 2];
    const Vector3& vertex = mergedMesh.Positions[a];
    const Vector3 faceNormal =
        glm::normalize(glm::cross(mergedMesh.Positions[b] - vertex, mergedMesh.Positions[c] - vertex));
    // The first 36 indices belong to the first cube, so the vertex is compared with that cube's
    // centre.
    EXPECT_GT(glm::dot(faceNormal, vertex - positions[i < 36 ? 0 : 1]), 0);
    EXPECT_LT(glm::distance(faceNormal, mergedMesh.Normals[a]), 1e-4f);
  }
}

}  // namespace
}  // namespace plom
