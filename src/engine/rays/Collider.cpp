/*
 * Tells the scene's collider tree when a collider is enabled, disabled or has changed bounds.
 */
#include "Collider.h"

#include "ColliderTree.h"

namespace plom {

void Collider::OnEnabled() { ColliderTree::OfScene().Add(*this); }
void Collider::OnDisabled() { ColliderTree::OfScene().Remove(*this); }
void Collider::OnBoundsChanged() { ColliderTree::OfScene().MarkChanged(*this); }

}  // namespace plom
