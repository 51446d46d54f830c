// What the user points at, what he has selected, and which layers he sees.
#include "CachedRay.h"
#include "Constants.h"
#include "SceneRig.h"

namespace plom {
namespace {

// The camera stands at x = 1 and is turned by 90 degrees, so it looks along the x axis, and a box
// 50 m ahead stands at x = 51. Every row moves the same two boxes and runs frames before the
// cursor is read.
TEST(Cursor, MeetsWhatLiesUnderTheScreensCentre) {
  TestRig rig;
  SetScreenSize(400, 800);
  const auto eye = SceneObject::Create("Eye");
  eye->SetTag("MainCamera");
  eye->Add<Camera>();
  eye->SetPosition({1, 0, 0});
  eye->SetEuler({0, 90, 0});
  const auto& cursor = eye->Add<MobileCursorState>();

  const auto pipe = SceneObject::Create("Pipe"), wall = SceneObject::Create("Wall");
  for (SceneObject* object : {pipe.Get(), wall.Get()}) object->Add<BoxCollider>();  // 1 m a side
  // The nearer box wins, unless its tag or layer says otherwise. An "Occlusion" wall blocks the
  // view without being hit itself, and the ray passes through an "Ignore Raycast" wall. Behind a
  // transparent wall at 20 m, a pipe at 24 m is preferred, but one at 26 m is not. In the last row
  // the pipe's face is at 100.5 m, beyond the cursor's reach.
  const struct {
    float Pipe, Wall;  // metres ahead
    const char* WallTag;
    const char* WallLayer;
    const char* Hit;
  } cases[]{{50, 60, "Untagged", "Default", "Pipe"},
            {50, 20, "Untagged", "Default", "Wall"},
            {50, 20, "Occlusion", "Default", ""},
            {50, 20, "Untagged", "Ignore Raycast", "Pipe"},
            {24, 20, "Untagged", TRANSPARENT_LAYER, "Pipe"},
            {26, 20, "Untagged", TRANSPARENT_LAYER, "Wall"},
            {101, 102, "Untagged", "Default", ""}};
  for (const auto& [pipeAhead, wallAhead, tag, layer, hit] : cases) {
    pipe->SetPosition({1 + pipeAhead, 0, 0});
    wall->SetPosition({1 + wallAhead, 0, 0});
    wall->SetTag(tag);
    wall->SetLayer(LayerByName(layer));
    rig.RunFrames();
    EXPECT_EQ(cursor.HitObject() ? cursor.HitObject()->Name() : "", hit);
    EXPECT_EQ(cursor.IsGazingAtObject(), *hit != 0);
    // Distances are to the centres of the boxes, so the face that is hit lies half a metre nearer:
    // 50 m ahead gives a focus point at x = 50.5. Without a hit, the focus point lies 100 m ahead.
    const float ahead = *hit ? (std::string_view(hit) == "Pipe" ? pipeAhead : wallAhead) - 0.5f : 100;
    EXPECT_NEAR(cursor.GetFocusPoint().x, 1 + ahead, 1e-3f);
  }
}

TEST(Selection, IsUndoneAndToldInOrder) {
  TestRig rig;
  std::string told;
  // Writes into the same string as the selector's listeners, so that the order between
  // highlighting and events can be checked too.
  struct TellingHighlighter : IHighlighter {
    explicit TellingHighlighter(std::string& text) : Told(text) {}
    Ref<SceneObject> HighlightObject(SceneObject& object, Colour, const std::string&) override {
      Told += "+" + object.Name() + " ";
      return {};
    }
    void UndoHighlightObject() override { Told += "undone "; }
    void HideHighlightObject() override {}
    void ShowHighlightObject() override {}
    std::string& Told;
  };
  const auto make = [&](const char* name) {
    const auto object = SceneObject::Create(name);
    auto& controller = object->Add<PlacemarkController>();
    controller.PlacemarkViewModel = std::make_shared<PlacemarkBaseDataViewModel>();
    controller.PlacemarkViewModel->Id = name;
    controller.Highlighter = std::make_shared<TellingHighlighter>(told);
    return std::make_shared<PlacemarkRef>(object, SceneObject::Create("Projection"), false, nullptr);
  };
  auto& selector = SceneObject::Create("Selector")->Add<PlacemarkSelector>();
  selector.OnPlacemarkSelected.AddListener(&selector, [&](const PlacemarkPtr& record) { told += record->Id + "! "; });
  selector.OnPlacemarkDeselected.AddListener(&selector, [&] { told += "none! "; });

  const PlacemarkRefPtr valve = make("valve"), pipe = make("pipe"), bridge = make("bridge");
  // Nothing is selected yet, so this must add nothing to the text.
  selector.DeselectPlacemark();
  selector.SelectPlacemark(valve);
  selector.SelectPlacemark(pipe);
  // A model is announced but not highlighted, so there is no "+bridge", and it does not count as
  // the current placemark. Its highlighter is still told to undo when the valve is selected next.
  selector.SelectBimModel(*bridge->PlacemarkController);
  EXPECT_EQ(selector.GetCurrentPlacemark(), nullptr);
  selector.SelectPlacemark(valve);
  // The selected object disappears before it is deselected. The listeners still hear "none!", but
  // the highlighter that went with the object is no longer called, so the text ends without
  // "undone".
  Destroy(valve->PlacemarkContainer);
  selector.DeselectPlacemark();
  EXPECT_EQ(told, "+valve valve! undone none! +pipe pipe! undone none! bridge! undone none! +valve valve! none! ");
}

class LayersTest : public ::testing::Test {
 protected:
  // Layers A to D of the names; B is off at first.
  void Open(const std::string& slug, const std::string& team, const std::array<const char*, 4>& names) {
    const auto company = std::make_shared<CompanyViewModel>();
    company->Id = *Guid::Parse("01234567-89ab-cdef-0123-456789abcdef");
    company->Slug = slug;
    company->TeamSlug = team;
    // The last value marks a layer that is off at first, which is true for B alone.
    for (std::size_t i = 0; i < names.size(); ++i) company->Layers.push_back({Ids[i], names[i], i == 1});
    Session.SetProperty("ActiveCompany", CompanyPtr(company));
    Session.SetProperty("ActiveCompanyId", company->Id);
    Session.SetProperty("ActiveTeamSlug", team);
  }
  std::string Text(const std::vector<Guid>& layers) const {
    std::string text;
    for (const Guid& layer : layers)
      text += static_cast<char>('A' + (std::find(Ids.begin(), Ids.end(), layer) - Ids.begin()));
    return text;
  }
  std::string Shown(LayersGroup group) { return Text(Layers.GetSceneLayersOptions().ActiveSceneLayers(group)); }
  std::string Offered(LayersGroup group) { return Text(Layers.GetSceneLayersOptions().SceneLayers(group)); }

  // Members are created in this order and destroyed in reverse, so the rig exists before the scene
  // objects below and outlives them.
  TestRig Rig;
  const std::array<Guid, 4> Ids{Guid::New(), Guid::New(), Guid::New(), Guid::New()};
  ExecutionContext& Session = SceneObject::Create("Session")->Add<ExecutionContext>();
  SceneLayersManager& Layers = SceneObject::Create("Layers")->Add<SceneLayersManager>();
};

TEST_F(LayersTest, EachTeamHasAChoiceOfItsOwnUntilSomebodyComesIn) {
  Open("acme", "north", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(Offered(LayersGroup::All), "ABCD");
  EXPECT_EQ(Shown(LayersGroup::All), "ACD");
  std::string told;
  Layers.OnActiveSceneLayersChanged.AddListener(
      &Layers, [&](LayersGroup, const SceneLayersOptions&, const auto& added, const auto& removed) {
        told += "+" + Text(added) + "-" + Text(removed) + " ";
      });
  // The choice was ACD, so B is added, and A and D are removed. B is given twice but told once,
  // although the stored list keeps both the order and the duplicate, as "CBB" shows below.
  Layers.SetActiveLayersForGroup(LayersGroup::All, {Ids[2], Ids[1], Ids[1]});
  EXPECT_EQ(told, "+B-AD ");
  // The choice is found again under another spelling, so upper and lower case in a team's name
  // make no difference.
  Open("acme", "NORTH", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(Shown(LayersGroup::All), "CBB");
  Layers.SetSceneLayerOptions(Session.ActiveCompanyId(), "north", {Ids[0], Ids[1]}, {Ids[0]}, LayersGroup::All);
  EXPECT_EQ(told, "+B-AD +A-CB ");
  // The options were set for the group All alone. The joined text has just its two layers, so
  // Map3D offers nothing.
  EXPECT_EQ(Offered(LayersGroup::All) + Offered(LayersGroup::Map3D), "AB");
  // This team has made no choice, so it gets the layers that are on at first. The choice of the
  // other team is still there afterwards.
  Open("acme", "south", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(Shown(LayersGroup::All), "ACD");
  Open("acme", "north", {"Water", "Gas", "Sewer", "Area"});
  EXPECT_EQ(Shown(LayersGroup::All), "A");
  Layers.ResetLayerChoices();
  EXPECT_EQ(Shown(LayersGroup::All), "ACD");
}

TEST_F(LayersTest, WhatTheOfficeGivesOrTakesChangesNoneOfTheOthers) {
  Open("acme", "north", {"Water", "Gas", "Sewer", "Area"});
  const CompanyPtr all = Session.ActiveCompany();
  const auto signInAnewWith = [&](std::string_view layers) {
    const auto company = std::make_shared<CompanyViewModel>(*all);
    // Each call starts from the full company and keeps the layers whose letters are given, so a
    // layer missing from one call can return in the next.
    std::erase_if(company->Layers, [&](const auto& layer) { return layers.find(Text({layer.Id})) == layers.npos; });
    Session.SetProperty("ActiveCompany", CompanyPtr(company));
  };
  signInAnewWith("ABC");
  Layers.SetActiveLayersForGroup(LayersGroup::All, {Ids[0], Ids[1]});
  // A is taken away and D is new. D comes with its initial state, on, while C stays off because
  // the user had left it out.
  signInAnewWith("BCD");
  EXPECT_EQ(Shown(LayersGroup::All) + " " + Offered(LayersGroup::All), "BD BCD");
  signInAnewWith("CD");
  EXPECT_EQ(Shown(LayersGroup::All), "D");
  signInAnewWith("BCD");
  EXPECT_EQ(Shown(LayersGroup::All), "D");  // the office has it off at first
  EXPECT_FALSE(Layers.AreAllLayersOff());
  Layers.SetActiveLayersForGroup(LayersGroup::All, {});
  EXPECT_TRUE(Layers.AreAllLayersOff());
  // Without layers nothing can be switched off, so this is not the same as an empty choice.
  signInAnewWith("");
  EXPECT_FALSE(Layers.AreAllLayersOff());
}

TEST_F(LayersTest, SomeCompaniesChooseTheLayersOfTheirMaps) {
  // Each text has the offered layers, a space, and the shown ones, in the order in which they are
  // offered. The first company gets the plain rule. In the second, names match in any case, C is
  // not offered, and B is shown although it is off at first. In the third, the cube and the map
  // offer different layers and share only B.
  const struct {
    const char* Slug;
    std::array<const char*, 4> Names;
    const char *Cube, *Map;  // offered and shown
  } cases[]{{"acme", {"Water", "Gas", "Sewer", "Area"}, "ABCD ACD", "ABCD ACD"},
            {"Talvenworks-com", {"area", "Electric", "Sanitary sewer", "WATER"}, "DBA DBA", "DBA DB"},
            {"dunhaven", {"Markers", "Pads", "Fracs", "Microseismic 3"}, "CDB CDB", "AB AB"}};
  for (const auto& [slug, names, cube, map] : cases) {
    Open(slug, slug, names);
    EXPECT_EQ(Offered(LayersGroup::Cube3D) + " " + Shown(LayersGroup::Cube3D), cube) << slug;
    EXPECT_EQ(Offered(LayersGroup::Map3D) + " " + Shown(LayersGroup::Map3D), map) << slug;
  }
}

TEST_F(SceneTest, EachKindOfThingHasItsIcon) {
  std::set<TexturePtr> icons;
  // The set merges equal icons, so a size of 6 means that no two types share one. One type causes
  // the log message below, but still gets an icon that is not null.
  for (const int type : {0, 1, 2, 3, 5, 9}) icons.insert(Placemarks->GetObjectIcon(static_cast<ObjectType>(type)));
  EXPECT_EQ(icons.size(), 6u);
  EXPECT_FALSE(icons.contains(nullptr));
  EXPECT_EQ(Rig.LogCount("Can't get icon for object type"), 1);
}

}  // namespace
}  // namespace plom
