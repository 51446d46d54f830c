// What becomes of the pointer's places: a point, or a line of many.
#pragma once

#include "PointerPlacementController.h"
#include "TemplateLineRenderer.h"

namespace plom {

// For one placement.
class IPlacemarkCreationController {
 public:
  IPlacemarkCreationController(const PlacemarkInitializationViewModel& initializationModel,
                               PointerPlacementController& pointerPlacementController);
  virtual ~IPlacemarkCreationController() = default;

  virtual PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const = 0;
  // None while a line has no length.
  virtual GeometryDtoPtr CreateGeometry() const = 0;

 protected:
  // Whether a point keeps the height that it has on record where the pointer stands, also none: one that was not known
  // stays so until the user sets it or a receiver measures it.
  bool KeepsHeight(const std::optional<double>& recorded) const;

  const bool KeepsOwnHeights, IsExistingObject;
  const Ref<plom::PointerPlacementController> Placement;
};

class PointCreationController : public IPlacemarkCreationController {
 public:
  PointCreationController(const PlacemarkInitializationViewModel& initializationModel,
                          PointerPlacementController& pointerPlacementController);

  PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const override;
  GeometryDtoPtr CreateGeometry() const override;

 private:
  std::optional<double> _recordedHeight;
};

class LineCreationController : public IPlacemarkCreationController, public Subscriber {
 public:
  Event<const UndoRedoCommand&> LineEditionEvent;
  Event<> LineUpdated;  // after each edit, also when it is undone

  // Begins with the vertices that the record has. Another geometry than a line is an std::invalid_argument.
  LineCreationController(const PlacemarkInitializationViewModel& initializationModel, Ref<TemplatePointer> pointer,
                         PointerPlacementController& pointerPlacementController);
  ~LineCreationController() override;

  PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const override;
  GeometryDtoPtr CreateGeometry() const override;

  bool HasActiveVertex() const { return _line.Active >= 0; }
  void AddPointRequest();
  // These two take the vertex that the user has tapped. Without a tap they take the active one if the pointer is nearer
  // to none, and on record also beside it. Else they only tell him to tap one.
  void MoveSelectedPointRequested();
  void DeleteSelectedPointRequested();

 private:
  struct Vertex {
    PointDto Point;
    Vector3 Position{0};  // in the line's own frame
  };
  struct Line {
    std::vector<Vertex> Vertices;
    int Active = -1;        // none
    bool IsTapped = false;  // the active one, by the user
  };
  static std::vector<PointDto> PointsOf(const Line& line);
  void AddTemplateVertices(double poleHeight);
  void PlaceAsRecorded(Line& line) const;
  Vertex VertexAtPointer(int before, int after) const;
  void TakeDepthOf(int before, Vertex& vertex) const;
  bool IsActiveVertexMeant() const;
  float HeightAboveGround(const Vertex& vertex) const;
  void Edit(Line line);
  void Put(Line line, const char* notice);
  void Show(const Line& line);
  void Select(int vertex);
  Vector3 WorldPositionOf(const GeoCoordinate& coordinate) const;

  const bool _isAbsolute, _isExternal;
  const PlacemarkFullPtr _record;  // or a template
  const Ref<TemplatePointer> _pointer;
  Ref<TemplateLineRenderer> _renderer;
  Line _line;
};

}  // namespace plom
