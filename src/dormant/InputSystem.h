// Input by focus, speech and hands. A device with speech or hand input needs an IInputSystem in its scene. A phone
// needs none: Focusable creates focus events from touches and other pointers.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Pointers.h"

namespace plom {

struct FocusEvent {
  Ref<SceneObject> NewFocusedObject, PreviousFocusedObject;
  bool IsHandled = false;
};

struct SpeechEvent {
  std::string Keyword;
  bool IsHandled = false;
};

class ISpeechHandler {
 public:
  virtual ~ISpeechHandler() = default;
  virtual void OnSpeechKeywordRecognized(SpeechEvent& event) = 0;
};

struct HandPointer {
  bool IsTouchingObject = false;
  std::optional<PointerHit> Hit;  // nullopt: the hand points at no object
};

class IInputSystem {
 public:
  virtual ~IInputSystem() = default;
  virtual void RegisterSpeechHandler(ISpeechHandler& handler) = 0;
  virtual void UnregisterSpeechHandler(ISpeechHandler& handler) = 0;
  virtual std::vector<HandPointer> HandPointers() const = 0;  // of all tracked hands
};

}  // namespace plom
