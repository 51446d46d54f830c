// Base class of renderers that store a separate altitude for each vertex.
#pragma once

#include "VertexRenderer.h"

namespace plom {

class AbstractRenderer : public VertexRenderer {
 public:
  const std::vector<float>& Altitudes() const { return _altitudes; }
  virtual void SetAltitudes(std::vector<float> altitudes) { _altitudes = std::move(altitudes); }

 private:
  std::vector<float> _altitudes;
};

}  // namespace plom
