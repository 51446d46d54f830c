// What the backend tells of the models of buildings: where they come from, their nodes, and the attributes of one
// element. A node is one piece of a model, with a mesh of its own; an element is a thing in it, such as a door.
#pragma once

#include "GeoCoordinateJson.h"
#include "PlacemarkData.h"

namespace plom {

enum class BimNodeType { I3sMesh, IModel, GlbModel };
PLOM_DESCRIBE_ENUM(BimNodeType, I3sMesh, IModel, GlbModel)

enum class BimSourceType { SceneService, Kml, IModel, Bim360, ModelFile };
PLOM_DESCRIBE_ENUM(BimSourceType, SceneService, Kml, IModel, Bim360, ModelFile)

enum class BimNodeResourceType { Mesh, Texture };
PLOM_DESCRIBE_ENUM(BimNodeResourceType, Mesh, Texture)

enum class CullModeViewModel { Off, Front, Back };
PLOM_DESCRIBE_ENUM(CullModeViewModel, Off, Front, Back)

struct BimSourceViewModel {
  Guid Id;
  std::string Slug;
  BimSourceType Type = BimSourceType::SceneService;
};
PLOM_DESCRIBE(BimSourceViewModel, Id, Slug, Type)

struct MaterialDefinitionsViewModel {
  bool VertexRegions = false;  // the vertices tell which part of the picture is theirs
  std::string CullFace;        // "none", "front" or "back"
};
PLOM_DESCRIBE(MaterialDefinitionsViewModel, VertexRegions, CullFace)

struct ImageViewModel {
  int Size = 0;  // pixels a side
};
PLOM_DESCRIBE(ImageViewModel, Size)

struct TextureDefinitionsViewModel {
  std::optional<ImageViewModel> Image;
};
PLOM_DESCRIBE(TextureDefinitionsViewModel, Image)

struct OrientationViewModel {
  float Pitch = 0, Roll = 0, Yaw = 0;  // degrees
};
PLOM_DESCRIBE(OrientationViewModel, Pitch, Roll, Yaw)

// What is known of a node besides its place; which members are there depends on its type.
struct BimNodeMetadataViewModel {
  std::optional<BimNodeType> NodeType;
  std::optional<MaterialDefinitionsViewModel> MaterialDefinitions;  // I3sMesh, as the next
  std::optional<TextureDefinitionsViewModel> TextureDefinitions;
  std::string CategoryName;                             // IModel
  CullModeViewModel CullMode = CullModeViewModel::Off;  // IModel and GlbModel, as the next
  std::optional<OrientationViewModel> Orientation;

  bool HasTexture() const;  // one worth fetching
  bool HasRegions() const;
  // Which sides are left out: 0 none, 1 front, 2 back. std::out_of_range for a number that means nothing.
  int GetCullType() const;
};
PLOM_DESCRIBE(BimNodeMetadataViewModel, NodeType, MaterialDefinitions, TextureDefinitions, CategoryName, CullMode,
              Orientation)

struct BimNodeViewModel {
  std::string CompositeId;
  Guid LayerGroup;       // the scene layer it belongs to
  GeoCoordinate Origin;  // of the mesh's own coordinates
  BimNodeType Type = BimNodeType::I3sMesh;
  std::optional<BimNodeMetadataViewModel> Metadata;
  plom::AltitudeMode AltitudeMode = plom::AltitudeMode::RelativeToGround;
  bool ShowFullModel = false;  // also what lies farther away than the scene shows
  bool IsInteractive = false;  // its elements can be selected

  struct IdParts {
    Guid Source;
    std::string Second, Third, Fourth;  // the third is the same in all versions of a node
  };
  static IdParts ParseCompositeId(std::string_view compositeId);
};
PLOM_DESCRIBE(BimNodeViewModel, CompositeId, LayerGroup, Origin, Type, Metadata, AltitudeMode, ShowFullModel,
              IsInteractive)

using BimNodePtr = std::shared_ptr<const BimNodeViewModel>;

struct BimElementDataViewModel {
  std::string Id;
  JsonMap<std::string> Attributes;
};
PLOM_DESCRIBE(BimElementDataViewModel, Id, Attributes)

}  // namespace plom
