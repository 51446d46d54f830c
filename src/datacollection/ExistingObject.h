// An object that is saved on the server, and is open in a form. Sends only the user's changes, so that changes by
// colleagues stay. Also used for a new object as soon as it has been created.
#pragma once

#include "PlacemarkApiFacade.h"
#include "PlacemarkCreationDto.h"
#include "Sending.h"

namespace plom {

class ExistingObject {
 public:
  // - model: its record is updated when changes are saved
  // - attributes, geometry: the form's values that are already saved
  // - templateRecord: only for a new object. It defines how the form's heights are converted to those of the record.
  //   Without it, heights are not converted.
  ExistingObject(PlacemarkInitializationViewModel model, std::vector<AttributeFieldDto> attributes,
                 const GeometryPtr& geometry, PlacemarkFullPtr templateRecord = nullptr);

  bool IsFormSaved(const PlacemarkCreationDto& form) const;
  // Returns a copy of the record with the form's changes. Call this only without a templateRecord, because it does not
  // convert heights.
  PlacemarkFullPtr CopyRecordWithChanges(const PlacemarkCreationDto& form) const;
  // Saves changed attributes and a changed position with a request each, and shows a message about each outcome.
  Routine SaveChanges(Sending& sending, PlacemarkCreationDto form);
  void ShowInScene() const;
  bool IsRecordDeleted() const { return _isRecordDeleted; }  // by somebody else; detected by the last SaveChanges()

  // Returns a copy of a new object's geometry with the heights that its record stores.
  static GeometryDtoPtr CopyWithRecordedHeights(const GeometryDtoPtr& placedGeometry,
                                                const PlacemarkDataViewModel& templateRecord);
  static FeatureLayerAddress LayerAddressOf(const PlacemarkInitializationViewModel& model);
  static bool IsPlacemarkShownAt(const GeometryDtoPtr& placedGeometry, const Guid& dataSourceId,
                                 const std::string& placemarkId);

 private:
  Routine SaveAttributes(Task<PlacemarkFullPtr> reloadTask, std::vector<AttributeFieldDto> changedAttributes);
  Routine SavePosition(Task<PlacemarkFullPtr> reloadTask, GeometryDtoPtr placedGeometry);
  GeometryDtoPtr MergePositionWithRecord(const GeometryDtoPtr& placedGeometry) const;

  PlacemarkInitializationViewModel _objectModel;
  // The form's values that the server has confirmed. If the outcome of a change is unknown, its values are missing
  // in this list, so that the next SaveChanges() sends them again.
  std::vector<AttributeFieldDto> _savedAttributes;
  std::vector<PointGeometry> _savedVertices;  // NaN if it is unknown whether the coordinate is saved
  PlacemarkFullPtr _templateRecord;
  bool _isRecordDeleted = false;
};

// Reloads the layer if the scene shows the record at another position, for example because a colleague has moved it.
void ReloadLayerIfMoved(const PlacemarkFullDataViewModel& record);

std::vector<AttributeFieldDto> ChangedAttributes(const std::vector<AttributeFieldDto>& attributesBefore,
                                                 std::vector<AttributeFieldDto> attributesNow);

}  // namespace plom
