// Base class of renderers whose vertices each have an altitude, apart from their positions.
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
