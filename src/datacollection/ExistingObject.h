// An object that the organisation has on record, as its form tells of it. What differs from the record is sent as a
// correction, whether the object has stood there for years or was made a minute ago. What the user has not touched
// stays as it is on record by then: a colleague may work on the same thing.
#pragma once

#include "PlacemarkApiFacade.h"
#include "PlacemarkCreationDto.h"
#include "Sending.h"

namespace plom {

class ExistingObject {
 public:
  // The record, which follows what is saved, and what the form gives for it. The heights of a new object's form are as
  // placed; the example tells how its record counts them. Without one they are the record's own.
  ExistingObject(PlacemarkInitializationViewModel model, std::vector<AttributeFieldDto> attributes,
                 const GeometryPtr& geometry, PlacemarkFullPtr example = nullptr);

  bool Matches(const PlacemarkCreationDto& form) const;
  // A copy of the record as that form, with the record's own heights, would have it.
  PlacemarkFullPtr With(const PlacemarkCreationDto& form) const;
  // Each part that differs is tried, and the user is told of each.
  Routine Correct(Sending& sending, PlacemarkCreationDto form);
  void ShowInScene() const;
  bool IsRecordDeleted() const { return _isGone; }  // since the last correction was tried

  // A new object's geometry with its heights as the record will count them, like the example's.
  static GeometryDtoPtr WithRecordedHeights(const GeometryDtoPtr& placed, const PlacemarkDataViewModel& example);
  static FeatureLayerAddress LayerOf(const PlacemarkInitializationViewModel& model);
  static bool IsStandingAt(const GeometryDtoPtr& placed, const Guid& dataSourceId, const std::string& placemarkId);

 private:
  Routine SaveAttributes(Task<PlacemarkFullPtr> reading, std::vector<AttributeFieldDto> changes);
  Routine SavePosition(Task<PlacemarkFullPtr> reading, GeometryDtoPtr placed);
  GeometryDtoPtr AsToBeRecorded(const GeometryDtoPtr& placed) const;

  PlacemarkInitializationViewModel _model;
  // As far as it is known: what may have changed on record without an answer is sent again with the next correction.
  std::vector<AttributeFieldDto> _attributes;
  std::vector<PointGeometry> _corners;  // what may have changed is no number
  PlacemarkFullPtr _example;
  bool _isGone = false;
};

// Where a colleague has moved what still stands elsewhere in the scene, the scene reads it again.
void ReloadIfMoved(const PlacemarkFullDataViewModel& record);

std::vector<AttributeFieldDto> ChangedAttributes(const std::vector<AttributeFieldDto>& before,
                                                 std::vector<AttributeFieldDto> now);

}  // namespace plom
