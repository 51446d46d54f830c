// Random days on which a colleague changes and deletes the same objects and tags as the user, even while the user edits
// or sends them. Requests and responses get lost. At the end, the server must have all changes that were reported as
// saved, unless newer ones have replaced them. The phone must show the same as the server.
#include "CaptureRig.h"
#include "GpsUtils.h"
#include "MobileInfocardController.h"
#include "PlacemarkSelector.h"
#include "TagEditingController.h"
#include "TagMenuController.h"
#include "Templates.h"

namespace plom {
namespace {

constexpr const char* LAYERS_PATH = "/companies/acme/teams/north/sources/water/layer/";
constexpr const char* TAGS_PATH = "/api/companies/acme/teams/north/tags";

// The values of an object or tag, by their names. std::nullopt if it does not exist.
using Values = std::optional<std::map<std::string, std::string>>;
constexpr const char* POSITION_KEY = "position";  // in Values
constexpr const char* ANY_VALUE = "?";            // stands for a value that the test cannot predict
constexpr const char* DELETED = "deleted";        // in Item::ExistenceValues

class ColleagueDayTest : public CaptureRig {
 protected:
  void RunDay(std::uint64_t seed) {
    Random = Dice(seed);
    _dayName = Format("day {0}", static_cast<int>(seed));
    for (const Item& item : _items) Delete(item);
    _items.clear();
    Rig.reset();
    std::filesystem::remove_all(PhoneFolder.Path);
    std::filesystem::create_directory(PhoneFolder.Path);
    for (int i = 0; i < 4; ++i) CreateObject();
    for (int i = 0; i < 4; ++i) CreateTag();
    Restart(SignInLink("demo"));
    for (int i = 0; i < 12 && !HasFailure(); ++i) {
      ClearServerFaults();
      _itemBeingSent = nullptr;
      _isColleagueActive = true;
      Item& item = RandomItem();
      SCOPED_TRACE(Format("step {0}, {1}", i, item.Id));
      item.IsTag ? EditOrResolveTag(item) : EditOrDeleteObject(item);
      if (!HasFailure()) Wait(RandomBelow(20));
    }
    if (HasFailure()) return;
    _isColleagueActive = false;
    ClearServerFaults();
    Wait(120);
    for (const Item& item : _items) {
      SCOPED_TRACE("two minutes later");
      CheckSavedValues(item);
      if (item.WasLastChangedByUser) CheckShownValues(item);
    }
    WalkTo(-50);
    WalkTo(45);
    Wait(30);
    for (const Item& item : _items) CheckShownValues(item);
  }

 private:
  // A value that the user or the colleague has sent to the server.
  struct SentValue {
    std::string Value;
    bool ReplacesEarlierValues;  // false if the value may be unsaved, or an earlier value may be saved after it
  };
  // An object or tag.
  struct Item {
    std::string Id;
    bool IsTag = false;
    std::map<std::string, std::vector<SentValue>> SentValues;  // by the value's name; the newest is the last
    std::vector<SentValue> ExistenceValues{{"", true}};        // "" while it exists, or DELETED; the newest is the last
    bool WasLastChangedByUser = false;                         // even if the server has refused the change
    std::string History;                                       // printed if a check fails
  };

  void AddToHistory(Item& item, const std::string& event) {
    item.History += Format("\n{0:F1} s: {1}", MonotonicSeconds(), event);
  }
  std::string NewUniqueText() { return Format("{0} no. {1}", _dayName, ++_uniqueTextCount); }
  Item& RandomItem() { return _items[static_cast<std::size_t>(RandomBelow(static_cast<int>(_items.size())))]; }

  // ---- data on the server ----

  std::string UrlPathOf(const Item& item) const {
    return item.IsTag ? Format("{0}/{1}", TAGS_PATH, item.Id)
                      : Format("{0}{1}/placemarks/{2}", LAYERS_PATH, _hydrantLayerId, item.Id);
  }
  std::optional<TagViewModel> LoadTag(const Item& item) {
    const std::string searchPath = Format("{0}/inradius?latitude={1}&longitude={2}&radiusInMeters=1000", TAGS_PATH,
                                          _siteOrigin.Latitude, _siteOrigin.Longitude);
    for (const TagViewModel& tag :
         FromJson<std::vector<TagViewModel>>(Server.SendColleagueRequest("GET", searchPath).Body))
      if (tag.Id.Text() == item.Id) return tag;
    return {};
  }
  static std::string PositionText(double latitude, double longitude) {
    return Format("{0:F7} {1:F7}", latitude, longitude);
  }
  static std::map<std::string, std::string> ValuesOf(const TagViewModel& tag) {
    return {{"Comment", tag.Comment},
            {"Type", ToText(tag.Type)},
            {POSITION_KEY, PositionText(tag.GeoLocation.Latitude, tag.GeoLocation.Longitude)}};
  }
  static std::map<std::string, std::string> ValuesOf(const PlacemarkFullDataViewModel& object) {
    std::map<std::string, std::string> values{{POSITION_KEY, PositionText(object.Latitude, object.Longitude)}};
    for (const char* valueName : {"Serial", "Owner"})
      values[valueName] = FindIn(object.DynamicProperties, valueName)->value_or("");
    return values;
  }
  Values LoadSavedValues(const Item& item) {
    if (item.IsTag) {
      const auto tag = LoadTag(item);
      return tag ? Values(ValuesOf(*tag)) : Values();
    }
    const auto reply =
        Server.SendColleagueRequest("GET", "/api/companies/acme/teams/north/datasources/water/placemarks/" + item.Id);
    return reply.Status == 200 ? Values(ValuesOf(FromJson<PlacemarkFullDataViewModel>(reply.Body))) : Values();
  }

  // ---- the colleague ----

  void BeforeEachFrame() override {
    if (_isColleagueActive && RandomBelow(80) == 0) ChangeAsColleague(RandomItem());
  }

  // Returns a random position near the end of the walk, where the user will be.
  GeoCoordinate RandomPosition() {
    constexpr double METRES_PER_DEGREE = 111320;
    const double north = Random.Between(0, 15), east = Random.Between(35, 55);
    return {_siteOrigin.Latitude + north / METRES_PER_DEGREE,
            _siteOrigin.Longitude + east / METRES_PER_DEGREE / std::cos(glm::radians(_siteOrigin.Latitude)), 0};
  }
  CompanyViewModel LoadCompany() {
    return FromJson<CompanyViewModel>(Server.SendColleagueRequest("GET", "/api/companies/acme?teamSlug=north").Body);
  }
  void CreateObject() {
    if (_hydrantLayerId.empty())
      for (const auto& objectTemplate : FromJson<std::vector<PlacemarkCreationTemplateViewModel>>(
               Server.SendColleagueRequest("GET", "/companies/acme/teams/north/placemarktemplates").Body))
        if (objectTemplate.FeatureLayerName == "Hydrant")
          _hydrantLayerId = objectTemplate.FeatureLayerConfigurationId.Text();
    const GeoCoordinate position = RandomPosition();
    const NewPlacemarkCreateViewModel request{
        std::make_shared<PointDto>(NewPosition{position.Latitude, position.Longitude, 46}),
        {{"Serial", NewUniqueText()}}};
    const auto reply =
        Server.SendColleagueRequest("POST", Format("{0}{1}/placemarks", LAYERS_PATH, _hydrantLayerId), ToJson(request));
    _items.push_back({.Id = FromJson<ValueViewModel<std::string>>(reply.Body).Data});
    StoreInitialValues(_items.back());
  }
  void CreateTag() {
    TagCreateViewModel request;
    request.GeoLocation = RandomPosition();
    request.Comment = NewUniqueText();
    const auto tag = FromJson<TagViewModel>(Server.SendColleagueRequest("POST", TAGS_PATH, ToJson(request)).Body);
    _items.push_back({.Id = tag.Id.Text(), .IsTag = true});
    StoreInitialValues(_items.back());
  }
  void StoreInitialValues(Item& item) {
    const Values savedValues = LoadSavedValues(item);
    for (const auto& [valueName, value] : *savedValues) item.SentValues[valueName] = {{value, true}};
  }
  void Delete(const Item& item) {
    item.IsTag ? Server.SendColleagueRequest("DELETE", UrlPathOf(item))
               : Server.SendColleagueRequest("POST", UrlPathOf(item) + "/deletions", "{}");
  }

  // Changes or deletes the item as the colleague. Does nothing if it does not exist any more.
  void ChangeAsColleague(Item& item) {
    const Values valuesBefore = LoadSavedValues(item);
    if (!valuesBefore) return;
    // While the user's change is being sent, the server may save it before or after the colleague's change.
    const bool replacesEarlierValues = _itemBeingSent != &item;
    item.WasLastChangedByUser = false;
    const int changeKind = RandomBelow(8);
    if (changeKind == 0) {
      Delete(item);
      AddToHistory(item, "the colleague deletes it");
      return item.ExistenceValues.push_back({DELETED, replacesEarlierValues});
    }
    const GeoCoordinate position = RandomPosition();
    const std::string path = UrlPathOf(item);
    if (item.IsTag) {
      const TagViewModel tag = *LoadTag(item);
      TagCreateViewModel changedTag;
      changedTag.GeoLocation = changeKind < 3 ? position : tag.GeoLocation.ToGeoCoordinate();
      changedTag.Type = changeKind == 3 ? Random.OneOf<TagType>({TagType::Warning, TagType::Critical}) : tag.Type;
      changedTag.Comment = changeKind > 3 ? NewUniqueText() : tag.Comment;
      Server.SendColleagueRequest("PUT", path, ToJson(changedTag));
    } else if (changeKind < 3) {
      const EditPositionViewModel request{
          std::make_shared<PointDto>(NewPosition{position.Latitude, position.Longitude, 46})};
      Server.SendColleagueRequest("POST", path + "/position", ToJson(request));
    } else {
      const EditAttributeViewModel request{{{changeKind < 6 ? "Owner" : "Serial", NewUniqueText()}}};
      Server.SendColleagueRequest("POST", path + "/attributes", ToJson(request));
    }
    const Values valuesAfter = LoadSavedValues(item);
    for (const auto& [valueName, value] : *valuesAfter)
      if (value != valuesBefore->at(valueName)) {
        item.SentValues[valueName].push_back({value, replacesEarlierValues});
        AddToHistory(item, Format("the colleague sets {0} to {1}{2}", valueName, value,
                                  replacesEarlierValues ? "" : " while the user sends"));
      }
  }

  // ---- the user ----

  // Moves the user to this position, in metres east of the site's origin.
  void WalkTo(float east) {
    constexpr float STEP_LENGTH = 0.3f;  // metres per frame
    TruePose pose = Phone->Walk->CurrentPose();
    pose.HeadingDegrees = east < pose.Position.x ? -90 : 90;
    while (std::abs(pose.Position.x - east) > STEP_LENGTH) {
      pose.Position.x += east < pose.Position.x ? -STEP_LENGTH : STEP_LENGTH;
      Phone->Walk->PlacePhone(pose);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }
  // Stores a value that the user has sent. If the server may not have saved the previous value yet, the previous value
  // may still replace the new one.
  void AddSentValue(Item& item, const char* valueName, const std::string& value, bool isChangeSaved) {
    std::vector<SentValue>& values = item.SentValues[valueName];
    values.push_back({value, isChangeSaved && values.back().ReplacesEarlierValues});
  }
  // Sends a form until it closes, at most three times. Returns true if the change was saved.
  bool SendForm(Item& item, const std::string& path, const std::function<void()>& send,
                const std::function<bool()>& isFormOpen, const std::function<bool()>& isFormClosed) {
    bool isChangeSaved = false;
    for (int attempt = 0; attempt < 3 && !isChangeSaved && !HasFailure(); ++attempt) {
      InjectRandomFault(path);
      ClearShownToasts();
      _itemBeingSent = &item;
      AddToHistory(item, "the user sends to " + path);
      item.WasLastChangedByUser = true;
      send();
      Rig->RunFrames(2, FRAME_SECONDS);
      EXPECT_TRUE(WaitUntil([&] { return isFormClosed() || isFormOpen(); })) << path;
      Wait(1);
      isChangeSaved = isFormClosed() && !WasToastShown("SystemMessages/gone_from_record");
      AddToHistory(item, isChangeSaved               ? "saved"
                         : isFormClosed()            ? "deleted meanwhile"
                         : IsRequestOutcomeUnknown() ? "unknown outcome"
                                                     : "refused");
      if (isFormClosed()) break;
    }
    if (isChangeSaved) _itemBeingSent = nullptr;
    return isChangeSaved;
  }

  // Taps the screen. Then touches it again and drags by this offset, in pixels.
  void TapAndDrag(const Vector2& offset) {
    const Vector2 startPixel(200, 500);
    const std::pair<TouchPhase, Vector2> touches[] = {
        {TouchPhase::Began, startPixel},          {TouchPhase::Ended, startPixel},
        {TouchPhase::Began, startPixel},          {TouchPhase::Moved, startPixel + offset / 2.0f},
        {TouchPhase::Moved, startPixel + offset}, {TouchPhase::Ended, startPixel + offset}};
    for (const auto& [touchPhase, pixel] : touches) {
      Phone->Touches->AddTouch(0, touchPhase, pixel);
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
  TagPreviewController* FindTagMarker(const Item& item) const {
    for (TagPreviewController* marker : FindComponents<TagPreviewController>())
      if (marker->TagModel && marker->TagModel->Id.Text() == item.Id) return marker;
    return nullptr;
  }

  void EditOrDeleteObject(Item& item) {
    const PlacemarkRefPtr placemark = FindPlacemark(item);
    if (!placemark) return;
    using Card = MobileInfocardController;
    const auto findInfoCard = [] { return FindComponent<Card>(); };
    const auto isEditFormOpen = [&] {
      return findInfoCard() && findInfoCard()->CurrentState() == Card::State::Adjustment;
    };
    SingletonOf<IPlacemarkSelector>().SelectPlacemark(placemark);
    WaitUntil([&] { return findInfoCard() != nullptr; }, 10);
    Wait(1 + RandomBelow(5));
    if (!findInfoCard()) return;
    if (RandomBelow(5) == 0) {
      const bool isDeleted = SendForm(
          item, "/deletions",
          [&] {
            if (findInfoCard()) findInfoCard()->DeletePlacemark();
          },
          [&] { return findInfoCard() && findInfoCard()->RecordSheet->Object().IsActive(); },
          [&] { return !findInfoCard(); });
      item.ExistenceValues.push_back({DELETED, isDeleted});
    } else {
      findInfoCard()->RecordSheet->EditButton->Click();
      WaitUntil([&] { return !findInfoCard() || isEditFormOpen(); }, 70);
      if (isEditFormOpen()) {
        const bool isPositionChanged = RandomBelow(3) == 0;
        const std::string newSerial = NewUniqueText();
        const auto& attributeFields = *findInfoCard()->ObjectForm->Attributes->FieldsContainer;
        isPositionChanged ? TapAndDrag({0, 200})
                          : attributeFields.FindChild("Serial")->GetInChildren<InputField>(true)->SetText(newSerial);
        Wait(RandomBelow(10));
        const bool isChangeSaved = SendForm(
            item, isPositionChanged ? "/position" : "/attributes?",
            [&] {
              if (findInfoCard()) PressDoneAndConfirm(*findInfoCard()->ObjectForm);
            },
            [&] { return findInfoCard() && findInfoCard()->ObjectForm->Object().IsActive(); },
            [&] { return !findInfoCard(); });
        isPositionChanged ? AddSentValue(item, POSITION_KEY, ANY_VALUE, isChangeSaved)
                          : AddSentValue(item, "Serial", newSerial, isChangeSaved);
      }
    }
    if (isEditFormOpen()) PressAndConfirm(*findInfoCard()->CancelButton, *findInfoCard()->ObjectForm);
    Wait(1);
    if (findInfoCard()) findInfoCard()->CloseInfocardRequested.Invoke();
    EXPECT_TRUE(WaitUntil([&] { return !findInfoCard(); })) << item.History;
  }

  void EditOrResolveTag(Item& item) {
    TagPreviewController* marker = FindTagMarker(item);
    if (!marker) return;
    const auto findTagMenu = [] { return FindComponent<TagMenuController>(); };
    const auto findTagForm = [] { return FindComponent<TagEditingController>(); };
    SingletonOf<SceneManager>().OnTagSelected.Invoke(marker->TagModel);
    ASSERT_TRUE(WaitUntil([&] { return findTagMenu() != nullptr; }, 10));
    Wait(1 + RandomBelow(5));
    const int editKind = RandomBelow(5);
    if (editKind == 0) return ResolveTag(item);
    const bool isPositionChanged = editKind == 1;
    if (findTagMenu())
      MainScene->TriggerEvent(isPositionChanged ? Event::TagPlacementRequested : Event::TagUpdateRequested);
    const auto formState = isPositionChanged ? TagCreationState::PositionTranslation : TagCreationState::ContentEditing;
    const auto isFormOpen = [&] { return findTagForm() && findTagForm()->CurrentState() == formState; };
    if (!WaitUntil(isFormOpen, 10)) return MainScene->TriggerEvent(Event::CloseTagPreviewRequested);
    Wait(1);
    const std::string newComment = NewUniqueText();
    const bool isCommentChanged = !isPositionChanged && Random.TossCoin();
    if (isCommentChanged) findTagForm()->Content->TextNoteInputField->SetText(newComment);
    TagType newType{};
    if (!isPositionChanged && !isCommentChanged)
      for (const TagToggle& toggle : findTagForm()->Toggles)
        if (!toggle.Toggle->IsOn()) newType = toggle.TagType;
    for (const TagToggle& toggle : findTagForm()->Toggles)
      if (!isPositionChanged && !isCommentChanged && toggle.TagType == newType) toggle.Toggle->SetOn(true);
    Wait(RandomBelow(10));
    const bool isChangeSaved = SendForm(
        item, TAGS_PATH,
        [&] {
          if (!findTagForm()) return;
          (isPositionChanged ? findTagForm()->PositionTranslationScreen->NextButton
                             : findTagForm()->Content->SubmitButton)
              ->Click();
        },
        isFormOpen, [&] { return !findTagForm(); });
    if (isPositionChanged)
      AddSentValue(item, POSITION_KEY, ANY_VALUE, isChangeSaved);
    else
      AddSentValue(item, isCommentChanged ? "Comment" : "Type", isCommentChanged ? newComment : ToText(newType),
                   isChangeSaved);
    if (findTagForm()) MainScene->TriggerEvent(Event::CloseTagCreationRequested);
    EXPECT_TRUE(WaitUntil([&] { return !findTagForm() && MainScene->CurrentState() == State::Scene; }));
  }

  void ResolveTag(Item& item) {
    InjectRandomFault(TAGS_PATH);
    ClearShownToasts();
    _itemBeingSent = &item;
    AddToHistory(item, "the user resolves it");
    item.WasLastChangedByUser = true;
    SingletonOf<SceneManager>().RemoveTag(*Guid::Parse(item.Id));
    MainScene->TriggerEvent(Event::CloseTagPreviewRequested);
    const char *resolvedKey = "SystemMessages/tag_resolved_message", *refusedKey = "SystemMessages/tag_deletion_failed";
    EXPECT_TRUE(WaitUntil(
        [&] { return WasToastShown(resolvedKey) || WasToastShown(refusedKey) || IsRequestOutcomeUnknown(); }));
    AddToHistory(item, WasToastShown(resolvedKey)  ? "resolved"
                       : WasToastShown(refusedKey) ? "refused"
                                                   : "unknown outcome");
    item.ExistenceValues.push_back({DELETED, WasToastShown(resolvedKey)});
  }

  // ---- checks ----

  // True if this value was sent, and no later value has certainly replaced it.
  static bool IsPossibleValue(const std::vector<SentValue>& sentValues, const std::string& value) {
    for (auto sentValue = sentValues.rbegin(); sentValue != sentValues.rend(); ++sentValue) {
      if (sentValue->Value == value || sentValue->Value == ANY_VALUE) return true;
      if (sentValue->ReplacesEarlierValues) return false;
    }
    return false;
  }
  // Checks that the server has lost no saved change: it must have the last certainly saved values, or newer ones.
  void CheckSavedValues(const Item& item) {
    const Values savedValues = LoadSavedValues(item);
    const bool isCertainlyDeleted =
        item.ExistenceValues.back().ReplacesEarlierValues && item.ExistenceValues.back().Value == DELETED;
    if (savedValues) {
      EXPECT_FALSE(isCertainlyDeleted) << item.Id << " exists again" << item.History;
      for (const auto& [valueName, value] : *savedValues)
        EXPECT_TRUE(IsPossibleValue(item.SentValues.at(valueName), value))
            << item.Id << " has the old " << valueName << " " << value << item.History;
    } else {
      EXPECT_TRUE(IsPossibleValue(item.ExistenceValues, DELETED)) << item.Id << " is missing" << item.History;
    }
  }
  // Checks that the phone shows the same values as the server has.
  void CheckShownValues(const Item& item) {
    const Values savedValues = LoadSavedValues(item);
    Values shownValues;
    if (item.IsTag) {
      if (const auto* marker = FindTagMarker(item)) shownValues = ValuesOf(*marker->TagModel);
    } else if (const PlacemarkRefPtr placemark = FindPlacemark(item)) {
      const auto loadingTask = AsTask(
          SingletonOf<PlacemarkApiFacade>().GetPlacemark("acme", "north", "water", placemark->PlacemarkViewModel->Id));
      RunCoroutine(loadingTask, *MainScene);
      ASSERT_TRUE(WaitUntil([&] { return loadingTask.IsCompleted(); }));
      shownValues = loadingTask.IsFaulted() ? std::map<std::string, std::string>() : ValuesOf(*loadingTask.Result());
      (*shownValues)[POSITION_KEY] =
          PositionText(placemark->PlacemarkViewModel->Latitude, placemark->PlacemarkViewModel->Longitude);
    }
    EXPECT_EQ(shownValues, savedValues) << item.Id << item.History << Format("\n{0:F1} s: checked", MonotonicSeconds());
  }

  const GeoCoordinate _siteOrigin{LoadCompany().DefaultLatitude, LoadCompany().DefaultLongitude};
  std::string _dayName;
  std::string _hydrantLayerId;
  int _uniqueTextCount = 0;
  std::vector<Item> _items;
  const Item* _itemBeingSent = nullptr;  // the server may still save the user's last change of this item
  bool _isColleagueActive = false;
};

TEST_F(ColleagueDayTest, SavesAndShowsTheNewestChanges) {
  RunForSeeds([this](std::uint64_t seed) { RunDay(seed); });
}

}  // namespace
}  // namespace plom
