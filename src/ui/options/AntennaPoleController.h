// Edits whether the receiver's antenna is on a pole, and the pole's height. The user reads and types the height in
// centimetres.
#pragma once

#include "ApplicationOptionsManager.h"
#include "Rows.h"

namespace plom {

class AntennaPoleController : public Component {
 public:
  static constexpr float MAX_POLE_HEIGTH = 1000;  // centimetres
  ElevationPoleChangedEvent OnElevationPoleChanged;
  Ref<Toggle> PoleToggle;
  Ref<InputField> HeightInputField;

  void Init(const ElevationPole& pole, bool isExternalOnlyGnss);  // call this only once
  // Enables or disables the editor. The height stays disabled if no pole is used.
  void UpdateItemsActivity(bool isInteractable);
  const ElevationPole& GetPole() const { return _pole; }
  // Parses a height in centimetres and clamps it to [0, MAX_POLE_HEIGTH]. Accepts "." and "," as decimal separators.
  // Returns std::nullopt if the text is not a number.
  static std::optional<float> GetHeight(std::string text);

 private:
  void OnPoleToggled(bool isEnabled);
  void OnHeightTyped(const std::string& text);
  std::string HeightText() const;
  ElevationPole _pole;
  bool _isInteractable = false;
};

AntennaPoleController& AddPoleEditor(SceneObject& list);

}  // namespace plom
