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
  // True if a point or a vertex keeps its recorded height when it is moved:
  // - A height above the ground always stays.
  // - If an existing object has no known height, its record stays unchanged until the user or a receiver sets a height.
  bool MustKeepRecordedHeight(const std::optional<double>& recordedHeight) const;

  const bool KeepsRecordedHeights, IsExistingObject;
  const Ref<plom::PointerPlacementController> PointerPlacement;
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
  Event<> LineOrSelectionChanged;  // after each change of the line or its selection, also by undo and redo

  // Starts with the vertices of the record. Throws std::invalid_argument if the record has a geometry that is not a
  // line.
  LineCreationController(const PlacemarkInitializationViewModel& initializationModel, Ref<TemplatePointer> pointer,
                         PointerPlacementController& pointerPlacementController);
  ~LineCreationController() override;

  PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const override;
  GeometryDtoPtr CreateGeometry() const override;

  bool HasActiveVertex() const { return _editedLine.ActiveVertex >= 0; }
  void AddPointRequest();
  // Move the active vertex to the pointer, or delete this vertex. If the user may mean another vertex, both functions
  // only ask the user to tap a vertex.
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
  const Vertex& ActiveVertex() const {
    return _editedLine.Vertices.at(static_cast<std::size_t>(_editedLine.ActiveVertex));
  }
  void LoadRecordedVertices(double poleHeight);
  void ComputeScenePositions(Line& line) const;
  Vertex CreateVertexAtPointer(int previousIndex, int nextIndex) const;
  void CopyDepthFromVertex(int sourceIndex, Vertex& vertex) const;
  bool CheckUserMeansActiveVertex() const;
  float HeightAboveGround(const Vertex& vertex) const;
  void CommitLineEdit(Line line);
  void CommitPlacedVertex(Line line, const char* messageKey);
  void SetLine(const Line& line);
  void SelectVertex(int vertexIndex);
  Vector3 WorldPositionOf(const GeoCoordinate& coordinate) const;

  const bool _hasAbsoluteHeights, _usesExternalReceiver;
  const PlacemarkFullPtr _lineRecord;  // for a new line, a copy of the template's record
  const Ref<TemplatePointer> _placementPointer;
  Ref<TemplateLineRenderer> _lineRenderer;
  Line _editedLine;
};

}  // namespace plom
