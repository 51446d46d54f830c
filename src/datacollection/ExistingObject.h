// An object that is saved on the server, and is open in a form. Sends only the user's changes, so that changes by
// colleagues stay. Also used for a new object as soon as it has been created.
#pragma once

#include "PlacemarkApiFacade.h"
#include "PlacemarkCreationDto.h"
#include "Sending.h"

namespace plom {

class ExistingObject {
 public:
  // The model has the record, which is updated when changes are saved. The attributes and the geometry are those of a
  // form without changes. For a new object, also pass the template's record: it defines how the heights in the form are
  // converted to those of the record. Without this record, no heights are converted.
  ExistingObject(PlacemarkInitializationViewModel model, std::vector<AttributeFieldDto> attributes,
                 const GeometryPtr& geometry, PlacemarkFullPtr templateRecord = nullptr);

  bool Matches(const PlacemarkCreationDto& form) const;
  // Returns a copy of the record with the form's changes. Only for objects without a template's record.
  PlacemarkFullPtr WithChanges(const PlacemarkCreationDto& form) const;
  // Saves changed attributes and a changed position with a request each, and shows a message about each outcome.
  Routine SaveChanges(Sending& sending, PlacemarkCreationDto form);
  void ShowInScene() const;
  bool IsRecordDeleted() const { return _isRecordDeleted; }  // by somebody else; detected by the last SaveChanges()

  // Returns a copy of a new object's geometry with the heights that its record stores.
  static GeometryDtoPtr WithRecordedHeights(const GeometryDtoPtr& placed, const PlacemarkDataViewModel& templateRecord);
  static FeatureLayerAddress LayerOf(const PlacemarkInitializationViewModel& model);
  static bool IsShownAt(const GeometryDtoPtr& placed, const Guid& dataSourceId, const std::string& placemarkId);

 private:
  Routine SaveAttributes(Task<PlacemarkFullPtr> reload, std::vector<AttributeFieldDto> changes);
  Routine SavePosition(Task<PlacemarkFullPtr> reload, GeometryDtoPtr placed);
  GeometryDtoPtr MergeWithRecord(const GeometryDtoPtr& placed) const;

  PlacemarkInitializationViewModel _model;
  // The form's values that the server has confirmed. If the outcome of a change is unknown, its values are missing
  // here, so that the next SaveChanges() sends them again.
  std::vector<AttributeFieldDto> _savedAttributes;
  std::vector<PointGeometry> _savedVertices;  // coordinates that may not be saved are NaN
  PlacemarkFullPtr _templateRecord;
  bool _isRecordDeleted = false;
};

// Reloads the layer if the scene shows the record at another position, for example because a colleague has moved it.
void ReloadIfMoved(const PlacemarkFullDataViewModel& record);

std::vector<AttributeFieldDto> ChangedAttributes(const std::vector<AttributeFieldDto>& before,
                                                 std::vector<AttributeFieldDto> now);

}  // namespace plom
