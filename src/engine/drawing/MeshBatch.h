// Draws the solid meshes below its object in one call for each material. Each stays an object with a renderer of its
// own, which draws it again as soon as anything about it changes, or while the whole is seen through. What a mesh holds
// stays as it is from then on.
#pragma once

#include "Renderer.h"

namespace plom {

class MeshBatch : public Renderer {
 public:
  // Once no more has come or changed for a moment.
  void MergeWhenStable();

  Bounds BoundsAt(const Matrix4& place) const override;
  void AddTo(DrawList& list) const override;
  void OnEnabled() override;
  void OnDisabled() override;

 private:
  friend class Renderer;
  struct Part {
    Ref<MeshRenderer> Drawn;
    MeshPtr Shape;
    Matrix4 Place;  // below the group's object
    std::vector<MaterialPtr> Looks;
    bool operator==(const Part&) const = default;
  };
  struct Piece {  // small enough to be handed over within a frame
    MeshPtr Shape;
    std::size_t FirstPart, EndPart;
  };

  void PartChanged();
  std::vector<Part> FindParts() const;
  void Join();
  void Build();
  void Release();  // each draws itself again

  std::vector<Part> _parts;
  std::vector<Piece> _pieces;  // of these parts
  bool _isJoined = false;
};

}  // namespace plom
