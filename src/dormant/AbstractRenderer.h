// The base of a shape whose vertices have altitudes of their own.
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
