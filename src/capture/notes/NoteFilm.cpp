/*
 * Films one video at a time through SceneFilm and owns the resulting file. Start() first drops the
 * previous film, Stop() asks for the file, and Keep() receives it in a callback. _number ties that
 * callback to the film it was requested for.
 */
#include "NoteFilm.h"

#include "Clock.h"
#include "SceneObject.h"

namespace plom {
namespace {

void RemoveFile(const std::filesystem::path& file) {
  std::error_code ignored;
  if (!file.empty()) std::filesystem::remove(file, ignored);
}

}  // namespace

void NoteFilm::OnCreated() { _film = &Object().Add<SceneFilm>(); }

void NoteFilm::Start() {
  Remove();
  _film->Start(UPRIGHT_FILM);
  _startSeconds = CurrentClock().FrameSeconds();
  _isRunning = true;
}

double NoteFilm::Seconds() const { return _isRunning ? CurrentClock().FrameSeconds() - _startSeconds : _lengthSeconds; }

void NoteFilm::Stop() {
  if (!_isRunning) return;
  _lengthSeconds = Seconds();
  _isRunning = false;
  _isBeingFinished = true;
  _film->Finish(
      [film = Ref<NoteFilm>(this), number = _number](const std::filesystem::path& file, const std::string& failure) {
        // Remove() increments _number. If film 3 is finished after Start() has moved on to 4, its
        // file is deleted instead of becoming the file of the new film.
        if (film && film->_number == number)
          film->Keep(file, failure);
        else
          RemoveFile(file);
      });
}

void NoteFilm::Keep(const std::filesystem::path& file, const std::string& failure) {
  _isBeingFinished = false;
  _file = file;
  if (failure.empty()) return;
  _log->LogError(failure);
  Failed.Invoke();
}

void NoteFilm::Remove() {
  if (_film) _film->Discard();
  RemoveFile(std::exchange(_file, {}));
  Address.clear();
  ++_number;
  _isRunning = _isBeingFinished = false;
  _lengthSeconds = 0;
}

}  // namespace plom
