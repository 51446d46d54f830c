// Lists the templates for new placemarks. Creates, changes and deletes placemarks.
#include "DemoService.h"
#include "PlacedGeometry.h"

namespace plom {
namespace {

// Turns a missing or unusable geometry into an error 400, so callers can use the returned pointer
// without a null check.
GeometryPtr ToGeometryOrThrow(const GeometryDtoPtr& geometryDto) {
  if (const GeometryPtr geometry = ToGeometry(geometryDto)) return geometry;
  throw HttpError{400, "A placemark needs a geometry."};
}

// Sets the geometry together with the fields derived from it: the type, and the position of the
// first point. Change a record's geometry through this function, or these fields no longer match
// it. It checks for points before it assigns anything, because front() needs a point and a
// rejected geometry must leave the record as it was. A first point without an altitude gives
// altitude 0.
void SetGeometry(PlacemarkFullDataViewModel& placemark, const GeometryPtr& geometry) {
  const std::vector<PointGeometry> points = PointsOf(geometry);
  if (points.empty()) throw HttpError{400, "The geometry has no points."};
  placemark.Geometry = geometry;
  placemark.GeometryType = geometry->GeometryType;
  placemark.Latitude = points.front().Latitude;
  placemark.Longitude = points.front().Longitude;
  placemark.Altitude = points.front().Altitude.value_or(0);
}

// Works on the shared lists Site.Templates and Site.Placemarks. A new placemark is a copy of its
// layer's template, and an edit replaces the stored record by a changed copy. Records in the list
// are therefore not modified in place.
class DataCollectionService : public DemoService {
 public:
  explicit DataCollectionService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    // The handlers read the path by position: 0 is the company, 1 the team, 2 the data source, 3
    // the layer and 4 the placemark. A changed path pattern must keep these positions.
    AddRoute("GET", "/companies/{}/teams/{}/placemarktemplates", Identity, &DataCollectionService::ListTemplates);
    AddRoute("GET", "/companies/{}/teams/{}/sources/{}/layer/{}/attributesinfo", Identity,
             &DataCollectionService::ListAttributes);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks", Identity,
             &DataCollectionService::CreatePlacemark);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/attributes", Identity,
             &DataCollectionService::ChangePlacemarkAttributes);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/position", Identity,
             &DataCollectionService::ChangePlacemarkPosition);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/deletions", Identity,
             &DataCollectionService::DeletePlacemark);
  }

 private:
  ServiceResponse ListTemplates(const ApiCall& apiCall) {
    std::vector<PlacemarkCreationTemplateViewModel> templates;
    // The loop variable is a copy on purpose, because the image address and the template are
    // replaced below for this response only.
    for (PlacemarkCreationTemplateViewModel creationTemplate : Site.Templates) {
      if (creationTemplate.CompanySlug != apiCall.PathArguments[0] ||
          !HasLayer(FindRequestedTeam(apiCall), creationTemplate.Template->SceneLayer))
        continue;
      creationTemplate.MeshImageUrl = ServerUrl() + "/pictures/" + PercentEncode(creationTemplate.Template->Id);
      // Points the copy to a new record with the symbol image. The copied pointer still refers to
      // the record in Site.Templates, so writing through it would change the template for later
      // requests too.
      creationTemplate.Template =
          std::make_shared<PlacemarkFullDataViewModel>(WithSymbolImage(*creationTemplate.Template));
      templates.push_back(std::move(creationTemplate));
    }
    return JsonResponse(templates);
  }

  // Finds the template by data source and layer, and returns the first match. The result refers to
  // an element of Site.Templates, so it is valid only as long as that list does not change. The
  // layer's id is parsed only if the data source matches.
  const PlacemarkCreationTemplateViewModel& FindRequestedTemplate(const ApiCall& apiCall) const {
    for (const PlacemarkCreationTemplateViewModel& creationTemplate : Site.Templates)
      if (creationTemplate.DataSourceSlug == apiCall.PathArguments[2] &&
          creationTemplate.FeatureLayerConfigurationId == Guid::Parse(apiCall.PathArguments[3]))
        return creationTemplate;
    throw HttpError{404, "There is no such feature layer."};
  }

  ServiceResponse ListAttributes(const ApiCall& apiCall) {
    return JsonResponse(FindRequestedTemplate(apiCall).AttributesInfos.value());
  }

  // Writes each change to DynamicProperties, which holds the raw values, and to DescriptionData,
  // which holds the displayed ones. If a key occurs twice in the changes, the later one wins. An
  // unknown key throws an error after earlier changes were applied, so callers must pass a copy
  // that they can discard. A defined attribute that the record lacks is skipped.
  void ApplyAttributeChanges(PlacemarkFullDataViewModel& placemark, const std::vector<KeyValue>& changes,
                             const JsonMap<AttributeInfoViewModel>& definitions) {
    for (const KeyValue& attributeChange : changes) {
      const AttributeInfoViewModel* attributeDefinition = FindByKey(definitions, attributeChange.Key);
      if (!attributeDefinition) throw HttpError{400, "There is no attribute \"" + attributeChange.Key + "\"."};
      // Only coded values have a separate text for display. If the code 2 is defined as "Oak", the
      // property becomes 2 and the displayed value "Oak". The pointer stays null for an empty
      // value, for other types and for a code without a definition, and then the value itself is
      // displayed.
      const std::string* displayedText = attributeChange.Value && attributeDefinition->Type == AttributeType::CodedValue
                                             ? FindByKey(attributeDefinition->Values, *attributeChange.Value)
                                             : nullptr;
      std::vector<KeyValue>& displayedAttributes = placemark.DescriptionData;
      for (std::size_t i = 0; i < placemark.DynamicProperties.size(); ++i) {
        auto& [attributeKey, attributeValue] = placemark.DynamicProperties[i];
        if (attributeKey != attributeChange.Key) continue;
        attributeValue = attributeChange.Value;
        // With equal sizes, both lists are taken to have the same order, and the entry is chosen
        // by index without comparing keys. With 3 properties and 3 displayed entries, property 1
        // changes displayed entry 1. With 3 properties and 2 entries, the entry is searched by
        // key, and a hidden attribute has none.
        const bool areAllAttributesDisplayed = displayedAttributes.size() == placemark.DynamicProperties.size();
        const auto displayedAttribute =
            areAllAttributesDisplayed ? displayedAttributes.begin() + static_cast<std::ptrdiff_t>(i)
                                      : std::ranges::find(displayedAttributes, attributeChange.Key, &KeyValue::Key);
        if (displayedAttribute != displayedAttributes.end())
          displayedAttribute->Value = displayedText ? *displayedText : attributeChange.Value;
      }
    }
  }

  // Converts the altitudes of a new geometry to the kind that the template's record uses, with the
  // ground height at each point. A missing altitude counts as 0 before the conversion. The points
  // are changed in place, and geometries other than points and lines are returned as they are.
  GeometryPtr ConvertToRecordAltitudes(GeometryPtr geometry, const PlacemarkFullDataViewModel& templateRecord) const {
    const auto convertAltitude = [&](PointGeometry& point) {
      const double groundHeight = Site.EllipsoidalHeight(Site.ToSitePoint(point.Latitude, point.Longitude));
      point.Altitude = ToRecordAltitude(templateRecord, point.Altitude.value_or(0), groundHeight);
    };
    if (auto* pointGeometry = dynamic_cast<PointGeometry*>(geometry.get())) convertAltitude(*pointGeometry);
    if (auto* lineGeometry = dynamic_cast<LineGeometry*>(geometry.get()))
      std::ranges::for_each(lineGeometry->Points, convertAltitude);
    return geometry;
  }

  ServiceResponse CreatePlacemark(const ApiCall& apiCall) {
    const auto request = ParseBody<NewPlacemarkCreateViewModel>(apiCall.Body());
    const PlacemarkCreationTemplateViewModel& creationTemplate = FindRequestedTemplate(apiCall);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*creationTemplate.Template);
    // The counter rises once per request, and the title below reuses its value. For the data
    // source "trees", the first id is "trees-new-1". The number is not reused after a deletion or
    // a failed request.
    placemark->Id = Format("{0}-new-{1}", creationTemplate.DataSourceSlug, ++CreatedPlacemarkCount);
    placemark->ExternalId = placemark->Id;
    placemark->Title = Format("{0} (new {1})", creationTemplate.FeatureLayerName, CreatedPlacemarkCount);
    // The altitudes must be converted first, because SetGeometry copies the altitude of the first
    // point to the record.
    SetGeometry(*placemark, ConvertToRecordAltitudes(ToGeometryOrThrow(request.Geometry), *creationTemplate.Template));
    ApplyAttributeChanges(*placemark, request.Attributes, creationTemplate.AttributesInfos.value());
    // Comes after the steps that reject a request, so that a wrong geometry or attribute adds no
    // placemark.
    Site.Placemarks.push_back(placemark);
    return JsonResponse(ValueViewModel<std::string>{placemark->Id});
  }

  // Replaces the record by an edited copy. If the edit throws an error, the record stays unchanged.
  template <class Edit>
  ServiceResponse ReplaceRecord(const ApiCall& apiCall, Edit edit) {
    const PlacemarkFullPtr& storedRecord = FindPlacemarkById(apiCall.PathArguments[2], apiCall.PathArguments[4]);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*storedRecord);
    // The edit sees only the copy. The stored pointer is exchanged after it returns, so whoever
    // still holds the old pointer keeps an unchanged record.
    edit(*placemark);
    *std::find(Site.Placemarks.begin(), Site.Placemarks.end(), storedRecord) = placemark;
    return {204, ""};
  }

  ServiceResponse ChangePlacemarkAttributes(const ApiCall& apiCall) {
    const auto request = ParseBody<EditAttributeViewModel>(apiCall.Body());
    return ReplaceRecord(apiCall, [&](auto& placemark) {
      ApplyAttributeChanges(placemark, request.AttributeChanges,
                            FindRequestedTemplate(apiCall).AttributesInfos.value());
    });
  }
  ServiceResponse ChangePlacemarkPosition(const ApiCall& apiCall) {
    const auto request = ParseBody<EditPositionViewModel>(apiCall.Body());
    return ReplaceRecord(apiCall, [&](auto& placemark) {
      // Both values are read before SetGeometry, which overwrites them.
      const std::vector<PointGeometry> pointsBeforeMove = PointsOf(placemark.Geometry);
      const std::optional<double> altitudeBeforeMove = placemark.Altitude;
      // After this call the new geometry has at least one point, so front() below needs no check.
      // For example, a record has altitude 52 and its first point 50. If the new first point also
      // has 50, the record keeps 52. If it has 55, the record gets 55. Two missing point altitudes
      // count as equal.
      SetGeometry(placemark, ToGeometryOrThrow(request.NewGeometry));
      const bool isFirstAltitudeUnchanged =
          !pointsBeforeMove.empty() &&
          pointsBeforeMove.front().Altitude == PointsOf(placemark.Geometry).front().Altitude;
      // Keeps the record's altitude if it was empty, or if the first point still has the same altitude.
      if (isFirstAltitudeUnchanged || !altitudeBeforeMove) placemark.Altitude = altitudeBeforeMove;
    });
  }
  ServiceResponse DeletePlacemark(const ApiCall& apiCall) {
    // Holds its own copy of the pointer. The erase compares elements with it while it shifts them,
    // so a reference into the list could change during the call. Pointers are compared, not
    // contents, so an equal record elsewhere in the list stays.
    const PlacemarkFullPtr placemark = FindPlacemarkById(apiCall.PathArguments[2], apiCall.PathArguments[4]);
    std::erase(Site.Placemarks, placemark);
    return {204, ""};
  }

  int CreatedPlacemarkCount = 0;
};

}  // namespace

// The class is local to this file, so other files create the service through this function.
std::unique_ptr<DemoService> MakeDataCollectionService(DemoOrganisation& organisation) {
  return std::make_unique<DataCollectionService>(organisation);
}

}  // namespace plom
