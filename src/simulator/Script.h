// Plays a script on the simulated phone, one command a line.
//
//   wait 2.5                       seconds on the application's clock
//   wait-log "text" 60             until a log line contains the text, or fail after 60 s; listens from the last match
//   on tap /Path/Of/Object            also: tap-at X Y · drag X1 Y1 X2 Y2 S · flick X1 Y1 X2 Y2 · pinch X Y FROM TO S ·
//   type "text" rotate portrait                portrait | landscape-left | landscape-right | upside-down keyboard 900
//   the soft keyboard's height in pixels, or hidden link "scheme://…"              a deep link arrives · qr "text" puts
//   a QR code before the camera, qr "" takes it away permission CAMERA denied       granted | denied: the answer to the
//   next request · credential -1 network down                   up | down · app pause | resume | quit · ar tracking |
//   lost pose X Y Z YAW PITCH           places the phone · walk resumes the scenario screenshot NAME.png dump NAME.json
//   writes the scene tree: path, active, placement, pixel rectangle, text
//
// Pixels count from the lower left corner.
#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <mutex>
#include <vector>

#include "EngineLog.h"
#include "LineFile.h"
#include "Routine.h"
#include "SimulatedPhone.h"

namespace plom {

class Script {
 public:
  // LineError for anything that cannot be right, before a command has run.
  Script(const std::filesystem::path& path, SimulatedPhone& phone, std::filesystem::path outputFolder);

  // Once a frame. False when it has ended; LineError when a command fails.
  bool Step();
  // Pictures wanted of the frame that is drawn next.
  std::vector<std::filesystem::path> TakePictureRequests() { return std::exchange(_pictures, {}); }
  bool WantsPictures() const { return !_pictures.empty(); }

 private:
  struct Command;
  static const std::vector<Command>& Commands();
  static const Command& Find(const FileLine& line);
  static Routine Run(Script* script);

  Routine Wait(FileLine line);
  Routine WaitLog(FileLine line);
  Routine Tap(FileLine line);
  Routine TapAt(FileLine line);
  Routine Drag(FileLine line);
  Routine Flick(FileLine line);
  Routine Pinch(FileLine line);
  Routine Type(FileLine line);
  Routine Set(FileLine line);
  Routine Screenshot(FileLine line);
  Routine Dump(FileLine line);

  SimulatedPhone& _phone;
  std::filesystem::path _output;
  std::vector<FileLine> _lines;
  std::vector<std::filesystem::path> _pictures;
  std::mutex _logMutex;
  std::deque<std::string> _log;  // since the last match
  Subscription _listening;
  Routine _running;
};

}  // namespace plom
