// Creates the scene objects of a placemark from its record. Each kind of object has its own loader, which
// PlacemarkBuilder chooses.
#pragma once

#include "ILog.h"
#include "ISceneManager.h"
#include "OnSurface.h"
#include "PlacemarkRef.h"

namespace plom {

// The objects of a new placemark. They have no parent: the caller must set it. Their y is relative to the terrain's
// root, or to the ellipsoid's root for an object with an absolute height.
struct LoadedPlacemarkParts {
  Ref<SceneObject> PlacemarkContainer;
  Ref<SceneObject> Projection;  // the mark on the ground
};

class PlacemarkLoader {
 public:
  PlacemarkLoader(ObjectType objectType, ISceneManager& sceneManager);
  virtual ~PlacemarkLoader() = default;

  // Creates the objects of a placemark. startCoordinates is the scene's geographic origin. Its altitude is ignored, as
  // heights are measured from the ellipsoid or the terrain. Throws an exception if the record does not fit this loader.
  LoadedPlacemarkParts Load(const PlacemarkPtr& placemark, const GeoCoordinate& startCoordinates,
                            bool ignoreObjectTypeValidation = false);
  // True if the placemark's height is measured from the ellipsoid, false if it is measured from the terrain.
  virtual bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const;

  static std::string FormPlacemarkName(const PlacemarkBaseDataViewModel& placemark);  // such as "17_Point_Manhole"
  static std::string FormProjectionName(const std::string& placemarkName) { return placemarkName + "_Projection"; }
  static Vector3 GetWorldCoordinatesFromGeodetic(const GeoCoordinate& coordinate, const GeoCoordinate& origin);
  static bool IsZeroAltitude(double metres);
  // True if the record has a height other than 0.
  static bool HasAltitude(const PlacemarkBaseDataViewModel& placemark);

 protected:
  virtual LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) = 0;
  virtual void ValidateObjectType(const PlacemarkBaseDataViewModel& placemark) const;
  virtual void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const = 0;
  static void ValidateGeometryType(const PlacemarkBaseDataViewModel& placemark,
                                   const std::vector<GeometryType>& expectedTypes);

  HeightReference HeightReferenceFor(bool isAbsoluteElevation) const;
  // True if a point of a new object is below the ground. Must be called before the object follows the relief of the
  // terrain.
  bool IsUnderground(const Vector3& point, bool isAbsoluteElevation) const;
  // Stores in the container which objects are the placemark and its mark, and whether the placemark is underground.
  static PlacemarkInformationHelper& ConfigureInformationHelper(SceneObject& container, SceneObject& placemarkObject,
                                                                SceneObject& projection,
                                                                const PlacemarkBaseDataViewModel& placemark,
                                                                bool isUnderground);
  // Create the mark of a line or a point on the ground. The mark of a line has arrows if the direction is given.
  // heightAboveGround is in metres.
  Ref<SceneObject> CreateLineProjection(const PlacemarkBaseDataViewModel& placemark, const std::vector<Vector3>& line,
                                        float heightAboveGround, std::optional<bool> direction) const;
  Ref<SceneObject> CreatePointProjection(const PlacemarkBaseDataViewModel& placemark, const Vector3& position,
                                         float width = 0.3f) const;
  // Adds a label above the object if the record has one. altitude is the object's height above the surface.
  void AddLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container, const SceneObject& object,
                double altitude, const HeightReference& heightReference) const;
  // Adds a marker at the point whose depth is shown to the user, normally the highest or lowest point of the object.
  // metresAboveObject is the height of this point above the object's position.
  static void AddDepthMarker(SceneObject& object, float metresAboveObject);
  // Creates the ball that represents a record whose type is unknown, or whose loader has failed.
  static Ref<SceneObject> CreateFallbackBall(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                             const Vector3& position, double altitude,
                                             const HeightReference& heightReference);
  ISceneManager& Scene() const { return *_sceneManager; }
  // Returns the height of the terrain's root above the flat ground in metres.
  float RootHeightAboveGround() const { return -Scene().GetFlatGroundHeight(); }
  static ILog& Log();

 private:
  ObjectType _objectType;
  Ref<ISceneManager> _sceneManager;
};

// Stores one material for each colour, so that placemarks with the same colour share it.
class MaterialsByColour {
 public:
  MaterialPtr Get(const std::string& colour);

 private:
  std::map<std::string, MaterialPtr> _materialsByColour;
};
MaterialPtr NewPlacemarkMaterial(const std::string& colour);

}  // namespace plom
