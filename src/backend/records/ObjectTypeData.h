// The shape with which a placemark is drawn in the scene. Lengths are in metres.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "Json.h"

namespace plom {

// The value 4 is left out: Model3D is 5 although it is the fifth name.
enum class ObjectType : std::uint8_t { Unknown = 0, Point = 1, Line = 2, Area = 3, Model3D = 5 };
PLOM_DESCRIBE_ENUM(ObjectType, Unknown, Point, Line, Area, Model3D)

enum class PointSubtype { Unknown = 0, Object = 1, Manhole = 3, Custom = 4 };
PLOM_DESCRIBE_ENUM(PointSubtype, Unknown, Object, Manhole, Custom)

enum class LineSubtype { Pipe, Line };
// There is no Unknown here, unlike in PointSubtype. A value-initialized LineSubtype is Pipe.
PLOM_DESCRIBE_ENUM(LineSubtype, Pipe, Line)

enum class CustomType { Lateral };
PLOM_DESCRIBE_ENUM(CustomType, Lateral)

enum class Point3DShape : std::uint8_t {
  // The values follow from the order, from 0 here to 30 for ManholeBoxType1. Inserting a shape in
  // between shifts the numbers of all later ones.
  Cylinder,
  Rectangle,
  Sphere,
  TriangularPyramid,
  SquarePyramid,
  Cone,
  TriangularPrism,
  SquarePrism,
  Rhombus,
  HexagonPrism,
  HalfSphere,
  Cuboid,
  ManholeSymmetric,
  ManholeAsymmetric,
  Dodecahedron,
  Icosahedron,
  Diamond,
  ManholeSymmetricType1,
  ManholeSymmetricType2,
  ManholeAsymmetricType1,
  ManholeAsymmetricType2,
  ManholeRoundType1,
  ManholeRoundType2,
  ManholeRoundType3,
  ManholeSquareType1,
  ManholeSquareType2,
  ManholeSquareType3,
  ManholeSquareType4,
  ManholeCylinderType1,
  ManholeCylinderType2,
  ManholeBoxType1
};
// Repeats the names by hand, so a new shape needs an entry in both lists.
PLOM_DESCRIBE_ENUM(Point3DShape, Cylinder, Rectangle, Sphere, TriangularPyramid, SquarePyramid, Cone, TriangularPrism,
                   SquarePrism, Rhombus, HexagonPrism, HalfSphere, Cuboid, ManholeSymmetric, ManholeAsymmetric,
                   Dodecahedron, Icosahedron, Diamond, ManholeSymmetricType1, ManholeSymmetricType2,
                   ManholeAsymmetricType1, ManholeAsymmetricType2, ManholeRoundType1, ManholeRoundType2,
                   ManholeRoundType3, ManholeSquareType1, ManholeSquareType2, ManholeSquareType3, ManholeSquareType4,
                   ManholeCylinderType1, ManholeCylinderType2, ManholeBoxType1)

struct ObjectTypeDataViewModel {
  // Also makes the type polymorphic, which the dynamic casts in the converter and in the two
  // checks below require.
  virtual ~ObjectTypeDataViewModel() = default;
  // No derived class sets this. A ManholePointDataViewModel created in code says Unknown until
  // ObjectType is assigned.
  plom::ObjectType ObjectType = plom::ObjectType::Unknown;

  // Needs both the matching class and ObjectType Point, so it is false for a manhole whose
  // ObjectType has not been set.
  bool IsPointOfType(PointSubtype subtype) const;
  bool IsLineOfType(LineSubtype subtype) const;
};
PLOM_DESCRIBE(ObjectTypeDataViewModel, ObjectType)

using ObjectTypeDataPtr = std::shared_ptr<ObjectTypeDataViewModel>;

struct PointDataViewModel : ObjectTypeDataViewModel {
  // Being a method, the subtype follows from the class and cannot contradict it. Inside the class
  // this name hides the enum, hence the prefix "plom::".
  virtual plom::PointSubtype PointSubtype() const = 0;
  bool DisplayAtCalibration = false;
};
PLOM_DESCRIBE_DERIVED(PointDataViewModel, ObjectTypeDataViewModel, DisplayAtCalibration)

struct ObjectPointDataViewModel final : PointDataViewModel {
  plom::PointSubtype PointSubtype() const override { return plom::PointSubtype::Object; }
  std::string EnclosedShape;  // name of a mesh that is shown inside the object's body; may be empty
  // A missing size is nullopt, which stays distinct from a size of 0.
  std::optional<double> BoundingBoxWidth;
  std::optional<double> BoundingBoxHeight;
  std::optional<Point3DShape> BoundingBoxShape;
  std::optional<double> UndergroundConnectorDepth;
};
PLOM_DESCRIBE_DERIVED(ObjectPointDataViewModel, PointDataViewModel, EnclosedShape, BoundingBoxWidth, BoundingBoxHeight,
                      BoundingBoxShape, UndergroundConnectorDepth)

struct ManholePointDataViewModel final : PointDataViewModel {
  plom::PointSubtype PointSubtype() const override { return plom::PointSubtype::Manhole; }
  std::optional<double> Diameter;
  bool DefaultMaterial = false;
  // Has a default, while the BoundingBoxShape of an object point can be missing.
  Point3DShape Shape = Point3DShape::Cylinder;
};
PLOM_DESCRIBE_DERIVED(ManholePointDataViewModel, PointDataViewModel, Diameter, DefaultMaterial, Shape)

struct CustomPointDataViewModel final : PointDataViewModel {
  plom::PointSubtype PointSubtype() const override { return plom::PointSubtype::Custom; }
  plom::CustomType CustomType = plom::CustomType::Lateral;
  JsonMap<std::string> DynamicProperties;
};
PLOM_DESCRIBE_DERIVED(CustomPointDataViewModel, PointDataViewModel, CustomType, DynamicProperties)

struct UnknownPointDataViewModel final : PointDataViewModel {
  // Stands for points whose subtype has no class of its own. Their specific members are not kept,
  // so they are gone when the point is written again.
  plom::PointSubtype PointSubtype() const override { return plom::PointSubtype::Unknown; }
};
PLOM_DESCRIBE_DERIVED(UnknownPointDataViewModel, PointDataViewModel)

struct LineDataViewModel : ObjectTypeDataViewModel {
  virtual plom::LineSubtype LineSubtype() const = 0;
  // Test has_value() and the value separately: an optional that holds false still converts to true
  // in a condition.
  std::optional<bool> IsForwardDirection;  // true if the flow follows the order of the vertices
  bool DisplayAtCalibration = false;
};
PLOM_DESCRIBE_DERIVED(LineDataViewModel, ObjectTypeDataViewModel, IsForwardDirection, DisplayAtCalibration)

struct PipeLineDataViewModel final : LineDataViewModel {
  plom::LineSubtype LineSubtype() const override { return plom::LineSubtype::Pipe; }
  std::optional<double> Diameter;
};
PLOM_DESCRIBE_DERIVED(PipeLineDataViewModel, LineDataViewModel, Diameter)

struct PlainLineDataViewModel final : LineDataViewModel {
  // Lines read with an unknown subtype also become this class, and are therefore written as Line.
  plom::LineSubtype LineSubtype() const override { return plom::LineSubtype::Line; }
  std::optional<double> Width;
  std::optional<double> Height;
};
PLOM_DESCRIBE_DERIVED(PlainLineDataViewModel, LineDataViewModel, Width, Height)

struct AreaDataViewModel final : ObjectTypeDataViewModel {
  // An area has no subtype, so the converter writes it in a branch of its own.
  std::optional<double> Height;
};
PLOM_DESCRIBE_DERIVED(AreaDataViewModel, ObjectTypeDataViewModel, Height)

struct CustomDataViewModel final : ObjectTypeDataViewModel {
  plom::CustomType CustomType = plom::CustomType::Lateral;
};
PLOM_DESCRIBE_DERIVED(CustomDataViewModel, ObjectTypeDataViewModel, CustomType)

// The JSON members "ObjectType" and "PointSubtype" or "LineSubtype" decide which C++ type is read. Writing includes
// these members.
template <>
struct JsonConverter<ObjectTypeDataPtr> {
  // Gives null for a JSON null. "ObjectType" is required, and so is the subtype of a point or
  // line.
  static ObjectTypeDataPtr Read(const JsonValue& value);
  // A new class needs a branch here as well as in Read. Without it, the object is written as the
  // base class, with ObjectType alone.
  static void Write(JsonWriter& writer, const ObjectTypeDataPtr& data);
};

// A response of the backend with a single value.
template <class T>
struct ValueViewModel {
  // The braces give a number the value 0 and a pointer null until a response is read.
  T Data{};
};
// Describes the template for every T. The pointer parameter is unnamed and never read: its type
// alone selects this overload.
template <class T, class Visitor>
constexpr void DescribeRecord(ValueViewModel<T>*, Visitor&& visit) {
  visit(std::string_view("Data"), &ValueViewModel<T>::Data);
}

}  // namespace plom
