// Data collection: templates, and records that are created, changed and deleted.
#include "DemoService.h"
#include "PlacedGeometry.h"

namespace plom {
namespace {

GeometryPtr GeometryOf(const GeometryDtoPtr& placed) {
  if (const GeometryPtr geometry = ToGeometry(placed)) return geometry;
  throw Refusal{400, "A placemark needs a geometry."};
}

void Move(PlacemarkFullDataViewModel& placemark, const GeometryPtr& geometry) {
  const std::vector<PointGeometry> points = PointsOf(geometry);
  if (points.empty()) throw Refusal{400, "The geometry has no points."};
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
    Add("GET", "/companies/{}/teams/{}/placemarktemplates", Identity, &DataCollectionService::ListTemplates);
    Add("GET", "/companies/{}/teams/{}/sources/{}/layer/{}/attributesinfo", Identity,
        &DataCollectionService::ListAttributes);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks", Identity,
        &DataCollectionService::CreatePlacemark);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/attributes", Identity,
        &DataCollectionService::ChangeAttributes);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/position", Identity,
        &DataCollectionService::ChangePosition);
    Add("POST", "/companies/{}/teams/{}/sources/{}/layer/{}/placemarks/{}/deletions", Identity,
        &DataCollectionService::DeletePlacemark);
  }

 private:
  Answer ListTemplates(const Call& call) {
    std::vector<PlacemarkCreationTemplateViewModel> templates;
    for (PlacemarkCreationTemplateViewModel entry : Site.Templates) {
      if (entry.CompanySlug != call.Parts[0] || !HasLayer(TeamOf(call), entry.Template->SceneLayer)) continue;
      entry.MeshImageUrl = Url() + "/pictures/" + PercentEncode(entry.Template->Id);
      entry.Template = std::make_shared<PlacemarkFullDataViewModel>(WithSymbol(*entry.Template));
      templates.push_back(std::move(entry));
    }
    return Of(templates);
  }

  const PlacemarkCreationTemplateViewModel& TemplateOf(const Call& call) const {
    for (const PlacemarkCreationTemplateViewModel& entry : Site.Templates)
      if (entry.DataSourceSlug == call.Parts[2] && entry.FeatureLayerConfigurationId == Guid::Parse(call.Parts[3]))
        return entry;
    throw Refusal{404, "There is no such feature layer."};
  }

  Answer ListAttributes(const Call& call) { return Of(TemplateOf(call).AttributesInfos.value()); }

  void Change(PlacemarkFullDataViewModel& placemark, const std::vector<KeyValue>& attributes,
              const JsonMap<AttributeInfoViewModel>& known) {
    for (const KeyValue& change : attributes) {
      const AttributeInfoViewModel* attribute = FindIn(known, change.Key);
      if (!attribute) throw Refusal{400, "There is no attribute \"" + change.Key + "\"."};
      const std::string* text = change.Value && attribute->Type == AttributeType::CodedValue
                                    ? FindIn(attribute->Values, *change.Value)
                                    : nullptr;
      std::vector<KeyValue>& captions = placemark.DescriptionData;
      for (std::size_t i = 0; i < placemark.DynamicProperties.size(); ++i) {
        auto& [key, value] = placemark.DynamicProperties[i];
        if (key != change.Key) continue;
        value = change.Value;
        const bool isAtSamePlace = captions.size() == placemark.DynamicProperties.size();
        const auto caption = isAtSamePlace ? captions.begin() + static_cast<std::ptrdiff_t>(i)
                                           : std::ranges::find(captions, change.Key, &KeyValue::Key);
        if (caption != captions.end()) caption->Value = text ? *text : change.Value;
      }
    }
  }

  GeometryPtr WithRecordedHeights(GeometryPtr geometry, const PlacemarkFullDataViewModel& example) const {
    const auto keep = [&](PointGeometry& point) {
      const double ground = Site.EllipsoidalHeight(Site.PointOf(point.Latitude, point.Longitude));
      point.Altitude = ToRecordAltitude(example, point.Altitude.value_or(0), ground);
    };
    if (auto* point = dynamic_cast<PointGeometry*>(geometry.get())) keep(*point);
    if (auto* line = dynamic_cast<LineGeometry*>(geometry.get())) std::ranges::for_each(line->Points, keep);
    return geometry;
  }

  Answer CreatePlacemark(const Call& call) {
    const auto request = Read<NewPlacemarkCreateViewModel>(call.Body());
    const PlacemarkCreationTemplateViewModel& from = TemplateOf(call);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*from.Template);
    placemark->Id = Format("{0}-new-{1}", from.DataSourceSlug, ++Created);
    placemark->ExternalId = placemark->Id;
    placemark->Title = Format("{0} (new {1})", from.FeatureLayerName, Created);
    Move(*placemark, WithRecordedHeights(GeometryOf(request.Geometry), *from.Template));
    Change(*placemark, request.Attributes, from.AttributesInfos.value());
    Site.Placemarks.push_back(placemark);
    return Of(ValueViewModel<std::string>{placemark->Id});
  }

  // A changed record is a new one: answers that are being written keep the old.
  template <class Edit>
  Answer Replace(const Call& call, Edit edit) {
    const FullPlacemarkPtr& old = PlacemarkOf(call.Parts[2], call.Parts[4]);
    const auto placemark = std::make_shared<PlacemarkFullDataViewModel>(*old);
    edit(*placemark);
    *std::find(Site.Placemarks.begin(), Site.Placemarks.end(), old) = placemark;
    return {204, ""};
  }

  Answer ChangeAttributes(const Call& call) {
    const auto request = Read<EditAttributeViewModel>(call.Body());
    return Replace(call, [&](auto& placemark) {
      Change(placemark, request.AttributeChanges, TemplateOf(call).AttributesInfos.value());
    });
  }
  Answer ChangePosition(const Call& call) {
    const auto request = Read<EditPositionViewModel>(call.Body());
    return Replace(call, [&](auto& placemark) {
      const std::vector<PointGeometry> before = PointsOf(placemark.Geometry);
      const std::optional<double> own = placemark.Altitude;
      Move(placemark, GeometryOf(request.NewGeometry));
      const bool isLevel = !before.empty() && before.front().Altitude == PointsOf(placemark.Geometry).front().Altitude;
      if (isLevel || !own) placemark.Altitude = own;  // the record's height may be another one, or the only one
    });
  }
  Answer DeletePlacemark(const Call& call) {
    const FullPlacemarkPtr placemark = PlacemarkOf(call.Parts[2], call.Parts[4]);
    std::erase(Site.Placemarks, placemark);
    return {204, ""};
  }

  int Created = 0;
};

}  // namespace

std::unique_ptr<DemoService> MakeDataCollectionService(DemoOrganisation& organisation) {
  return std::make_unique<DataCollectionService>(organisation);
}

}  // namespace plom
