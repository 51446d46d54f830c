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
constexpr const char* DELETED = "deleted";        // in Record::ExistenceValues

// Keeps a journal for each record: the values sent by either side, and whether each one certainly
// replaces those before it. The checks compare the server with this journal instead of one
// expected value, because a lost response leaves several outcomes possible.
class ColleagueDayTest : public CaptureRig {
 protected:
  // Plays one day. The records are created before the application starts. A failed check ends the
  // day early, and the final checks are then skipped, because the record may have been left in the
  // middle of a step.
  void RunDay(std::uint64_t seed) {
    // Must come before the records are created: their random positions already draw from this
    // generator, so the seed also determines them.
    Random = Dice(seed);
    _dayName = Format("day {0}", static_cast<int>(seed));
    // The server keeps its data from one day to the next, so the records of the previous day are
    // removed here. Some may be gone already; the replies are not checked.
    for (const Record& record : _records) Delete(record);
    _records.clear();
    // The application must end before its folder is removed, or it would still be running on the
    // deleted data.
    Rig.reset();
    std::filesystem::remove_all(PhoneFolder.Path);
    std::filesystem::create_directory(PhoneFolder.Path);
    for (int i = 0; i < 4; ++i) CreateObject();
    for (int i = 0; i < 4; ++i) CreateTag();
    Restart(SignInLink("demo"));
    for (int i = 0; i < 12 && !HasFailure(); ++i) {
      ClearServerFaults();
      // After a send that was not confirmed, the pointer stays set for the rest of that step,
      // including the wait at its end. It is reset only here, after ClearServerFaults() has ended
      // any delay.
      _recordBeingSent = nullptr;
      _isColleagueActive = true;
      Record& record = RandomRecord();
      SCOPED_TRACE(Format("step {0}, {1}", i, record.Id));
      record.IsTag ? EditOrResolveTag(record) : EditOrDeleteObject(record);
      if (!HasFailure()) Wait(RandomBelow(20));
    }
    if (HasFailure()) return;
    // The colleague must be silent before the final wait. A change during the checks could fall
    // between loading the saved values and comparing them.
    _isColleagueActive = false;
    ClearServerFaults();
    Wait(120);
    for (const Record& record : _records) {
      SCOPED_TRACE("two minutes later");
      CheckSavedValues(record);
      // Records that the colleague changed last are compared with the phone only after the walk
      // below. The user's own changes must be visible without it.
      if (record.WasLastChangedByUser) CheckShownValues(record);
    }
    // Walks away from the records, which the colleague places 35 to 55 m east of the origin, and
    // then back to them. The 95 m between the two targets take about 32 s of virtual time.
    WalkTo(-50);
    WalkTo(45);
    Wait(30);
    for (const Record& record : _records) CheckShownValues(record);
  }

 private:
  // A value that the user or the colleague has sent to the server.
  struct SentValue {
    std::string Value;
    bool ReplacesEarlierValues;  // false if the value may be unsaved, or an earlier value may be saved after it
  };
  // An object or tag.
  struct Record {
    std::string Id;
    bool IsTag = false;
    std::map<std::string, std::vector<SentValue>> SentValues;  // by the value's name; the newest is the last
    std::vector<SentValue> ExistenceValues{{"", true}};        // "" while it exists, or DELETED; the newest is the last
    bool WasLastChangedByUser = false;                         // even if the server has refused the change
    std::string History;                                       // printed if a check fails
  };

  void AddToHistory(Record& record, const std::string& event) {
    record.History += Format("\n{0:F1} s: {1}", MonotonicSeconds(), event);
  }
  std::string NewUniqueText() { return Format("{0} no. {1}", _dayName, ++_uniqueTextCount); }
  Record& RandomRecord() { return _records[static_cast<std::size_t>(RandomBelow(static_cast<int>(_records.size())))]; }

  // ---- data on the server ----

  std::string UrlPathOf(const Record& record) const {
    return record.IsTag ? Format("{0}/{1}", TAGS_PATH, record.Id)
                        : Format("{0}{1}/placemarks/{2}", LAYERS_PATH, _hydrantLayerId, record.Id);
  }
  // Searches the tags within 1000 m of the origin and picks the one with this id. A tag outside
  // that circle would count as deleted, so test positions must stay well inside it.
  std::optional<TagViewModel> LoadTag(const Record& record) {
    const std::string searchPath = Format("{0}/inradius?latitude={1}&longitude={2}&radiusInMeters=1000", TAGS_PATH,
                                          _siteOrigin.Latitude, _siteOrigin.Longitude);
    for (const TagViewModel& tag :
         FromJson<std::vector<TagViewModel>>(Server.SendColleagueRequest("GET", searchPath).Body))
      if (tag.Id.Text() == record.Id) return tag;
    return {};
  }
  // Rounds to seven decimals, about 1 cm in latitude, so that positions can be compared as texts.
  // Both the server's values and the phone's must go through this method, or equal positions could
  // look different.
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
    // A null value becomes an empty text. An unset Owner is thus equal on the phone and the
    // server, and the colleague's first Owner counts as a change from "".
    for (const char* valueName : {"Serial", "Owner"})
      values[valueName] = FindByKey(object.DynamicProperties, valueName)->value_or("");
    return values;
  }
  // Asks the server as the colleague, so the result does not depend on the phone's state or on its
  // pending requests. For an object, any status other than 200 counts as "does not exist".
  Values LoadSavedValues(const Record& record) {
    if (record.IsTag) {
      const auto tag = LoadTag(record);
      return tag ? Values(ValuesOf(*tag)) : Values();
    }
    const auto reply =
        Server.SendColleagueRequest("GET", "/api/companies/acme/teams/north/datasources/water/placemarks/" + record.Id);
    return reply.Status == 200 ? Values(ValuesOf(FromJson<PlacemarkFullDataViewModel>(reply.Body))) : Values();
  }

  // ---- the colleague ----

  void BeforeEachFrame() override {
    // With frames of 0.1 s, a chance of 1 in 80 means a change about every 8 s. It can happen
    // inside any WaitUntil() or Wait(), so the user's steps must look up cards, forms and markers
    // again after waiting. Frames run directly with Rig->RunFrames() never trigger it.
    if (_isColleagueActive && RandomBelow(80) == 0) ChangeAsColleague(RandomRecord());
  }

  // Returns a random position near the end of the walk, where the user will be.
  GeoCoordinate RandomPosition() {
    constexpr double METRES_PER_DEGREE = 111320;
    // A degree of longitude shrinks with the cosine of the latitude, hence the division below. At
    // 60 degrees the cosine is 0.5, so 40 m east need as many degrees as 80 m would at the
    // equator.
    const double north = Random.Between(0, 15), east = Random.Between(35, 55);
    return {_siteOrigin.Latitude + north / METRES_PER_DEGREE,
            _siteOrigin.Longitude + east / METRES_PER_DEGREE / std::cos(glm::radians(_siteOrigin.Latitude)), 0};
  }
  CompanyViewModel LoadCompany() {
    return FromJson<CompanyViewModel>(Server.SendColleagueRequest("GET", "/api/companies/acme?teamSlug=north").Body);
  }
  void CreateObject() {
    // The layer's id is looked up for the first object only and then kept, also for later days.
    // UrlPathOf() needs it for objects, so no object URL may be built before this.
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
    _records.push_back({.Id = FromJson<ValueViewModel<std::string>>(reply.Body).Data});
    StoreInitialValues(_records.back());
  }
  void CreateTag() {
    TagCreateViewModel request;
    request.GeoLocation = RandomPosition();
    request.Comment = NewUniqueText();
    const auto tag = FromJson<TagViewModel>(Server.SendColleagueRequest("POST", TAGS_PATH, ToJson(request)).Body);
    _records.push_back({.Id = tag.Id.Text(), .IsTag = true});
    StoreInitialValues(_records.back());
  }
  // Reads the values back from the server instead of copying the request, so that defaults and
  // rounding by the server are included. The entries are certain. Later code relies on there being
  // one for each value name: AddSentValue() reads the last entry, and CheckSavedValues() uses
  // at(). The record must exist.
  void StoreInitialValues(Record& record) {
    const Values savedValues = LoadSavedValues(record);
    for (const auto& [valueName, value] : *savedValues) record.SentValues[valueName] = {{value, true}};
  }
  void Delete(const Record& record) {
    record.IsTag ? Server.SendColleagueRequest("DELETE", UrlPathOf(record))
                 : Server.SendColleagueRequest("POST", UrlPathOf(record) + "/deletions", "{}");
  }

  // Changes or deletes the record as the colleague. Does nothing if it does not exist any more.
  void ChangeAsColleague(Record& record) {
    const Values valuesBefore = LoadSavedValues(record);
    if (!valuesBefore) return;
    // While the user's change is being sent, the server may save it before or after the colleague's change.
    const bool replacesEarlierValues = _recordBeingSent != &record;
    record.WasLastChangedByUser = false;
    // 0 deletes the record, and 1 or 2 moves it. For a tag, 3 changes the type and 4 to 7 the
    // comment. For an object, 3 to 5 set Owner, and 6 or 7 set Serial, which the user edits too.
    const int changeKind = RandomBelow(8);
    if (changeKind == 0) {
      Delete(record);
      AddToHistory(record, "the colleague deletes it");
      return record.ExistenceValues.push_back({DELETED, replacesEarlierValues});
    }
    const GeoCoordinate changedPosition = RandomPosition();
    const std::string urlPath = UrlPathOf(record);
    if (record.IsTag) {
      // The request carries position, type and comment together, so the two that do not change are
      // copied from the tag as it is on the server now. Older copies would undo a change by the
      // user.
      const TagViewModel tag = *LoadTag(record);
      TagCreateViewModel changedTag;
      changedTag.GeoLocation = changeKind < 3 ? changedPosition : tag.GeoLocation.ToGeoCoordinate();
      changedTag.Type = changeKind == 3 ? Random.OneOf<TagType>({TagType::Warning, TagType::Critical}) : tag.Type;
      changedTag.Comment = changeKind > 3 ? NewUniqueText() : tag.Comment;
      Server.SendColleagueRequest("PUT", urlPath, ToJson(changedTag));
    } else if (changeKind < 3) {
      const EditPositionViewModel request{
          std::make_shared<PointDto>(NewPosition{changedPosition.Latitude, changedPosition.Longitude, 46})};
      Server.SendColleagueRequest("POST", urlPath + "/position", ToJson(request));
    } else {
      const EditAttributeViewModel request{{{changeKind < 6 ? "Owner" : "Serial", NewUniqueText()}}};
      Server.SendColleagueRequest("POST", urlPath + "/attributes", ToJson(request));
    }
    // Only values that really differ are added to the journal. If the random type equals the
    // current one, for example, nothing is recorded, and the user's earlier value remains the
    // newest.
    const Values valuesAfter = LoadSavedValues(record);
    for (const auto& [valueName, value] : *valuesAfter)
      if (value != valuesBefore->at(valueName)) {
        record.SentValues[valueName].push_back({value, replacesEarlierValues});
        AddToHistory(record, Format("the colleague sets {0} to {1}{2}", valueName, value,
                                    replacesEarlierValues ? "" : " while the user sends"));
      }
  }

  // ---- the user ----

  // Moves the user to this position, in metres east of the site's origin.
  void WalkTo(float east) {
    // At 0.1 s per frame this is 3 m/s. The loop ends within one step of the target; with a
    // smaller tolerance the phone could step back and forth over it forever.
    constexpr float METRES_PER_FRAME = 0.3f;
    TruePose pose = Phone->Walk->CurrentPose();
    pose.HeadingDegrees = east < pose.Position.x ? -90 : 90;
    while (std::abs(pose.Position.x - east) > METRES_PER_FRAME) {
      pose.Position.x += east < pose.Position.x ? -METRES_PER_FRAME : METRES_PER_FRAME;
      Phone->Walk->PlacePhone(pose);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }
  // Stores a value that the user has sent. ReplacesEarlierValues is false if the value or an earlier one may be
  // unsaved: the server may then save the earlier value last.
  void AddSentValue(Record& record, const char* valueName, const std::string& value, bool isChangeSaved) {
    // Call this after the sending has ended. A change that the colleague made meanwhile is then
    // the last entry and uncertain, which makes the user's value uncertain too, even if it was
    // reported as saved. Example: after {A, true}, an unconfirmed B gives {B, false}, and a saved
    // C gives {C, false}, because B may still arrive after C. All three remain possible until the
    // colleague makes a certain change.
    std::vector<SentValue>& values = record.SentValues[valueName];
    values.push_back({value, isChangeSaved && values.back().ReplacesEarlierValues});
  }
  // Sends a form until it closes, at most three times. Returns true if the change was saved.
  bool SendForm(Record& record, const std::string& path, const std::function<void()>& send,
                const std::function<bool()>& isFormOpen, const std::function<bool()>& isFormClosed) {
    bool isChangeSaved = false;
    for (int attempt = 0; attempt < 3 && !isChangeSaved && !HasFailure(); ++attempt) {
      InjectRandomFault(path);
      ClearShownToasts();
      // Set before sending, so that changes by the colleague during the waits below are marked as
      // uncertain in order.
      _recordBeingSent = &record;
      AddToHistory(record, "the user sends to " + path);
      record.WasLastChangedByUser = true;
      send();
      // The form is still open right after the click. Without these frames, the wait below could
      // end at once, before the application has reacted.
      Rig->RunFrames(2, FRAME_SECONDS);
      EXPECT_TRUE(WaitUntil([&] { return isFormClosed() || isFormOpen(); })) << path;
      // Toasts are collected only while WaitUntil() runs frames. This second lets a message that
      // appears just after the form closes still count in the decision below.
      Wait(1);
      // A closed form alone does not prove a save: it also closes when the record turns out to be
      // deleted. Only the toast tells the two apart.
      isChangeSaved = isFormClosed() && !WasToastShown("SystemMessages/gone_from_record");
      AddToHistory(record, isChangeSaved               ? "saved"
                           : isFormClosed()            ? "deleted meanwhile"
                           : IsRequestOutcomeUnknown() ? "unknown outcome"
                                                       : "refused");
      if (isFormClosed()) break;
    }
    // If the change was not confirmed, the server may still save it later, so the record stays
    // marked until the next step begins.
    if (isChangeSaved) _recordBeingSent = nullptr;
    return isChangeSaved;
  }

  // Taps the screen. Then touches it again and drags by this offset, in pixels.
  void TapAndDrag(const Vector2& offset) {
    const Vector2 startPixel(200, 500);
    const std::pair<TouchPhase, Vector2> touches[] = {
        {TouchPhase::Began, startPixel},          {TouchPhase::Ended, startPixel},
        {TouchPhase::Began, startPixel},          {TouchPhase::Moved, startPixel + offset / 2.0f},
        {TouchPhase::Moved, startPixel + offset}, {TouchPhase::Ended, startPixel + offset}};
    // Each touch gets its own frame, so that no phase is merged with the next. With an offset of
    // {0, 200}, the finger goes down at y = 500, moves to 600 and 700, and is lifted there.
    for (const auto& [touchPhase, pixel] : touches) {
      Phone->Touches->AddTouch(0, touchPhase, pixel);
      Rig->RunFrames(1, FRAME_SECONDS);
    }
  }

  // Returns the object's placemark in the scene, or null.
  PlacemarkRefPtr FindPlacemark(const Record& record) const {
    for (const PlacemarkRefPtr& placemark : SingletonOf<PlacemarksManager>().GetAllPlacemasks())
      if (placemark->PlacemarkViewModel->Id == record.Id) return placemark;
    return nullptr;
  }
  // Returns the tag's marker in the scene, or null.
  TagPreviewController* FindTagMarker(const Record& record) const {
    for (TagPreviewController* marker : FindComponents<TagPreviewController>())
      if (marker->TagModel && marker->TagModel->Id.Text() == record.Id) return marker;
    return nullptr;
  }

  // Opens the object's card, then deletes the object (1 in 5) or edits its position (1 in 3 of the
  // edits) or its Serial. Does nothing if the object is not in the scene, for instance because it
  // was deleted.
  void EditOrDeleteObject(Record& record) {
    const PlacemarkRefPtr placemark = FindPlacemark(record);
    if (!placemark) return;
    using Card = MobileInfocardController;
    // Looks for the card again on each call. It can disappear in any frame, so a stored pointer
    // could dangle.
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
          record, "/deletions",
          [&] {
            if (findInfoCard()) findInfoCard()->DeletePlacemark();
          },
          [&] { return findInfoCard() && findInfoCard()->RecordSheet->Object().IsActive(); },
          [&] { return !findInfoCard(); });
      // An unconfirmed deletion is recorded as uncertain: CheckSavedValues() then accepts the
      // object both as present and as missing.
      record.ExistenceValues.push_back({DELETED, isDeleted});
    } else {
      findInfoCard()->RecordSheet->EditButton->Click();
      WaitUntil([&] { return !findInfoCard() || isEditFormOpen(); }, 70);
      if (isEditFormOpen()) {
        const bool isPositionChanged = RandomBelow(3) == 0;
        const std::string newSerial = NewUniqueText();
        const auto& attributeFields = *findInfoCard()->PlacementScreen->Attributes->FieldsContainer;
        isPositionChanged ? TapAndDrag({0, 200})
                          : attributeFields.FindChild("Serial")->GetInChildren<InputField>(true)->SetText(newSerial);
        Wait(RandomBelow(10));
        const bool isChangeSaved = SendForm(
            record, isPositionChanged ? "/position" : "/attributes?",
            [&] {
              if (findInfoCard()) PressDoneAndConfirm(*findInfoCard()->PlacementScreen);
            },
            [&] { return findInfoCard() && findInfoCard()->PlacementScreen->Object().IsActive(); },
            [&] { return !findInfoCard(); });
        // Where the drag puts the object depends on the camera, so the position is recorded as
        // ANY_VALUE. It matches every position until a later, certain change replaces it.
        isPositionChanged ? AddSentValue(record, POSITION_KEY, ANY_VALUE, isChangeSaved)
                          : AddSentValue(record, "Serial", newSerial, isChangeSaved);
      }
    }
    // After three failed attempts the form is still open. It must be cancelled before the card is
    // closed, so that the next step starts from the plain scene.
    if (isEditFormOpen()) PressAndConfirm(*findInfoCard()->CancelButton, *findInfoCard()->PlacementScreen);
    Wait(1);
    if (findInfoCard()) findInfoCard()->CloseInfocardRequested.Invoke();
    EXPECT_TRUE(WaitUntil([&] { return !findInfoCard(); })) << record.History;
  }

  void EditOrResolveTag(Record& record) {
    TagPreviewController* marker = FindTagMarker(record);
    if (!marker) return;
    const auto findTagMenu = [] { return FindComponent<TagMenuController>(); };
    const auto findTagForm = [] { return FindComponent<TagEditingController>(); };
    SingletonOf<SceneManager>().OnTagSelected.Invoke(marker->TagModel);
    ASSERT_TRUE(WaitUntil([&] { return findTagMenu() != nullptr; }, 10));
    Wait(1 + RandomBelow(5));
    // 0 resolves the tag and 1 moves it. 2 to 4 edit its content, where a coin decides between the
    // comment and the type.
    const int editKind = RandomBelow(5);
    if (editKind == 0) return ResolveTag(record);
    const bool isPositionChanged = editKind == 1;
    if (findTagMenu())
      MainScene->TriggerEvent(isPositionChanged ? Event::TagPlacementRequested : Event::TagUpdateRequested);
    const auto formState = isPositionChanged ? TagCreationState::PositionTranslation : TagCreationState::ContentEditing;
    const auto isFormOpen = [&] { return findTagForm() && findTagForm()->CurrentState() == formState; };
    // The form does not open if, for example, the colleague has just deleted the tag. Nothing was
    // sent then, so nothing is recorded.
    if (!WaitUntil(isFormOpen, 10)) return MainScene->TriggerEvent(Event::CloseTagPreviewRequested);
    Wait(1);
    const std::string newComment = NewUniqueText();
    const bool isCommentChanged = !isPositionChanged && Random.TossCoin();
    if (isCommentChanged) findTagForm()->Content->TextNoteInputField->SetText(newComment);
    TagType newTagType{};
    // Picks a type whose toggle is off, so that the form really contains a change. If several are
    // off, the last one wins. It is switched on in a separate loop, so that switching cannot
    // influence the choice.
    if (!isPositionChanged && !isCommentChanged)
      for (const TagToggle& toggle : findTagForm()->Toggles)
        if (!toggle.Toggle->IsOn()) newTagType = toggle.TagType;
    for (const TagToggle& toggle : findTagForm()->Toggles)
      if (!isPositionChanged && !isCommentChanged && toggle.TagType == newTagType) toggle.Toggle->SetOn(true);
    Wait(RandomBelow(10));
    const bool isChangeSaved = SendForm(
        record, TAGS_PATH,
        [&] {
          if (!findTagForm()) return;
          (isPositionChanged ? findTagForm()->PositionTranslationScreen->NextButton
                             : findTagForm()->Content->SubmitButton)
              ->Click();
        },
        isFormOpen, [&] { return !findTagForm(); });
    if (isPositionChanged)
      AddSentValue(record, POSITION_KEY, ANY_VALUE, isChangeSaved);
    else
      AddSentValue(record, isCommentChanged ? "Comment" : "Type", isCommentChanged ? newComment : ToText(newTagType),
                   isChangeSaved);
    if (findTagForm()) MainScene->TriggerEvent(Event::CloseTagCreationRequested);
    EXPECT_TRUE(WaitUntil([&] { return !findTagForm() && MainScene->CurrentState() == State::Scene; }));
  }

  // Resolving has no form that stays open or closes, so SendForm() does not fit, and the outcome
  // is read from the toasts alone. There is only one attempt. The record stays marked as being
  // sent until the next step, even after a success.
  void ResolveTag(Record& record) {
    InjectRandomFault(TAGS_PATH);
    ClearShownToasts();
    _recordBeingSent = &record;
    AddToHistory(record, "the user resolves it");
    record.WasLastChangedByUser = true;
    SingletonOf<SceneManager>().RemoveTag(*Guid::Parse(record.Id));
    MainScene->TriggerEvent(Event::CloseTagPreviewRequested);
    const char *resolvedKey = "SystemMessages/tag_resolved_message", *refusedKey = "SystemMessages/tag_deletion_failed";
    EXPECT_TRUE(WaitUntil(
        [&] { return WasToastShown(resolvedKey) || WasToastShown(refusedKey) || IsRequestOutcomeUnknown(); }));
    AddToHistory(record, WasToastShown(resolvedKey)  ? "resolved"
                         : WasToastShown(refusedKey) ? "refused"
                                                     : "unknown outcome");
    // After a refusal or an unknown outcome, the deletion is possible but not required.
    record.ExistenceValues.push_back({DELETED, WasToastShown(resolvedKey)});
  }

  // ---- checks ----

  // True if this value was sent, and no later value has certainly replaced it.
  static bool IsPossibleValue(const std::vector<SentValue>& sentValues, const std::string& value) {
    // Goes from the newest entry to the oldest and stops at the first certain one, after comparing
    // it. With {A, true}, {B, true}, {C, false}, both C and B are possible, but A is not: B has
    // certainly replaced it.
    for (auto sentValue = sentValues.rbegin(); sentValue != sentValues.rend(); ++sentValue) {
      if (sentValue->Value == value || sentValue->Value == ANY_VALUE) return true;
      if (sentValue->ReplacesEarlierValues) return false;
    }
    return false;
  }
  // Checks that the server has lost no saved change: it must have the last certainly saved values, or newer ones.
  void CheckSavedValues(const Record& record) {
    const Values savedValues = LoadSavedValues(record);
    // Only the last entry counts. An uncertain deletion after a certain one makes this false, and
    // the check becomes weaker, not wrong.
    const bool isCertainlyDeleted =
        record.ExistenceValues.back().ReplacesEarlierValues && record.ExistenceValues.back().Value == DELETED;
    if (savedValues) {
      EXPECT_FALSE(isCertainlyDeleted) << record.Id << " exists again" << record.History;
      for (const auto& [valueName, value] : *savedValues)
        EXPECT_TRUE(IsPossibleValue(record.SentValues.at(valueName), value))
            << record.Id << " has the old " << valueName << " " << value << record.History;
    } else {
      EXPECT_TRUE(IsPossibleValue(record.ExistenceValues, DELETED)) << record.Id << " is missing" << record.History;
    }
  }
  // Checks that the phone shows the same values as the server has.
  void CheckShownValues(const Record& record) {
    // If the record is missing both on the server and on the phone, both values are std::nullopt
    // and count as equal. The saved values are loaded before the phone's request is awaited, so
    // the colleague must be inactive.
    const Values savedValues = LoadSavedValues(record);
    Values shownValues;
    if (record.IsTag) {
      if (const auto* marker = FindTagMarker(record)) shownValues = ValuesOf(*marker->TagModel);
    } else if (const PlacemarkRefPtr placemark = FindPlacemark(record)) {
      // An object's attributes are loaded through the application's own API class, while its
      // position is taken from the placemark in the scene. If loading fails, only the position
      // remains, which cannot equal the server's values, so the check fails.
      const auto loadingTask = AsTask(
          SingletonOf<PlacemarkApiFacade>().GetPlacemark("acme", "north", "water", placemark->PlacemarkViewModel->Id));
      RunCoroutine(loadingTask, *MainScene);
      ASSERT_TRUE(WaitUntil([&] { return loadingTask.IsCompleted(); }));
      shownValues = loadingTask.IsFaulted() ? std::map<std::string, std::string>() : ValuesOf(*loadingTask.Result());
      (*shownValues)[POSITION_KEY] =
          PositionText(placemark->PlacemarkViewModel->Latitude, placemark->PlacemarkViewModel->Longitude);
    }
    EXPECT_EQ(shownValues, savedValues) << record.Id << record.History
                                        << Format("\n{0:F1} s: checked", MonotonicSeconds());
  }

  // Loaded while the fixture is constructed. This works because the base class, with its server,
  // is constructed before the members of this class.
  const GeoCoordinate _siteOrigin{LoadCompany().DefaultLatitude, LoadCompany().DefaultLongitude};
  std::string _dayName;
  std::string _hydrantLayerId;
  int _uniqueTextCount = 0;
  std::vector<Record> _records;
  const Record* _recordBeingSent = nullptr;  // the server may still save the user's last change of this record
  bool _isColleagueActive = false;
};

// The days run one after another in the same fixture, which is why RunDay() first clears what the
// previous day left behind.
TEST_F(ColleagueDayTest, SavesAndShowsTheNewestChanges) {
  RunForSeeds([this](std::uint64_t seed) { RunDay(seed); });
}

}  // namespace
}  // namespace plom
