// Events from focus, speech and hands. A phone has only its pointer, which Focusable converts to focus. A device with
// other inputs needs an IInputSystem in its scene.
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
  bool IsNear = false;            // the hand touches the object
  std::optional<PointerHit> Hit;  // nullopt if it hits nothing
};

class IInputSystem {
 public:
  virtual ~IInputSystem() = default;
  virtual void RegisterHandler(ISpeechHandler& handler) = 0;
  virtual void UnregisterHandler(ISpeechHandler& handler) = 0;
  virtual std::vector<HandPointer> HandPointers() const = 0;  // of all tracked hands
};

}  // namespace plom
