// The model of a station hall in each format in which the backend sends models. The roof's frame of tubes and balls has
// some 200,000 triangles.
#pragma once

#include "GlbWriter.h"

namespace plom {

class DemoBuilding {
 public:
  static constexpr int FULL_LENGTH = 30;  // metres to the east. Each metre has 7,000 triangles
  static constexpr int WIDTH = 15;        // metres to the north

  explicit DemoBuilding(int length = FULL_LENGTH);

  enum class Finish { Tiles, Bricks, Wood, Steel, Glass };
  struct Element {
    std::string Name;
    Finish Surface;
    MeshData Shape;  // x east, y north, z up, from the hall's south-western corner. Front faces are counter-clockwise
  };
  // An element's id is its index in the list.
  const std::vector<Element>& Elements() const { return _elements; }
  std::size_t TriangleCount() const;

  // These functions return the files of the model. Only the GLB file has other axes than Element::Shape.
  std::string CreateI3sMesh(bool hasNormals = true) const;  // if hasNormals is false, all normals are 0
  std::string CreateI3sTexture() const;
  std::string CreateIModel() const;
  std::string CreateGlb(GlbWriter::Compression compression = GlbWriter::Compression::None) const;  // x east, y up, z south

 private:
  Element& AddElement(std::string name, Finish surface);
  void AddBox(std::string name, Finish surface, const Vector3& low, const Vector3& high);
  void AddRoofSection(int east);

  std::vector<Element> _elements;
};

}  // namespace plom
