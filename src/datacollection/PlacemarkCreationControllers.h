// These classes create the geometry of an object, a point or a line, from the positions where the user puts the
// pointer.
#pragma once

#include "PointerPlacementController.h"
#include "TemplateLineRenderer.h"

namespace plom {

// Creates the geometry of the object that is being placed. Each placement needs a new instance.
class IPlacemarkCreationController {
 public:
  IPlacemarkCreationController(const PlacemarkInitializationViewModel& initializationModel,
                               PointerPlacementController& pointerPlacementController);
  virtual ~IPlacemarkCreationController() = default;

  virtual PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const = 0;
  // Returns null if a line has fewer than two vertices.
  virtual GeometryDtoPtr CreateGeometry() const = 0;

 protected:
  // True if a point must keep its recorded height when it is moved, even if that is missing. Heights above the ground
  // always stay. Unknown heights of an existing object stay until the user or a receiver sets one.
  bool MustKeepHeight(const std::optional<double>& recorded) const;

  const bool KeepsRecordedHeights, IsExistingObject;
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
  Event<> LineUpdated;  // after each change of the line or its selection, also by undo and redo

  // Starts with the vertices of the record. Throws std::invalid_argument if the record has a geometry that is not a
  // line.
  LineCreationController(const PlacemarkInitializationViewModel& initializationModel, Ref<TemplatePointer> pointer,
                         PointerPlacementController& pointerPlacementController);
  ~LineCreationController() override;

  PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const override;
  GeometryDtoPtr CreateGeometry() const override;

  bool HasActiveVertex() const { return _line.ActiveVertex >= 0; }
  void AddPointRequest();
  // Move the active vertex to the pointer, or delete it. If the user has not tapped this vertex and may mean another
  // one, these functions only ask the user to tap a vertex.
  void MoveSelectedPointRequested();
  void DeleteSelectedPointRequested();

 private:
  struct Vertex {
    PointDto Point;
    Vector3 Position{0};  // in the local space of _lineRenderer
  };
  struct Line {
    std::vector<Vertex> Vertices;
    int ActiveVertex = -1;  // -1: none
    bool IsActiveVertexTapped = false;
  };
  static std::vector<PointDto> PointsOf(const Line& line);
  void LoadRecordedVertices(double poleHeight);
  void ComputePositions(Line& line) const;
  Vertex VertexAtPointer(int before, int after) const;
  void CopyDepthOf(int source, Vertex& vertex) const;
  bool CheckActiveVertex() const;
  float HeightAboveGround(const Vertex& vertex) const;
  void ApplyEdit(Line line);
  void FinishPlacing(Line line, const char* message);
  void SetLine(const Line& line);
  void Select(int vertex);
  Vector3 WorldPositionOf(const GeoCoordinate& coordinate) const;

  const bool _hasAbsoluteHeights, _usesExternalReceiver;
  const PlacemarkFullPtr _lineRecord;  // for a new line, a copy of the template's record
  const Ref<TemplatePointer> _pointer;
  Ref<TemplateLineRenderer> _lineRenderer;
  Line _line;
};

}  // namespace plom
