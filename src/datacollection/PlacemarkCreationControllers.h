// What becomes of the pointer's places: a point, or a line of many.
#pragma once

#include "PointerPlacementController.h"
#include "TemplateLineRenderer.h"
#include "TemplateMetaInfoProvider.h"

namespace plom {

// For one placement.
class IPlacemarkCreationController {
 public:
  IPlacemarkCreationController(GnssMode currentGnssMode, const PlacemarkInitializationViewModel& initializationModel,
                               PointerPlacementController& pointerPlacementController);
  virtual ~IPlacemarkCreationController() = default;

  TemplateMetaInfoProvider Place;  // of the pointer

  virtual PlacementControlType DefaultPlacementControl() const = 0;
  virtual PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const = 0;
  // None while a line has no length.
  virtual GeometryDtoPtr CreateGeometry() const = 0;
  // The pointer stands where a receiver has measured it.
  bool IsAtFix() const { return Place.IsLastReadDataValid() && !Place.MetaInfo().ManualCorrection; }

 protected:
  // Whether a point keeps the height that it has on record where the pointer stands, also none: one that was not known
  // stays so until the user sets it or a receiver measures it.
  bool KeepsHeight(const std::optional<double>& recorded) const;

  const bool KeepsOwnHeights, IsOnRecord;
  const Ref<plom::PointerPlacementController> Placement;
};

class PointCreationController : public IPlacemarkCreationController {
 public:
  PointCreationController(GnssMode currentGnssMode, const PlacemarkInitializationViewModel& initializationModel,
                          PointerPlacementController& pointerPlacementController);

  PlacementControlType DefaultPlacementControl() const override { return PlacementControlType::Hand; }
  PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const override;
  GeometryDtoPtr CreateGeometry() const override;

 private:
  std::optional<double> _recordedHeight;
};

class LineCreationController : public IPlacemarkCreationController, public Subscriber {
 public:
  Event<const UndoRedoCommand&> LineEditionEvent;
  Event<> LineShown;  // after each edit, also when it is undone

  // Begins with the vertices that the record has. Another geometry than a line is an std::invalid_argument.
  LineCreationController(GnssMode currentGnssMode, const PlacemarkInitializationViewModel& initializationModel,
                         Ref<TemplatePointer> pointer, PointerPlacementController& pointerPlacementController);
  ~LineCreationController() override;

  PlacementControlType DefaultPlacementControl() const override { return PlacementControlType::Auto; }
  PlacementStrategyType ChoosePlacementStrategy(const InitialData& initialData) const override;
  GeometryDtoPtr CreateGeometry() const override;

  bool HasActiveVertex() const { return _line.Active >= 0; }
  // Each gives the change that its user has asked for, by where the pointer is now; none where he was told why not.
  using Change = std::function<void()>;
  Change AddPointRequest();
  // These two take the vertex that the user has tapped. Without a tap they take the active one of a new line unless the
  // pointer is nearer to another. On record it has to be beside that one, or beside none and he has just added it
  // there. Else they only tell him to tap one.
  Change MoveSelectedPointRequested();
  Change DeleteSelectedPointRequested();

 private:
  struct Vertex {
    PointDto Point;
    Vector3 Position{0};  // in the line's own frame
  };
  enum class ChosenBy { Nobody, Adding, Tap };  // the active one, by the user
  struct Line {
    std::vector<Vertex> Vertices;
    int Active = -1;  // none
    ChosenBy Chosen = ChosenBy::Nobody;
    Vector3 ChosenFrom{0};  // where the user stood when he added it, in the world
  };
  static std::vector<PointDto> PointsOf(const Line& line);
  void AddTemplateVertices(double poleHeight);
  void PlaceAsRecorded(Line& line) const;
  Vertex VertexAtPointer(int before, int after) const;
  bool IsActiveVertexMeant() const;
  Vector3 PointerOnLevel() const;
  enum class PressKind { Placing, Deleting };
  struct Press {
    PressKind Kind;
    double At;  // monotonic seconds
    Vector3 From;
  };
  static Press PressNow(PressKind kind);
  bool IsPressedAgain(PressKind kind) const;
  Change Placing(const Line& line, const char* notice);
  float HeightAboveGround(const Vertex& vertex) const;
  void Edit(Line line);
  void Show(const Line& line);
  void Select(int vertex);
  Vector3 WorldPositionOf(const GeoCoordinate& coordinate) const;

  const bool _isAbsolute, _isExternal;
  const PlacemarkFullPtr _record;  // or a template
  const Ref<TemplatePointer> _pointer;
  Ref<TemplateLineRenderer> _renderer;
  Line _line;
  std::optional<Press> _lastPress;  // that has changed the line last, unless something else has since
};

}  // namespace plom
