// Records from the backend about the models of buildings: their sources, their nodes, and the attributes of an element.
// A node is a part of a model with a mesh of its own. An element is an object in the model, such as a door.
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
  bool VertexRegions = false;  // the mesh's file assigns a region of the texture to each vertex
  std::string CullFace;        // "none", "front" or "back"
};
PLOM_DESCRIBE(MaterialDefinitionsViewModel, VertexRegions, CullFace)

struct ImageViewModel {
  int Size = 0;  // width and height in pixels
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

// Properties of a node. The comment beside a member lists the types of nodes that have it.
struct BimNodeMetadataViewModel {
  std::optional<BimNodeType> NodeType;
  std::optional<MaterialDefinitionsViewModel> MaterialDefinitions;  // I3sMesh
  std::optional<TextureDefinitionsViewModel> TextureDefinitions;    // I3sMesh
  std::string CategoryName;                                         // IModel
  CullModeViewModel CullMode = CullModeViewModel::Off;              // IModel and GlbModel
  std::optional<OrientationViewModel> Orientation;                  // IModel and GlbModel

  bool HasTexture() const;  // false if the texture is missing, or so small that it is only a placeholder
  bool HasRegions() const;
  // Returns which side of the triangles is not drawn: 0 none, 1 front, 2 back. Throws std::out_of_range if CullMode is
  // invalid.
  int GetCullType() const;
};
PLOM_DESCRIBE(BimNodeMetadataViewModel, NodeType, MaterialDefinitions, TextureDefinitions, CategoryName, CullMode,
              Orientation)

struct BimNodeViewModel {
  std::string CompositeId;
  Guid LayerGroup;       // the node's scene layer
  GeoCoordinate Origin;  // position of the mesh's origin
  BimNodeType Type = BimNodeType::I3sMesh;
  std::optional<BimNodeMetadataViewModel> Metadata;
  plom::AltitudeMode AltitudeMode = plom::AltitudeMode::RelativeToGround;
  bool ShowFullModel = false;  // if true, parts beyond the scene's visible distance are shown, too
  bool IsInteractive = false;  // the user can select its elements

  // The four parts of a composite id. Source and Third are the same in all versions of a node.
  struct IdParts {
    Guid Source;
    std::string Second, Third, Fourth;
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
