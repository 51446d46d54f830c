// Random days on which a colleague changes and deletes the same objects and tags as the user, even while the user has a
// form open or sends a change. Requests and responses get lost. At the end, the server must have all changes that were
// reported as saved, unless newer ones have replaced them. The phone must show the same as the server.
#include "CaptureRig.h"
#include "GpsUtils.h"
#include "MobileInfocardController.h"
#include "PlacemarkSelector.h"
#include "TagEditingController.h"
#include "TagMenuController.h"
#include "Templates.h"

namespace plom {
namespace {

constexpr const char* OBJECTS = "/companies/acme/teams/north/sources/water/layer/";
constexpr const char* TAGS = "/api/companies/acme/teams/north/tags";

// The values of an object or tag by their names. Null if it does not exist.
using Values = std::optional<std::map<std::string, std::string>>;
constexpr const char* POSITION = "position";  // the name of the position's value
constexpr const char* ANY_VALUE = "?";        // stands for a value that the test cannot predict
constexpr const char* DELETED = "deleted";    // a value of Item::Existence

class ColleagueDayTest : public CaptureRig {
 protected:
  void RunDay(std::uint64_t seed) {
    Random = Dice(seed);
    _dayName = Format("day {0}", static_cast<int>(seed));
    for (const Item& item : _items) Delete(item);
    _items.clear();
    Rig.reset();
    std::filesystem::remove_all(Folder.Path);
    std::filesystem::create_directory(Folder.Path);
    for (int i = 0; i < 4; ++i) CreateObject();
    for (int i = 0; i < 4; ++i) CreateTag();
    Restart(Link("demo"));
    for (int i = 0; i < 12 && !HasFailure(); ++i) {
      RestoreServices();
      _itemBeingSent = nullptr;
      _isColleagueActive = true;
      Item& item = RandomItem();
      SCOPED_TRACE(Format("step {0}, {1}", i, item.Id));
      item.IsTag ? EditOrResolveTag(item) : EditOrDeleteObject(item);
      if (!HasFailure()) Wait(RandomBelow(20));
    }
    if (HasFailure()) return;
    _isColleagueActive = false;
    RestoreServices();
    Wait(120);
    for (const Item& item : _items) {
      SCOPED_TRACE("two minutes later");
      CheckServer(item);
      if (item.WasLastChangedByUser) CheckPhone(item);
    }
    WalkTo(-50);
    WalkTo(45);
    Wait(30);
    for (const Item& item : _items) CheckPhone(item);
  }

 private:
  // A value of an object or tag, as the user or the colleague has sent it to the server.
  struct SentValue {
    std::string Value;
    bool IsCertain;  // it was saved, and has replaced all earlier values
  };
  // An object or tag.
  struct Item {
    std::string Id;
    bool IsTag = false;
    std::map<std::string, std::vector<SentValue>> SentValues;  // by the value's name; the newest is the last
    std::vector<SentValue> Existence{{"", true}};              // "" or DELETED; the newest is the last
    bool WasLastChangedByUser = false;                         // true even if the server has refused the change
    std::string History;                                       // printed if a check fails
  };

  void AddToHistory(Item& item, const std::string& event) { item.History += Format("\n{0:F1} s: {1}", Now(), event); }
  std::string NewText() { return Format("{0} no. {1}", _dayName, ++_textCount); }
  Item& RandomItem() { return _items[static_cast<std::size_t>(RandomBelow(static_cast<int>(_items.size())))]; }

  // ---- what the server has ----

  std::string PathOf(const Item& item) const {
    return item.IsTag ? Format("{0}/{1}", TAGS, item.Id)
                      : Format("{0}{1}/placemarks/{2}", OBJECTS, _hydrantLayer, item.Id);
  }
  std::optional<TagViewModel> LoadTag(const Item& item) {
    const std::string search =
        Format("{0}/inradius?latitude={1}&longitude={2}&radiusInMeters=1000", TAGS, _site.Latitude, _site.Longitude);
    for (const TagViewModel& tag : FromJson<std::vector<TagViewModel>>(Server.Ask("GET", search).Body))
      if (tag.Id.Text() == item.Id) return tag;
    return {};
  }
  static std::string PositionText(double latitude, double longitude) {
    return Format("{0:F7} {1:F7}", latitude, longitude);
  }
  static std::map<std::string, std::string> ValuesOf(const TagViewModel& tag) {
    return {{"Comment", tag.Comment},
            {"Type", ToText(tag.Type)},
            {POSITION, PositionText(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude)}};
  }
  static std::map<std::string, std::string> ValuesOf(const PlacemarkFullDataViewModel& object) {
    std::map<std::string, std::string> values{{POSITION, PositionText(object.Latitude, object.Longitude)}};
    for (const char* name : {"Serial", "Owner"}) values[name] = FindIn(object.DynamicProperties, name)->value_or("");
    return values;
  }
  Values LoadSavedValues(const Item& item) {
    if (item.IsTag) {
      const auto tag = LoadTag(item);
      return tag ? Values(ValuesOf(*tag)) : Values();
    }
    const auto reply = Server.Ask("GET", "/api/companies/acme/teams/north/datasources/water/placemarks/" + item.Id);
    return reply.Status == 200 ? Values(ValuesOf(FromJson<PlacemarkFullDataViewModel>(reply.Body))) : Values();
  }

  // ---- the colleague ----

  void BeforeEachFrame() override {
    if (_isColleagueActive && RandomBelow(80) == 0) ChangeByColleague(RandomItem());
  }

  // Returns a random position near the end of the user's walk.
  GeoCoordinate RandomPosition() {
    constexpr double METRES_PER_DEGREE = 111320;
    const double north = Random.Between(0, 15), east = Random.Between(35, 55);
    return {_site.Latitude + north / METRES_PER_DEGREE,
            _site.Longitude + east / METRES_PER_DEGREE / std::cos(glm::radians(_site.Latitude)), 0};
  }
  CompanyViewModel LoadCompany() {
    return FromJson<CompanyViewModel>(Server.Ask("GET", "/api/companies/acme?teamSlug=north").Body);
  }
  void CreateObject() {
    if (_hydrantLayer.empty())
      for (const auto& entry : FromJson<std::vector<PlacemarkCreationTemplateViewModel>>(
               Server.Ask("GET", "/companies/acme/teams/north/placemarktemplates").Body))
        if (entry.FeatureLayerName == "Hydrant") _hydrantLayer = entry.FeatureLayerConfigurationId.Text();
    const GeoCoordinate position = RandomPosition();
    const NewPlacemarkCreateViewModel request{
        std::make_shared<PointDto>(NewPosition{position.Latitude, position.Longitude, 46}), {{"Serial", NewText()}}};
    const auto reply = Server.Ask("POST", Format("{0}{1}/placemarks", OBJECTS, _hydrantLayer), ToJson(request));
    _items.push_back({.Id = FromJson<ValueViewModel<std::string>>(reply.Body).Data});
    ReadInitialValues(_items.back());
  }
  void CreateTag() {
    TagCreateViewModel request;
    request.GeoLocation = RandomPosition();
    request.Comment = NewText();
    const auto tag = FromJson<TagViewModel>(Server.Ask("POST", TAGS, ToJson(request)).Body);
    _items.push_back({.Id = tag.Id.Text(), .IsTag = true});
    ReadInitialValues(_items.back());
  }
  void ReadInitialValues(Item& item) {
    const Values saved = LoadSavedValues(item);
    for (const auto& [name, value] : *saved) item.SentValues[name] = {{value, true}};
  }
  void Delete(const Item& item) {
    item.IsTag ? Server.Ask("DELETE", PathOf(item)) : Server.Ask("POST", PathOf(item) + "/deletions", "{}");
  }

  // The colleague changes or deletes the item. Does nothing if it does not exist any more.
  void ChangeByColleague(Item& item) {
    const Values valuesBefore = LoadSavedValues(item);
    if (!valuesBefore) return;
    // False while a change by the user is being sent: the server may save that change before or after this one.
    const bool isCertain = _itemBeingSent != &item;
    item.WasLastChangedByUser = false;
    const int action = RandomBelow(8);
    if (action == 0) {
      Delete(item);
      AddToHistory(item, "the colleague deletes it");
      return item.Existence.push_back({DELETED, isCertain});
    }
    const GeoCoordinate position = RandomPosition();
    const std::string path = PathOf(item);
    if (item.IsTag) {
      const TagViewModel tag = *LoadTag(item);
      TagCreateViewModel changedTag;
      changedTag.GeoLocation = action < 3 ? position : tag.GeoLocation.ToGeoCoordinate();
      changedTag.Type = action == 3 ? Random.OneOf<TagType>({TagType::Warning, TagType::Critical}) : tag.Type;
      changedTag.Comment = action > 3 ? NewText() : tag.Comment;
      Server.Ask("PUT", path, ToJson(changedTag));
    } else if (action < 3) {
      const EditPositionViewModel request{
          std::make_shared<PointDto>(NewPosition{position.Latitude, position.Longitude, 46})};
      Server.Ask("POST", path + "/position", ToJson(request));
    } else {
      const EditAttributeViewModel request{{{action < 6 ? "Owner" : "Serial", NewText()}}};
      Server.Ask("POST", path + "/attributes", ToJson(request));
    }
    const Values after = LoadSavedValues(item);
    for (const auto& [name, value] : *after)
      if (value != valuesBefore->at(name)) {
        item.SentValues[name].push_back({value, isCertain});
        AddToHistory(item,
                     Format("the colleague sets {0} to {1}{2}", name, value, isCertain ? "" : " while the user sends"));
      }
  }

  // ---- the user ----

  // Moves the user to the east or west, until the user is this many metres east of the site's origin.
  void WalkTo(float east) {
    constexpr float STEP = 0.3f;  // metres per frame
    TruePose pose = Phone->Walk->Now();
    pose.HeadingDegrees = east < pose.Position.x ? -90 : 90;
    while (std::abs(pose.Position.x - east) > STEP) {
      pose.Position.x += east < pose.Position.x ? -STEP : STEP;
      Phone->Walk->Place(pose);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }
  // After an uncertain value, the next one is uncertain, too: the server may have saved them in the other order.
  void AddSentValue(Item& item, const char* name, const std::string& value, bool isSaved) {
    std::vector<SentValue>& values = item.SentValues[name];
    values.push_back({value, isSaved && values.back().IsCertain});
  }
  // Sends a form until it closes, at most three times. Returns true if the change was saved.
  bool SendForm(Item& item, const std::string& path, const std::function<void()>& send,
                const std::function<bool()>& isOpen, const std::function<bool()>& isClosed) {
    bool isSaved = false;
    for (int tries = 0; tries < 3 && !isSaved && !HasFailure(); ++tries) {
      InjectRandomFault(path);
      ClearShownToasts();
      _itemBeingSent = &item;
      AddToHistory(item, "the user sends to " + path);
      item.WasLastChangedByUser = true;
      send();
      Rig->RunFrames(2, FRAME_SECONDS);
      EXPECT_TRUE(WaitUntil([&] { return isClosed() || isOpen(); })) << path;
      Wait(1);
      isSaved = isClosed() && !WasToastShown("SystemMessages/gone_from_record");
      AddToHistory(item, isSaved              ? "saved"
                         : isClosed()         ? "deleted meanwhile"
                         : IsOutcomeUnknown() ? "unknown outcome"
                                              : "refused");
      if (isClosed()) break;
    }
    if (isSaved) _itemBeingSent = nullptr;
    return isSaved;
  }

  // Taps the screen, then touches it again and drags by this offset in pixels.
  void TapAndDrag(const Vector2& offset) {
    const Vector2 start(200, 500);
    const std::pair<TouchPhase, Vector2> touches[] = {
        {TouchPhase::Began, start},          {TouchPhase::Ended, start},
        {TouchPhase::Began, start},          {TouchPhase::Moved, start + offset / 2.0f},
        {TouchPhase::Moved, start + offset}, {TouchPhase::Ended, start + offset}};
    for (const auto& [phase, pixel] : touches) {
      Phone->Touches->Put(0, phase, pixel);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }

  // Returns the object's placemark in the scene, or null.
  PlacemarkRefPtr FindPlacemark(const Item& item) const {
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Id == item.Id) return placemark;
    return nullptr;
  }
  // Returns the tag's marker in the scene, or null.
  TagPreviewController* FindMarker(const Item& item) const {
    for (TagPreviewController* marker : FindComponents<TagPreviewController>())
      if (marker->TagModel && marker->TagModel->Id.Text() == item.Id) return marker;
    return nullptr;
  }

  void EditOrDeleteObject(Item& item) {
    const PlacemarkRefPtr placemark = FindPlacemark(item);
    if (!placemark) return;
    using Card = MobileInfocardController;
    const auto card = [] { return FindComponent<Card>(); };
    const auto isAdjusting = [&] { return card() && card()->CurrentState() == Card::State::Adjustment; };
    SingletonOf<IPlacemarkSelector>().SelectPlacemark(placemark);
    WaitUntil([&] { return card() != nullptr; }, 10);
    Wait(1 + RandomBelow(5));
    if (!card()) return;
    if (RandomBelow(5) == 0) {
      const bool isDeleted = SendForm(
          item, "/deletions",
          [&] {
            if (card()) card()->DeletePlacemark();
          },
          [&] { return card() && card()->Preview->Object().IsActive(); }, [&] { return !card(); });
      item.Existence.push_back({DELETED, isDeleted});
    } else {
      card()->Preview->EditButton->Click();
      WaitUntil([&] { return !card() || isAdjusting(); }, 70);
      if (isAdjusting()) {
        const bool isMoved = RandomBelow(3) == 0;
        const std::string text = NewText();
        const auto& attributes = *card()->Placement->Attributes->FieldsContainer;
        isMoved ? TapAndDrag({0, 200}) : attributes.FindChild("Serial")->GetInChildren<InputField>(true)->SetText(text);
        Wait(RandomBelow(10));
        const bool isSaved = SendForm(
            item, isMoved ? "/position" : "/attributes?",
            [&] {
              if (card()) PressDone(*card()->Placement);
            },
            [&] { return card() && card()->Placement->Object().IsActive(); }, [&] { return !card(); });
        isMoved ? AddSentValue(item, POSITION, ANY_VALUE, isSaved) : AddSentValue(item, "Serial", text, isSaved);
      }
    }
    if (isAdjusting()) PressAndConfirm(*card()->CancelButton, *card()->Placement);
    Wait(1);
    if (card()) card()->CloseInfocardRequested.Invoke();
    EXPECT_TRUE(WaitUntil([&] { return !card(); })) << item.History;
  }

  void EditOrResolveTag(Item& item) {
    TagPreviewController* marker = FindMarker(item);
    if (!marker) return;
    const auto menu = [] { return FindComponent<TagMenuController>(); };
    const auto form = [] { return FindComponent<TagEditingController>(); };
    SingletonOf<SceneManager>().OnTagSelected.Invoke(marker->TagModel);
    ASSERT_TRUE(WaitUntil([&] { return menu() != nullptr; }, 10));
    Wait(1 + RandomBelow(5));
    const int action = RandomBelow(5);
    if (action == 0) return ResolveTag(item);
    const bool isMoved = action == 1;
    if (menu()) Main->TriggerEvent(isMoved ? Event::TagPlacementRequested : Event::TagUpdateRequested);
    const auto state = isMoved ? TagCreationState::PositionTranslation : TagCreationState::ContentEditing;
    const auto isOpen = [&] { return form() && form()->CurrentState() == state; };
    if (!WaitUntil(isOpen, 10)) return Main->TriggerEvent(Event::CloseTagPreviewRequested);
    Wait(1);
    const std::string text = NewText();
    const bool isCommentChanged = !isMoved && Random.Toss();
    if (isCommentChanged) form()->Content->TextNoteInputField->SetText(text);
    TagType type{};
    if (!isMoved && !isCommentChanged)
      for (const TagToggle& toggle : form()->Toggles)
        if (!toggle.Toggle->IsOn()) type = toggle.TagType;
    for (const TagToggle& toggle : form()->Toggles)
      if (!isMoved && !isCommentChanged && toggle.TagType == type) toggle.Toggle->SetOn(true);
    Wait(RandomBelow(10));
    const bool isSaved = SendForm(
        item, TAGS,
        [&] {
          if (!form()) return;
          (isMoved ? form()->PositionTranslationScreen->NextButton : form()->Content->SubmitButton)->Click();
        },
        isOpen, [&] { return !form(); });
    if (isMoved)
      AddSentValue(item, POSITION, ANY_VALUE, isSaved);
    else
      AddSentValue(item, isCommentChanged ? "Comment" : "Type", isCommentChanged ? text : ToText(type), isSaved);
    if (form()) Main->TriggerEvent(Event::CloseTagCreationRequested);
    EXPECT_TRUE(WaitUntil([&] { return !form() && Main->CurrentState() == State::Scene; }));
  }

  void ResolveTag(Item& item) {
    InjectRandomFault(TAGS);
    ClearShownToasts();
    _itemBeingSent = &item;
    AddToHistory(item, "the user resolves it");
    item.WasLastChangedByUser = true;
    SingletonOf<SceneManager>().RemoveTag(*Guid::Parse(item.Id));
    Main->TriggerEvent(Event::CloseTagPreviewRequested);
    const char *resolved = "SystemMessages/tag_resolved_message", *refused = "SystemMessages/tag_deletion_failed";
    EXPECT_TRUE(WaitUntil([&] { return WasToastShown(resolved) || WasToastShown(refused) || IsOutcomeUnknown(); }));
    AddToHistory(item, WasToastShown(resolved) ? "resolved" : WasToastShown(refused) ? "refused" : "unknown outcome");
    item.Existence.push_back({DELETED, WasToastShown(resolved)});
  }

  // ---- checks ----

  // True if the server may have this value: it is the last certain one, or a newer one.
  static bool IsPossible(const std::vector<SentValue>& sentValues, const std::string& value) {
    for (auto sent = sentValues.rbegin(); sent != sentValues.rend(); ++sent) {
      if (sent->Value == value || sent->Value == ANY_VALUE) return true;
      if (sent->IsCertain) return false;
    }
    return false;
  }
  // Compares what the server has with what was sent.
  void CheckServer(const Item& item) {
    const Values savedValues = LoadSavedValues(item);
    const bool isCertainlyDeleted = item.Existence.back().IsCertain && item.Existence.back().Value == DELETED;
    if (savedValues) {
      EXPECT_FALSE(isCertainlyDeleted) << item.Id << " exists again" << item.History;
      for (const auto& [name, value] : *savedValues)
        EXPECT_TRUE(IsPossible(item.SentValues.at(name), value))
            << item.Id << " has the old " << name << " " << value << item.History;
    } else {
      EXPECT_TRUE(IsPossible(item.Existence, DELETED)) << item.Id << " is missing" << item.History;
    }
  }
  // Compares what the phone shows with what the server has.
  void CheckPhone(const Item& item) {
    const Values savedValues = LoadSavedValues(item);
    Values shownValues;
    if (item.IsTag) {
      if (const auto* marker = FindMarker(item)) shownValues = ValuesOf(*marker->TagModel);
    } else if (const PlacemarkRefPtr placemark = FindPlacemark(item)) {
      const auto loading = AsTask(
          SingletonOf<PlacemarkApiFacade>().GetPlacemark("acme", "north", "water", placemark->PlacemarkViewModel->Id));
      RunCoroutine(loading, *Main);
      ASSERT_TRUE(WaitUntil([&] { return loading.IsCompleted(); }));
      shownValues = loading.IsFaulted() ? std::map<std::string, std::string>() : ValuesOf(*loading.Result());
      (*shownValues)[POSITION] =
          PositionText(placemark->PlacemarkViewModel->Latitude, placemark->PlacemarkViewModel->Longitude);
    }
    EXPECT_EQ(shownValues, savedValues) << item.Id << item.History << Format("\n{0:F1} s: checked", Now());
  }

  const GeoCoordinate _site{LoadCompany().DefaultLatitude, LoadCompany().DefaultLongitude};
  std::string _dayName;
  std::string _hydrantLayer;  // its id
  int _textCount = 0;
  std::vector<Item> _items;
  const Item* _itemBeingSent = nullptr;  // the server may still save a change of it that the user has sent
  bool _isColleagueActive = false;
};

TEST_F(ColleagueDayTest, SavesAndShowsTheNewestChanges) {
  RunDays([this](std::uint64_t seed) { RunDay(seed); });
}

}  // namespace
}  // namespace plom
