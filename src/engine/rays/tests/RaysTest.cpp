#include "Rays.h"

#include <gtest/gtest.h>

#include "CachedRay.h"
#include "Renderer.h"
#include "TestRig.h"

namespace plom {
namespace {

class RayCast : public ::testing::Test {
 protected:
  TestRig Rig;
  RayHit Hit;

  template <class T>
  static T& CreateCollider(const Vector3& position) {
    const auto object = SceneObject::Create("collider");
    object->SetPosition(position);
    return object->Add<T>();
  }
  bool Cast(const Vector3& origin, const Vector3& direction, std::uint32_t mask = ALL_LAYERS) {
    return CastRay({origin, direction}, 100, mask, Hit);
  }
};

TEST_F(RayCast, FindsNearestCollider) {
  auto& box = CreateCollider<BoxCollider>({0, 0, 10});
  auto& sphere = CreateCollider<SphereCollider>({0, 0, 5});
  ASSERT_TRUE(Cast({0, 0, 0}, FORWARD));
  EXPECT_EQ(Hit.HitCollider, &sphere);
  EXPECT_NEAR(Hit.DistanceMetres, 4.5, 1e-4);
  EXPECT_TRUE(NearlyEqual(Hit.Normal, -FORWARD));
  sphere.Object().SetLayer(LayerByName("Ignore Raycast"));
  ASSERT_TRUE(Cast({0, 0, 0}, FORWARD, ~LayerMask("Ignore Raycast")));
  EXPECT_EQ(Hit.HitCollider, &box);
  RayHit ignoredHit;
  EXPECT_TRUE(CastRay(sphere, {{0, 0, 0}, FORWARD}, 100, ignoredHit));
  EXPECT_EQ(CastRayAll({{0, 0, 0}, FORWARD}, 100, ALL_LAYERS).size(), 2u);
  sphere.SetEnabled(false);
  box.Object().SetActive(false);
  EXPECT_FALSE(Cast({0, 0, 0}, FORWARD));
  EXPECT_FALSE(Hit.HitCollider);
  EXPECT_EQ(Hit.DistanceMetres, 0);
}

TEST_F(RayCast, AppliesColliderChangesAtOnce) {
  auto& box = CreateCollider<BoxCollider>({50, 0, 0});
  EXPECT_FALSE(Cast({0, 0, 0}, FORWARD));
  box.Object().SetPosition({0, 0, 7});
  EXPECT_TRUE(Cast({0, 0, 0}, FORWARD));
  box.Size = {1, 1, 6};
  ASSERT_TRUE(Cast({0, 0, 0}, FORWARD));
  EXPECT_NEAR(Hit.DistanceMetres, 4, 1e-4);
  CreateCollider<BoxCollider>({0, 0, 2});
  ASSERT_TRUE(Cast({0, 0, 0}, FORWARD));
  EXPECT_NEAR(Hit.DistanceMetres, 1.5, 1e-4);
}

TEST_F(RayCast, HitsOnlyFrontOfScaledMesh) {
  auto& collider = CreateCollider<MeshCollider>({0, 0, 10});
  auto& renderer = collider.Object().Add<MeshRenderer>();
  renderer.SetSharedMesh(QuadMesh());
  ASSERT_TRUE(Cast({0.4f, 0, 0}, FORWARD));
  EXPECT_NEAR(Hit.DistanceMetres, 10, 1e-4);
  EXPECT_FALSE(Cast({0.4f, 0, 20}, -FORWARD));
  collider.Object().SetLocalScale({-4, 1, 2});  // mirrored, but its front still faces the ray
  ASSERT_TRUE(Cast({1.9f, 0, 0}, FORWARD));
  EXPECT_NEAR(Hit.DistanceMetres, 10, 1e-3);
  EXPECT_TRUE(NearlyEqual(Hit.Normal, -FORWARD));
  renderer.OwnMesh().SetData(CubeMesh()->Data());
  EXPECT_TRUE(CastRay(collider, {{1.9f, 0, 0}, FORWARD}, 100, Hit));
  ASSERT_TRUE(Cast({1.9f, 0, 0}, FORWARD));
  EXPECT_NEAR(Hit.DistanceMetres, 9, 1e-3);
}

// The mesh is so large that its tree has several triangles in each run.
TEST_F(RayCast, ReturnsTriangleIndexOfLargeMesh) {
  constexpr std::uint32_t CELLS_PER_SIDE = 150;
  MeshData meshData;
  for (std::uint32_t z = 0; z <= CELLS_PER_SIDE; ++z)
    for (std::uint32_t x = 0; x <= CELLS_PER_SIDE; ++x) meshData.Positions.emplace_back(x, 0, z);
  for (std::uint32_t z = 0; z < CELLS_PER_SIDE; ++z)
    for (std::uint32_t x = 0; x < CELLS_PER_SIDE; ++x) {
      const std::uint32_t a = z * (CELLS_PER_SIDE + 1) + x, b = a + CELLS_PER_SIDE + 1;
      meshData.Indices().insert(meshData.Indices().end(), {a, b, b + 1, a, b + 1, a + 1});
    }
  SceneObject::Create("field")->Add<MeshCollider>().SetMesh(std::make_shared<Mesh>(std::move(meshData)));
  RayHit hit;
  for (const int cell : {0, 77, 149}) {
    const auto cellCorner = static_cast<float>(cell);
    ASSERT_TRUE(CastRay({{cellCorner + 0.8f, 3, cellCorner + 0.3f}, -UP}, 10, ALL_LAYERS, hit));
    EXPECT_EQ(hit.Triangle, 2 * (cell * static_cast<int>(CELLS_PER_SIDE) + cell) + 1);
    EXPECT_NEAR(hit.DistanceMetres, 3, 1e-4f);
  }
  EXPECT_EQ(OverlapBox({50, 0, 50}, Vector3(0.1f), {1, 0, 0, 0}, ALL_LAYERS).size(), 1u);
  EXPECT_TRUE(OverlapBox({50, 1, 50}, Vector3(0.1f), {1, 0, 0, 0}, ALL_LAYERS).empty());
}

TEST_F(RayCast, OverlapBoxFindsAllColliderTypes) {
  CreateCollider<BoxCollider>({0, 0, 0});
  CreateCollider<SphereCollider>({3, 0, 0});
  auto& meshCollider = CreateCollider<MeshCollider>({0, 0, 3});
  meshCollider.SetMesh(CubeMesh());
  EXPECT_EQ(OverlapBox({0, 0, 0}, Vector3(0.4f), {1, 0, 0, 0}, ALL_LAYERS).size(), 1u);
  EXPECT_EQ(OverlapBox({1.5f, 0, 1.5f}, {2, 0.1f, 0.1f}, FromEuler({0, 45, 0}), ALL_LAYERS).size(), 2u);
  EXPECT_EQ(OverlapBox({0, 0, 0}, Vector3(5), {1, 0, 0, 0}, ALL_LAYERS).size(), 3u);
  EXPECT_EQ(OverlapBox({0, 5, 0}, Vector3(1), {1, 0, 0, 0}, ALL_LAYERS).size(), 0u);
}

// Vertical and sloping rays must hit a hilly surface even exactly at the vertices and edges of its triangles.
TEST_F(RayCast, HitsEdgesBetweenTriangles) {
  constexpr int CELLS_PER_SIDE = 24;
  MeshData meshData;
  for (int z = 0; z <= CELLS_PER_SIDE; ++z)
    for (int x = 0; x <= CELLS_PER_SIDE; ++x)
      meshData.Positions.emplace_back(x, std::sin(x * 0.7f) * std::cos(z * 0.9f), z);
  for (std::uint32_t z = 0; z < CELLS_PER_SIDE; ++z)
    for (std::uint32_t x = 0; x < CELLS_PER_SIDE; ++x) {
      const std::uint32_t a = z * (CELLS_PER_SIDE + 1) + x, vertexInNextRow = a + CELLS_PER_SIDE + 1;
      for (const std::uint32_t index : {a, vertexInNextRow, vertexInNextRow + 1, a, vertexInNextRow + 1, a + 1})
        meshData.Indices().push_back(index);
    }
  auto& ground = CreateCollider<MeshCollider>({-7, 3, 5});
  ground.SetMesh(std::make_shared<Mesh>(meshData));
  int missCount = 0;
  for (int z = 1; z < 2 * CELLS_PER_SIDE; ++z)
    for (int x = 1; x < 2 * CELLS_PER_SIDE; ++x) {
      const Vector3 pointAbove = Vector3(x / 2.0f, 30, z / 2.0f) + ground.Object().Position();
      missCount += !Cast(pointAbove, -UP);
    }
  const Vector3 rayOrigin(4.3f, 20, 11.7f);
  for (const Vector3& vertex : meshData.Positions) {
    const bool isInside = vertex.x > 0 && vertex.z > 0 && vertex.x < CELLS_PER_SIDE && vertex.z < CELLS_PER_SIDE;
    if (isInside) missCount += !Cast(rayOrigin, glm::normalize(ground.Object().ToWorld(vertex) - rayOrigin));
  }
  EXPECT_EQ(missCount, 0);
}

TEST_F(RayCast, IgnoresDestroyedAndFlattenedColliders) {
  auto& nearBox = CreateCollider<BoxCollider>({0, 0, 2});
  auto& flatBox = CreateCollider<BoxCollider>({0, 0, 4});
  auto& farBox = CreateCollider<BoxCollider>({0, 0, 8});
  flatBox.Object().SetLocalScale({1, 1, 0});
  Destroy(&nearBox.Object());
  ASSERT_TRUE(Cast({0, 0, 0}, FORWARD));
  EXPECT_EQ(Hit.HitCollider, &farBox);
  EXPECT_NEAR(Hit.DistanceMetres, 7.5, 1e-4);
  EXPECT_EQ(OverlapBox({0, 0, 2}, Vector3(0.1f), {1, 0, 0, 0}, ALL_LAYERS).size(), 0u);
}

// CastCachedRay must not return a cached result after a relevant change.
TEST_F(RayCast, CachedRayNoticesColliderChanges) {
  const Ray ray{{0, 0, 0}, FORWARD};
  const auto hitDistance = [&](float maximum = 100) {
    return CastCachedRay(ray, maximum, ALL_LAYERS, Hit) ? Hit.DistanceMetres : -1;
  };
  EXPECT_EQ(hitDistance(), -1);
  auto& farBox = CreateCollider<BoxCollider>({0, 0, 20});
  EXPECT_NEAR(hitDistance(), 19.5, 1e-4);
  EXPECT_EQ(hitDistance(10), -1);
  EXPECT_FALSE(Hit.HitCollider);
  EXPECT_NEAR(hitDistance(50), 19.5, 1e-4);
  auto& nearBox = CreateCollider<BoxCollider>({0, 0, 5});
  EXPECT_NEAR(hitDistance(10), 4.5, 1e-4);
  nearBox.Size.z = 3;
  EXPECT_NEAR(hitDistance(10), 3.5, 1e-4);
  nearBox.Object().SetPosition({0, 0, 8});
  EXPECT_NEAR(hitDistance(10), 6.5, 1e-4);
  Destroy(&nearBox.Object());  // the destroyed box stays in the tree until the frame ends
  EXPECT_NEAR(hitDistance(), 19.5, 1e-4);
  farBox.Object().SetActive(false);
  EXPECT_EQ(hitDistance(), -1);
  farBox.Object().SetActive(true);
  EXPECT_FALSE(CastCachedRay({{3, 0, 0}, FORWARD}, 100, ALL_LAYERS, Hit));
  EXPECT_FALSE(CastCachedRay(ray, 100, ALL_LAYERS & ~(1u << farBox.Object().Layer()), Hit));
  EXPECT_NEAR(hitDistance(), 19.5, 1e-4);
  for (const char* layerName : {"Default", "Ignore Raycast", "Default", "Ignore Raycast"}) {
    farBox.Object().SetLayer(LayerByName(layerName));
    EXPECT_EQ(CastCachedRay(ray, 100, ~LayerMask("Ignore Raycast"), Hit), layerName == std::string("Default"));
  }
}

// A new mesh often gets the address of a deleted mesh. In this test, all meshes have the same address.
TEST_F(RayCast, NoticesNewMeshAtReusedAddress) {
  alignas(Mesh) std::array<std::byte, sizeof(Mesh)> memory;
  auto& collider = CreateCollider<MeshCollider>({0, 0, 0});
  for (const float x : {0, 3, 6}) {
    MeshData meshData = CubeMesh()->Data();
    for (Vector3& position : meshData.Positions) position.x += x;
    collider.SetMesh(MeshPtr(new (memory.data()) Mesh(std::move(meshData)), [](Mesh* mesh) { mesh->~Mesh(); }));
    EXPECT_TRUE(Cast({x, 0, -5}, FORWARD)) << x;
    collider.SetMesh(nullptr);
  }
}

// The colliders are created at one point and moved later. Some are destroyed, deactivated or added between the rays.
TEST_F(RayCast, FindsManyMovingColliders) {
  std::vector<Ref<SceneObject>> boxObjects;
  for (int i = 0; i < 500; ++i) boxObjects.emplace_back(&CreateCollider<BoxCollider>({0, -50, 0}).Object());
  EXPECT_FALSE(Cast({0, 0, -5}, FORWARD));
  for (int i = 0; i < 500; ++i) boxObjects[i]->SetPosition({i * 2, 0, 0});
  int errorCount = 0;
  for (int i = 0; i < 500; ++i) {
    errorCount += !Cast({i * 2, 0, -5}, FORWARD) || !(Hit.HitCollider == boxObjects[i]->Get<BoxCollider>());
    if (i % 3 == 0) DestroyNow(boxObjects[i]);
    if (i % 3 == 1) boxObjects[i]->SetActive(false);
    errorCount += Cast({i * 2, 0, -5}, FORWARD) != (i % 3 == 2);
    CreateCollider<BoxCollider>({i * 2, 0, 10});
    errorCount += !Cast({i * 2, 0, 5}, FORWARD);
  }
  EXPECT_EQ(errorCount, 0);
}

// Among hundreds of colliders, rays must notice a new mesh, new mesh data, and moves of the object and its parent.
TEST_F(RayCast, NoticesMeshAndPlacementChanges) {
  const auto root = SceneObject::Create("root");
  const auto sharedMesh = std::make_shared<Mesh>(QuadMesh()->Data());
  std::vector<MeshRenderer*> renderers;
  for (int i = 0; i < 300; ++i) {
    const auto object = SceneObject::Create("thing", root.Get());
    object->SetPosition({i * 4, 0, 0});
    renderers.push_back(&object->Add<MeshRenderer>());
    renderers.back()->SetSharedMesh(sharedMesh);
    object->Add<MeshCollider>();
  }
  const auto hitDistanceAt = [&](float x, float y = 0) { return Cast({x, y, -10}, FORWARD) ? Hit.DistanceMetres : -1; };
  EXPECT_NEAR(hitDistanceAt(400), 10, 1e-3);
  renderers[100]->SetSharedMesh(CubeMesh());
  EXPECT_NEAR(hitDistanceAt(400), 9.5, 1e-3);
  renderers[100]->Object().SetLocalPosition({400, 30, 0});
  EXPECT_EQ(hitDistanceAt(400), -1);
  EXPECT_NEAR(hitDistanceAt(400, 30), 9.5, 1e-3);
  MeshData raisedData = sharedMesh->Data();
  for (Vector3& vertex : raisedData.Positions) vertex.y += 5;
  sharedMesh->SetData(raisedData);
  EXPECT_EQ(hitDistanceAt(800), -1);
  EXPECT_NEAR(hitDistanceAt(800, 5), 10, 1e-3);
  renderers[7]->OwnMesh();
  EXPECT_NEAR(hitDistanceAt(28, 5), 10, 1e-3);
  renderers[7]->OwnMesh().SetData(CubeMesh()->Data());
  EXPECT_NEAR(hitDistanceAt(28), 9.5, 1e-3);
  root->SetPosition({0, 0, 2});
  root->SetLocalEuler({0, 0, 90});
  EXPECT_NEAR(hitDistanceAt(-5, 800), 12, 1e-3);
  EXPECT_NEAR(hitDistanceAt(0, 28), 11.5, 1e-3);
}

// When a movable root moves, the objects below it get no event. Queries must still find these objects at their new
// positions.
TEST_F(RayCast, FindsCollidersBelowMovableRoots) {
  const auto root = SceneObject::Create("root"), innerRoot = SceneObject::Create("lift", root.Get());
  root->SetAsMovableRoot();
  innerRoot->SetAsMovableRoot();
  std::vector<Ref<SceneObject>> boxObjects;
  for (int i = 0; i < 200; ++i) {
    boxObjects.push_back(SceneObject::Create("thing", innerRoot.Get()));
    boxObjects.back()->SetLocalPosition({i * 4, 0, 0});
    boxObjects.back()->Add<BoxCollider>();
  }
  const auto hitDistanceAt = [&](float x, float y = 0) {
    return CastCachedRay({{x, y, -10}, FORWARD}, 1000, ALL_LAYERS, Hit) ? Hit.DistanceMetres : -1;
  };
  EXPECT_NEAR(hitDistanceAt(400), 9.5, 1e-3);
  root->SetPosition({2, 0, 5});
  EXPECT_EQ(hitDistanceAt(400), -1);
  EXPECT_NEAR(hitDistanceAt(402), 14.5, 1e-3);
  innerRoot->SetLocalPosition({0, 3, 0});
  EXPECT_EQ(hitDistanceAt(402), -1);
  EXPECT_NEAR(hitDistanceAt(402, 3), 14.5, 1e-3);
  EXPECT_TRUE(NearlyEqual(boxObjects[100]->Position(), {402, 3, 5}));
  EXPECT_EQ(OverlapBox({402, 3, 5}, Vector3(0.1f), {1, 0, 0, 0}, ALL_LAYERS).size(), 1u);
  root->SetEuler({0, -90, 0});  // the row of objects now runs along +z
  EXPECT_EQ(CastRayAll({{2, 3, -10}, FORWARD}, 1000, ALL_LAYERS).size(), 200u);
  EXPECT_EQ(OverlapBox({2, 3, 405}, Vector3(0.1f), FromEuler({0, 45, 0}), ALL_LAYERS).size(), 1u);

  boxObjects[100]->SetParent(nullptr);
  root->SetPosition({0, 0, 500});
  EXPECT_NEAR(hitDistanceAt(2, 3), 414.5, 1e-2);  // the object has not moved, as it is no longer below the moved root
  boxObjects[100]->SetParent(root.Get(), Keep::LocalPlacement);
  DestroyNow(innerRoot);
  EXPECT_EQ(CastRayAll({{0, 3, -10}, FORWARD}, 1000, ALL_LAYERS).size(), 0u);
  EXPECT_EQ(CastRayAll({boxObjects[100]->Position() - 5.0f * FORWARD, FORWARD}, 10, ALL_LAYERS).size(), 1u);
  DestroyNow(root);
  Rig.RunFrames();
  EXPECT_EQ(hitDistanceAt(0), -1);
}

TEST_F(RayCast, HitsBackOfTwoSidedMaterials) {
  MeshData twoQuads = QuadMesh()->Data();
  for (const Vector3& vertex : QuadMesh()->Data().Positions) twoQuads.Positions.push_back(vertex + RIGHT * 3.0f);
  twoQuads.Normals.clear(), twoQuads.Uv0.clear();
  twoQuads.Submeshes.push_back(twoQuads.Submeshes.front());
  for (std::uint32_t& index : twoQuads.Submeshes.back().Indices) index += 4;
  auto& collider = CreateCollider<MeshCollider>({0, 0, 10});
  auto& renderer = collider.Object().Add<MeshRenderer>();
  renderer.SetSharedMesh(std::make_shared<Mesh>(std::move(twoQuads)));
  const auto oneSidedMaterial = std::make_shared<Material>(), twoSidedMaterial = std::make_shared<Material>();
  twoSidedMaterial->SetFloat("_CullMode", 0);
  renderer.SetSharedMaterials({oneSidedMaterial, twoSidedMaterial});
  EXPECT_FALSE(Cast({0, 0, 20}, -FORWARD));
  EXPECT_TRUE(Cast({3, 0, 0}, FORWARD));
  ASSERT_TRUE(Cast({3, 0, 20}, -FORWARD));
  EXPECT_TRUE(NearlyEqual(Hit.Normal, FORWARD));
  renderer.SetSharedMaterial(twoSidedMaterial);  // for all submeshes
  EXPECT_TRUE(Cast({0, 0, 20}, -FORWARD));
}

TEST_F(RayCast, IgnoresObjectsHiddenByClipPlane) {
  const auto createBox = [this](const char* shader, float metres) {
    auto& renderer = CreateCollider<BoxCollider>({0, 0, metres}).Object().Add<MeshRenderer>();
    renderer.SetSharedMaterial(std::make_shared<Material>(shader));
  };
  createBox("Custom/TransparentSetting", 5);
  createBox("Custom/TransparentSetting", 20);
  const Ray ray{{0, 0, 0}, FORWARD};
  const auto hitDistance = [&] { return CastCachedRay(ray, 100, ALL_LAYERS, Hit) ? Hit.DistanceMetres : -1; };
  EXPECT_NEAR(hitDistance(), 4.5, 1e-4);
  SetRayClipPlane({{0, 0, 10}, FORWARD});
  EXPECT_NEAR(hitDistance(), 19.5, 1e-4);
  EXPECT_EQ(CastRayAll(ray, 100, ALL_LAYERS).size(), 1u);
  createBox("Standard", 8);
  EXPECT_NEAR(hitDistance(), 7.5, 1e-4);
  SetRayClipPlane({});
  EXPECT_NEAR(hitDistance(), 4.5, 1e-4);
}

TEST_F(RayCast, OverlapBoxFindsStretchedSphere) {
  auto& sphere = CreateCollider<SphereCollider>({0, 0, 0});
  sphere.Object().SetLocalScale({6, 1, 1});  // 3 m to each side, 0.5 m up
  EXPECT_TRUE(Cast({2.5f, 0, -5}, FORWARD));
  EXPECT_EQ(OverlapBox({2.5f, 0, 0}, Vector3(0.1f), {1, 0, 0, 0}, ALL_LAYERS).size(), 1u);
  EXPECT_EQ(OverlapBox({2.5f, 0.45f, 0}, Vector3(0.1f), {1, 0, 0, 0}, ALL_LAYERS).size(), 0u);
}

}  // namespace
}  // namespace plom
