// The film of a note: one at a time, and its file lives no longer than this component.
#pragma once

#include "LogManager.h"
#include "SceneFilm.h"

namespace plom {

class NoteFilm : public Component {
 public:
  // What was filmed last could not be kept.
  Event<> Failed;

  void Start();  // throws a plain sentence when it cannot
  void Stop();   // the file is whole in a later frame; without a running film nothing happens
  void Remove();

  bool IsRunning() const { return _isRunning; }
  bool IsBroken() const { return _isRunning && !_film->IsRunning(); }  // and waits for nothing but its end
  bool IsBeingFinished() const { return _isBeingFinished; }
  double Seconds() const;  // so far, or of the whole film
  // Empty while there is none, or none yet.
  const std::filesystem::path& File() const { return _file; }
  std::string Address;  // where the organisation keeps it; empty until it has been uploaded

  void OnCreated() override;
  void OnDestroyed() override { Remove(); }

 private:
  void Keep(const std::filesystem::path& file, const std::string& failure);

  Ref<SceneFilm> _film;
  std::filesystem::path _file;
  int _number = 0;  // of the film that is wanted; others go when they are finished
  bool _isRunning = false, _isBeingFinished = false;
  double _startSeconds = 0, _lengthSeconds = 0;
  const LogPtr _log = LogManager::GetLogger<NoteFilm>();
};

}  // namespace plom
