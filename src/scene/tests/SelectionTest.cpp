// Tests of the cursor, the selection, and the choice of layers.
#include "CachedRay.h"
#include "Constants.h"
#include "SceneRig.h"

namespace plom {
namespace {

// The camera stands at x = 1 and looks along +x at two cubes, whose distances change with each
// row. The nearer cube wins unless its layer is ignored. A transparent wall gives way to a pipe 4
// m behind it, but not to one 6 m behind it. The last row puts the pipe's front at 100.5 m, just
// beyond the cursor's reach of 100 m.
TEST(Cursor, FindsObjectAtScreenCentre) {
  TestRig rig;
  SetScreenSize(400, 800);
  const auto camera = SceneObject::Create("Camera");
  camera->SetTag("MainCamera");
  camera->Add<Camera>();
  camera->SetPosition({1, 0, 0});
  camera->SetEuler({0, 90, 0});
  const auto& cursor = camera->Add<MobileCursorState>();

  const auto pipe = SceneObject::Create("Pipe"), wall = SceneObject::Create("Wall");
  for (SceneObject* object : {pipe.Get(), wall.Get()}) object->Add<BoxCollider>();  // cubes with sides of 1 m
  const struct {
    float PipeDistance, WallDistance;  // metres
    const char* WallTag;
    const char* WallLayer;
    const char* ExpectedHit;
  } cases[]{{50, 60, "Untagged", "Default", "Pipe"},
            {50, 20, "Untagged", "Default", "Wall"},
            {50, 20, "Occlusion", "Default", ""},
            {50, 20, "Untagged", "Ignore Raycast", "Pipe"},
            {24, 20, "Untagged", TRANSPARENT_LAYER, "Pipe"},
            {26, 20, "Untagged", TRANSPARENT_LAYER, "Wall"},
            {101, 102, "Untagged", "Default", ""}};
  for (const auto& [pipeDistance, wallDistance, wallTag, wallLayer, expectedHitName] : cases) {
    pipe->SetPosition({1 + pipeDistance, 0, 0});
    wall->SetPosition({1 + wallDistance, 0, 0});
    wall->SetTag(wallTag);
    wall->SetLayer(LayerByName(wallLayer));
    rig.RunFrames();
    EXPECT_EQ(cursor.HitObject() ? cursor.HitObject()->Name() : "", expectedHitName);
    EXPECT_EQ(cursor.IsGazingAtObject(), *expectedHitName != 0);
    // The ray meets the front face, half a metre before the centre: a pipe at 50 m gives 49.5, so
    // x = 50.5. Without a hit the focus point lies 100 m ahead.
    const float expectedDistance =
        *expectedHitName ? (std::string_view(expectedHitName) == "Pipe" ? pipeDistance : wallDistance) - 0.5f : 100;
    EXPECT_NEAR(cursor.GetFocusPoint().x, 1 + expectedDistance, 1e-3f);
  }
}

// The highlighters and listeners write to one string, which shows the order among them. A new
// selection first undoes the old highlight and raises the deselected event, then highlights its
// object and raises the selected event.
TEST(Selection, RaisesEventsInOrder) {
  TestRig rig;
  std::string events;
  struct LoggingHighlighter : IHighlighter {
    explicit LoggingHighlighter(std::string& output) : Events(output) {}
    Ref<SceneObject> HighlightObject(SceneObject& object, Colour, const std::string&) override {
      Events += "+" + object.Name() + " ";
      return {};
    }
    void UndoHighlightObject() override { Events += "undone "; }
    void HideHighlightObject() override {}
    void ShowHighlightObject() override {}
    std::string& Events;
  };
  const auto createPlacemark = [&](const char* name) {
    const auto object = SceneObject::Create(name);
    auto& controller = object->Add<PlacemarkController>();
    controller.PlacemarkViewModel = std::make_shared<PlacemarkBaseDataViewModel>();
    controller.PlacemarkViewModel->Id = name;
    controller.Highlighter = std::make_shared<LoggingHighlighter>(events);
    return std::make_shared<PlacemarkRef>(object, SceneObject::Create("Projection"), false, nullptr);
  };
  auto& selector = SceneObject::Create("Selector")->Add<PlacemarkSelector>();
  selector.OnPlacemarkSelected.AddListener(&selector, [&](const PlacemarkPtr& record) { events += record->Id + "! "; });
  selector.OnPlacemarkDeselected.AddListener(&selector, [&] { events += "none! "; });

  const PlacemarkRefPtr valve = createPlacemark("valve"), pipe = createPlacemark("pipe"),
                        bridge = createPlacemark("bridge");
  // Nothing is selected yet, so this must add nothing to the string.
  selector.DeselectPlacemark();
  selector.SelectPlacemark(valve);
  selector.SelectPlacemark(pipe);
  // A model raises the selected event without a highlight and does not count as the current
  // placemark. Leaving it still calls undo, hence the "undone none!" before the second valve.
  selector.SelectBimModel(*bridge->PlacemarkController);
  EXPECT_EQ(selector.GetCurrentPlacemark(), nullptr);
  selector.SelectPlacemark(valve);
  // The highlighted object is gone before the deselection, so the event follows without "undone".
  Destroy(valve->PlacemarkContainer);
  selector.DeselectPlacemark();
  EXPECT_EQ(events, "+valve valve! undone none! +pipe pipe! undone none! bridge! undone none! +valve valve! none! ");
}

// Tests the layer choice without a server or a loaded scene: companies are put into the session,
// and layers are read back as letters in the order in which the manager returns them.
class LayersTest : public ::testing::Test {
 protected:
  // Sets an active company with the layers A to D, which have these names. Layer B is off by default.
  void SetActiveCompany(const std::string& slug, const std::string& team,
                        const std::array<const char*, 4>& layerNames) {
    const auto company = std::make_shared<CompanyViewModel>();
    // All companies share this id, so stored choices can be told apart by slug or team alone.
    company->Id = *Guid::Parse("01234567-89ab-cdef-0123-456789abcdef");
    company->Slug = slug;
    company->TeamSlug = team;
    for (std::size_t i = 0; i < layerNames.size(); ++i) company->Layers.push_back({LayerIds[i], layerNames[i], i == 1});
    Session.SetProperty("ActiveCompany", CompanyPtr(company));
    Session.SetProperty("ActiveCompanyId", company->Id);
    Session.SetProperty("ActiveTeamSlug", team);
  }
  // Keeps order and repetitions. An id that is not in LayerIds becomes E, because the search then
  // ends at index 4.
  std::string LettersOf(const std::vector<Guid>& layers) const {
    std::string letters;
    for (const Guid& layer : layers)
      letters += static_cast<char>('A' + (std::find(LayerIds.begin(), LayerIds.end(), layer) - LayerIds.begin()));
    return letters;
  }
  std::string ActiveLayers(LayersGroup group) {
    return LettersOf(LayersManager.GetSceneLayersOptions().ActiveSceneLayers(group));
  }
  std::string AvailableLayers(LayersGroup group) {
    return LettersOf(LayersManager.GetSceneLayersOptions().SceneLayers(group));
  }

  // Members are initialised in the order of declaration, so the rig must stay first: it then
  // exists before the scene objects below are created, and it is destroyed after the other
  // members.
  TestRig Rig;
  const std::array<Guid, 4> LayerIds{Guid::New(), Guid::New(), Guid::New(), Guid::New()};
  ExecutionContext& Session = SceneObject::Create("Session")->Add<ExecutionContext>();
  SceneLayersManager& LayersManager = SceneObject::Create("Layers")->Add<SceneLayersManager>();
};

TEST_F(LayersTest, StoresLayerChoiceForEachTeam) {
  SetActiveCompany("acme", "north", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(AvailableLayers(LayersGroup::All), "ABCD");
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "ACD");
  std::string events;
  LayersManager.OnActiveSceneLayersChanged.AddListener(
      &LayersManager, [&](LayersGroup, const SceneLayersOptions&, const auto& added, const auto& removed) {
        events += "+" + LettersOf(added) + "-" + LettersOf(removed) + " ";
      });
  // The choice goes from A, C, D to C, B, B. The event names B once despite the repetition, and A
  // and D as removed.
  LayersManager.SetActiveLayersForGroup(LayersGroup::All, {LayerIds[2], LayerIds[1], LayerIds[1]});
  EXPECT_EQ(events, "+B-AD ");
  // The case of the team's name makes no difference. The stored order and repetition remain, and
  // the switch raises no event.
  SetActiveCompany("acme", "NORTH", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "CBB");
  LayersManager.SetSceneLayerOptions(Session.ActiveCompanyId(), "north", {LayerIds[0], LayerIds[1]}, {LayerIds[0]},
                                     LayersGroup::All);
  EXPECT_EQ(events, "+B-AD +A-CB ");
  EXPECT_EQ(AvailableLayers(LayersGroup::All) + AvailableLayers(LayersGroup::Map3D), "AB");
  // Another team of the same company starts with the defaults, while the first team's choice must
  // still be there afterwards.
  SetActiveCompany("acme", "south", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "ACD");
  SetActiveCompany("acme", "north", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "A");
  LayersManager.ResetLayerChoices();
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "ACD");
}

TEST_F(LayersTest, KeepsUsersChoiceWhenCompanyLayersChange) {
  SetActiveCompany("acme", "north", {"Water", "Gas", "Sewer", "Area"});
  const CompanyPtr companyWithAllLayers = Session.ActiveCompany();
  const auto setCompanyLayers = [&](std::string_view layerLetters) {
    // Works on a copy, so that companyWithAllLayers keeps its four layers and a layer that was
    // taken away can be given back.
    const auto company = std::make_shared<CompanyViewModel>(*companyWithAllLayers);
    std::erase_if(company->Layers,
                  [&](const auto& layer) { return layerLetters.find(LettersOf({layer.Id})) == layerLetters.npos; });
    Session.SetProperty("ActiveCompany", CompanyPtr(company));
  };
  setCompanyLayers("ABC");
  LayersManager.SetActiveLayersForGroup(LayersGroup::All, {LayerIds[0], LayerIds[1]});
  // A is gone, B stays on and C stays off as the user chose. D was not there when the user chose,
  // so it takes its default, which is on.
  setCompanyLayers("BCD");
  EXPECT_EQ(ActiveLayers(LayersGroup::All) + " " + AvailableLayers(LayersGroup::All), "BD BCD");
  setCompanyLayers("CD");
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "D");
  // B was missing for one step, which ended the user's choice for it, so its default applies
  // again.
  setCompanyLayers("BCD");
  EXPECT_EQ(ActiveLayers(LayersGroup::All), "D");  // layer B is off by default
  EXPECT_FALSE(LayersManager.AreAllLayersOff());
  LayersManager.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_TRUE(LayersManager.AreAllLayersOff());
  // A company without layers does not count as having them all switched off.
  setCompanyLayers("");
  EXPECT_FALSE(LayersManager.AreAllLayersOff());
}

// In the first row both views offer all layers with the usual defaults. In the other rows some
// layers are left out and B is active although its record says off. The map of the second row
// offers layer A but leaves it off.
TEST_F(LayersTest, SomeCompaniesHaveOwnMapLayers) {
  const struct {
    const char* Slug;
    std::array<const char*, 4> LayerNames;
    const char *CubeLayers, *MapLayers;  // letters of the map's available layers, then of its active layers
  } cases[]{{"acme", {"Water", "Gas", "Sewer", "Area"}, "ABCD ACD", "ABCD ACD"},
            {"Talvenworks-com", {"area", "Electric", "Sanitary sewer", "WATER"}, "DBA DBA", "DBA DB"},
            {"dunhaven", {"Markers", "Pads", "Fracs", "Microseismic 3"}, "CDB CDB", "AB AB"}};
  for (const auto& [slug, layerNames, cubeLayers, mapLayers] : cases) {
    // The slug also serves as the team, so no row finds a choice stored under another team.
    SetActiveCompany(slug, slug, layerNames);
    EXPECT_EQ(AvailableLayers(LayersGroup::Cube3D) + " " + ActiveLayers(LayersGroup::Cube3D), cubeLayers) << slug;
    EXPECT_EQ(AvailableLayers(LayersGroup::Map3D) + " " + ActiveLayers(LayersGroup::Map3D), mapLayers) << slug;
  }
}

// The set drops repeated textures, so six entries mean six different icons. For one of the types
// the lookup fails and is logged, yet it must still get a texture that differs from the other
// five.
TEST_F(SceneTest, EveryObjectTypeHasOwnIcon) {
  std::set<TexturePtr> icons;
  for (const int type : {0, 1, 2, 3, 5, 9}) icons.insert(Placemarks->GetObjectIcon(static_cast<ObjectType>(type)));
  EXPECT_EQ(icons.size(), 6u);
  EXPECT_FALSE(icons.contains(nullptr));
  EXPECT_EQ(Rig.LogCount("Can't get icon for object type"), 1);
}

}  // namespace
}  // namespace plom
