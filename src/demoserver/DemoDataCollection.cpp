// Lists the templates for new placemarks. Creates, changes and deletes placemarks.
#include "DemoService.h"
#include "PlacedGeometry.h"

namespace plom {
namespace {

GeometryPtr ParseGeometry(const GeometryDtoPtr& geometryDto) {
  if (const GeometryPtr geometry = ToGeometry(geometryDto)) return geometry;
  throw HttpError{400, "A placemark needs a geometry."};
}

void SetGeometry(PlacemarkFullDataViewModel& placemark, const GeometryPtr& geometry) {
  const std::vector<PointGeometry> points = PointsOf(geometry);
  if (points.empty()) throw HttpError{400, "The geometry has no points."};
  placemark.Geometry = geometry;
  placemark.GeometryType = geometry->GeometryType;
  placemark.Latitude = points.front().Latitude;
  placemark.Longitude = points.front().Longitude;
  placemark.Altitude = points.front().Altitude.value_or(0);
}

class DataCollectionService : public DemoService {
 public:
  explicit DataCollectionService(DemoOrganisation& organisation) : DemoService(organisation) {
    using enum Access;
    AddRoute("GET", "/companies/{}/teams/{}/placemarktemplates", Identity, &DataCollectionService::ListTemplates);
    AddRoute("GET", "/companies/{}/teams/{}/sources/{}/layer/{}/attributesinfo", Identity,
             &DataCollectionService::ListAttributes);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks", Identity,
             &DataCollectionService::CreatePlacemark);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/attributes", Identity,
             &DataCollectionService::ChangeAttributes);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/position", Identity,
             &DataCollectionService::ChangePosition);
    AddRoute("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/deletions", Identity,
             &DataCollectionService::DeletePlacemark);
  }

 private:
  ServiceResponse ListTemplates(const Call& call) {
    std::vector<PlacemarkCreationTemplateViewModel> templates;
    for (PlacemarkCreationTemplateViewModel creationTemplate : Site.Templates) {
      if (creationTemplate.CompanySlug != call.Arguments[0] ||
          !HasLayer(TeamOf(call), creationTemplate.Template->SceneLayer))
        continue;
      creationTemplate.MeshImageUrl = Url() + "/pictures/" + PercentEncode(creationTemplate.Template->Id);
      creationTemplate.Template =
          std::make_shared<PlacemarkFullDataViewModel>(WithSymbolImage(*creationTemplate.Template));
      templates.push_back(std::move(creationTemplate));
    }
    return JsonResponse(templates);
  }

  const PlacemarkCreationTemplateViewModel& TemplateOf(const Call& call) const {
    for (const PlacemarkCreationTemplateViewModel& creationTemplate : Site.Templates)
      if (creationTemplate.DataSourceSlug == call.Arguments[2] &&
          creationTemplate.FeatureLayerConfigurationId == Guid::Parse(call.Arguments[3]))
        return creationTemplate;
    throw HttpError{404, "There is no such feature layer."};
  }

  ServiceResponse ListAttributes(const Call& call) { return JsonResponse(TemplateOf(call).AttributesInfos.value()); }

  void SetAttributes(PlacemarkFullDataViewModel& placemark, const std::vector<KeyValue>& changes,
                     const JsonMap<AttributeInfoViewModel>& definitions) {
    for (const KeyValue& change : changes) {
      const AttributeInfoViewModel* attribute = FindIn(definitions, change.Key);
      if (!attribute) throw HttpError{400, "There is no attribute \"" + change.Key + "\"."};
      const std::string* displayedText = change.Value && attribute->Type == AttributeType::CodedValue
                                             ? FindIn(attribute->Values, *change.Value)
                                             : nullptr;
      std::vector<KeyValue>& displayedAttributes = placemark.DescriptionData;
      for (std::size_t i = 0; i < placemark.DynamicProperties.size(); ++i) {
        auto& [key, value] = placemark.DynamicProperties[i];
        if (key != change.Key) continue;
        value = change.Value;
        const bool areAllDisplayed = displayedAttributes.size() == placemark.DynamicProperties.size();
        const auto displayedAttribute = areAllDisplayed
                                            ? displayedAttributes.begin() + static_cast<std::ptrdiff_t>(i)
                                            : std::ranges::find(displayedAttributes, change.Key, &KeyValue::Key);
        if (displayedAttribute != displayedAttributes.end())
          displayedAttribute->Value = displayedText ? *displayedText : change.Value;
      }
    }
  }

  GeometryPtr ConvertToRecordAltitudes(GeometryPtr geometry, const PlacemarkFullDataViewModel& example) const {
    const auto convertAltitude = [&](PointGeometry& point) {
      const double groundHeight = Site.EllipsoidalHeight(Site.PointOf(point.Latitude, point.Longitude));
      point.Altitude = ToRecordAltitude(example, point.Altitude.value_or(0), groundHeight);
    };
    if (auto* point = dynamic_cast<PointGeometry*>(geometry.get())) convertAltitude(*point);
    if (auto* line = dynamic_cast<LineGeometry*>(geometry.get())) std::ranges::for_each(line->Points, convertAltitude);
    return geometry;
  }

  ServiceResponse CreatePlacemark(const Call& call) {
    const auto request = ParseBody<NewPlacemarkCreateViewModel>(call.Body());
    const PlacemarkCreationTemplateViewModel& creationTemplate = TemplateOf(call);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*creationTemplate.Template);
    placemark->Id = Format("{0}-new-{1}", creationTemplate.DataSourceSlug, ++CreatedPlacemarkCount);
    placemark->ExternalId = placemark->Id;
    placemark->Title = Format("{0} (new {1})", creationTemplate.FeatureLayerName, CreatedPlacemarkCount);
    SetGeometry(*placemark, ConvertToRecordAltitudes(ParseGeometry(request.Geometry), *creationTemplate.Template));
    SetAttributes(*placemark, request.Attributes, creationTemplate.AttributesInfos.value());
    Site.Placemarks.push_back(placemark);
    return JsonResponse(ValueViewModel<std::string>{placemark->Id});
  }

  // Replaces the record by an edited copy. If the edit throws an error, the record stays unchanged.
  template <class Edit>
  ServiceResponse ReplaceRecord(const Call& call, Edit edit) {
    const PlacemarkFullPtr& oldRecord = PlacemarkOf(call.Arguments[2], call.Arguments[4]);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*oldRecord);
    edit(*placemark);
    *std::find(Site.Placemarks.begin(), Site.Placemarks.end(), oldRecord) = placemark;
    return {204, ""};
  }

  ServiceResponse ChangeAttributes(const Call& call) {
    const auto request = ParseBody<EditAttributeViewModel>(call.Body());
    return ReplaceRecord(call, [&](auto& placemark) {
      SetAttributes(placemark, request.AttributeChanges, TemplateOf(call).AttributesInfos.value());
    });
  }
  ServiceResponse ChangePosition(const Call& call) {
    const auto request = ParseBody<EditPositionViewModel>(call.Body());
    return ReplaceRecord(call, [&](auto& placemark) {
      const std::vector<PointGeometry> previousPoints = PointsOf(placemark.Geometry);
      const std::optional<double> previousAltitude = placemark.Altitude;
      SetGeometry(placemark, ParseGeometry(request.NewGeometry));
      const bool isFirstAltitudeUnchanged =
          !previousPoints.empty() && previousPoints.front().Altitude == PointsOf(placemark.Geometry).front().Altitude;
      // Keeps the record's altitude if it was empty, or if the first point still has the same altitude.
      if (isFirstAltitudeUnchanged || !previousAltitude) placemark.Altitude = previousAltitude;
    });
  }
  ServiceResponse DeletePlacemark(const Call& call) {
    const PlacemarkFullPtr placemark = PlacemarkOf(call.Arguments[2], call.Arguments[4]);
    std::erase(Site.Placemarks, placemark);
    return {204, ""};
  }

  int CreatedPlacemarkCount = 0;
};

}  // namespace

std::unique_ptr<DemoService> MakeDataCollectionService(DemoOrganisation& organisation) {
  return std::make_unique<DataCollectionService>(organisation);
}

}  // namespace plom
