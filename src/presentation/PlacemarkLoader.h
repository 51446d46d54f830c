// Turns a placemark's record into scene objects. One loader for each kind of object; the placemarks manager chooses.
#pragma once

#include "ILog.h"
#include "ISceneManager.h"
#include "OnSurface.h"
#include "PlacemarkRef.h"

namespace plom {

// Built at the top of the scene; whoever asked for them gives them their parents. The origin is the camera, so that the
// ground lies the user's height below it.
struct LoadedPlacemarkParts {
  Ref<SceneObject> PlacemarkContainer;
  Ref<SceneObject> Projection;  // marks the placemark on the ground
};

class PlacemarkLoader {
 public:
  PlacemarkLoader(ObjectType objectType, ISceneManager& sceneManager);
  virtual ~PlacemarkLoader() = default;

  // The start coordinates are the scene's geographic origin; their altitude does not count, as heights are measured
  // from the ellipsoid or the terrain. Throws when the record does not fit the loader.
  LoadedPlacemarkParts Load(const PlacemarkPtr& placemark, const GeoCoordinate& startCoordinates,
                            bool ignoreObjectTypeValidation = false);
  // Whether its height is measured from the ellipsoid instead of the terrain.
  virtual bool IsAbsoluteElevation(const PlacemarkBaseDataViewModel& placemark) const;

  static std::string FormPlacemarkName(const PlacemarkBaseDataViewModel& placemark);  // "17_Point_Manhole"
  static std::string FormProjectionName(const std::string& placemarkName) { return placemarkName + "_Projection"; }
  static Vector3 GetWorldCoordinatesFromGeodetic(const GeoCoordinate& coordinate, const GeoCoordinate& origin);
  static bool IsZeroAltitude(double metres);
  // Whether its record says how high or deep it lies.
  static bool HasAltitude(const PlacemarkBaseDataViewModel& placemark);

 protected:
  virtual LoadedPlacemarkParts RunLoad(const PlacemarkPtr& placemark, const GeoCoordinate& origin) = 0;
  virtual void ValidateObjectType(const PlacemarkBaseDataViewModel& placemark) const;
  virtual void ValidatePlacemarkData(const PlacemarkBaseDataViewModel& placemark) const = 0;
  static void ValidateGeometryType(const PlacemarkBaseDataViewModel& placemark,
                                   const std::vector<GeometryType>& expected);

  HeightReference HeightReferenceFor(bool isAbsoluteElevation) const;
  // For a point of what was just built, before it follows the relief of the terrain.
  bool IsUnderground(const Vector3& point, bool isAbsoluteElevation) const;
  // What the container tells about its parts.
  static PlacemarkInformationHelper& ConfigureInformationHelper(SceneObject& container, SceneObject& placemarkObject,
                                                                SceneObject& projection,
                                                                const PlacemarkBaseDataViewModel& placemark,
                                                                bool isUnderground);
  // Marks on the ground. A line's has arrows when its direction is known; the height is that above the ground.
  Ref<SceneObject> CreateLineProjection(const PlacemarkBaseDataViewModel& placemark, const std::vector<Vector3>& line,
                                        float height, std::optional<bool> direction) const;
  Ref<SceneObject> CreatePointProjection(const PlacemarkBaseDataViewModel& placemark, const Vector3& place,
                                         float width = 0.3f) const;
  // Above the object, when the record asks for one; the altitude is the object's own.
  void AddLabel(const PlacemarkBaseDataViewModel& placemark, SceneObject& container, const SceneObject& object,
                double altitude, const HeightReference& frame) const;
  // What lies deepest of an object, or stands highest, so many metres above its own place.
  static void AddDepthMarker(SceneObject& object, float metresAbove);
  // The ball that stands for records without a look of their own.
  static Ref<SceneObject> CreateUnknownObject(const PlacemarkBaseDataViewModel& placemark, SceneObject& container,
                                              const Vector3& place, double altitude, const HeightReference& frame);
  ISceneManager& Scene() const { return *_sceneManager; }
  float UserHeight() const { return -Scene().GetFlatGroundHeight(); }  // when the scene began
  static ILog& Log();

 private:
  ObjectType _objectType;
  Ref<ISceneManager> _sceneManager;
};

// Materials of placed objects, one for each colour.
class MaterialsByColour {
 public:
  MaterialPtr Get(const std::string& colour);

 private:
  std::map<std::string, MaterialPtr> _materials;
};
MaterialPtr NewPlacemarkMaterial(const std::string& colour);

}  // namespace plom
