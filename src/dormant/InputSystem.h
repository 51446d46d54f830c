// What focus, speech and hands tell. A phone has only its pointer, which Focusable turns into focus; a device with more
// brings an IInputSystem in its scene.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Pointers.h"

namespace plom {

struct FocusEvent {
  Ref<SceneObject> NewFocusedObject, PreviousFocusedObject;
  bool IsUsed = false;
};

struct SpeechEvent {
  std::string Keyword;
  bool IsUsed = false;
};

class ISpeechHandler {
 public:
  virtual ~ISpeechHandler() = default;
  virtual void OnSpeechKeywordRecognized(SpeechEvent& event) = 0;
};

struct HandPointer {
  bool IsNear = false;            // touches what it points at
  std::optional<PointerHit> Hit;  // or none
};

class IInputSystem {
 public:
  virtual ~IInputSystem() = default;
  virtual void RegisterHandler(ISpeechHandler& handler) = 0;
  virtual void UnregisterHandler(ISpeechHandler& handler) = 0;
  virtual std::vector<HandPointer> HandPointers() const = 0;  // of all tracked hands
};

}  // namespace plom
