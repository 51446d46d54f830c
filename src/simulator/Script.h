// Plays a script on the simulated phone, one command a line.
//
//   wait 2.5                       seconds on the application's clock
//   wait-log "text" 60             until a line of the log since the last match has the text, or fail after 60 s
//   tap /Path/Of/Object            where nothing covers it
//   scroll-to /Path/Of/Object      moves the list that it stands on
//   tap-at X Y
//   tap-both X1 Y1 X2 Y2           two fingers at once
//   tap-any NUMBER ANOTHER         whatever can be pressed now, counted round; with another number two at once
//   leave /Path/Of/Object "Close"  presses the first of these buttons that there is, until nothing covers the object
//   drag X1 Y1 X2 Y2 SECONDS
//   flick X1 Y1 X2 Y2
//   pinch X Y FROM TO SECONDS      about a place; from one distance between two fingers to another
//   turn X Y DEGREES SECONDS       two fingers turn about a place, clockwise
//   type "text"                    into the field that has the keyboard
//   keys "text"                    presses these keys, whether or not a field takes them
//   clear                          empties that field
//   rotate portrait                portrait | landscape-left | landscape-right | upside-down
//   keyboard 900                   the soft keyboard's height in pixels, or hidden: the user closes it
//   link "scheme://…"              a deep link arrives
//   qr "text"                      puts a QR code before the camera; qr "" takes it away
//   permission CAMERA denied       granted | denied: the answer to the next request
//   credential -1                  the answer of the lock screen; -1 is success
//   network down                   up | down
//   demo "fail?path=/tags&lost=1"  switches a fault of the demo server, see DemoServer.h; the network must be up
//   clock 3600 2.5                 the phone's clock is set: so many seconds ahead of the true time; a second number is
//                                  what it loses a day from then on
//   app pause                      pause | resume | quit | kill: the process ends at once, as the last command
//   ar lost                        tracking | lost, or why: Initializing | Relocalizing | InsufficientLight |
//                                  InsufficientFeatures | ExcessiveMotion | Unsupported; anew, as after a call or a
//                                  sleep: it goes on as if nobody had moved since it was lost
//   pose X Y Z YAW PITCH ROLL      places the phone: metres, then degrees; it may go without the last
//   go X Z                         walks there, looking where he did
//   walk                           resumes the scenario's walk
//   receivers left                 left | taken: those outside the phone stay where they are, as in the van
//   screenshot NAME.png
//   dump NAME.json                 the scene tree: path, active, placement, pixel rectangle, text
//
// A program adds commands of its own, which ask about what it shows. Those of plom:
//
//   expect-truth 0.1               all that is drawn within 10 m stands so many metres at most from where it truly is
//   expect-depth "Gas main" 0.8    what the display tells of the thing under the cursor, to 0.1 m
//
// Places on the screen are pixels from its lower left corner, of a phone that has 240 to the inch. Another phone is
// touched in the same places.
#pragma once

#include <deque>
#include <filesystem>
#include <mutex>
#include <optional>
#include <vector>

#include "EngineLog.h"
#include "Image.h"
#include "LineFile.h"
#include "Routine.h"
#include "SimulatedPhone.h"

namespace plom {

// One that the program adds.
struct ScriptCommand {
  std::string Usage;  // its name and arguments: a "text" in quotes, the others are numbers
  std::function<void(SimulatedPhone&, const FileLine&)> Run;
};

class Script {
 public:
  // FileLineError for anything that cannot be right, before a command has run.
  // The organisation's address is for its faults.
  Script(const std::filesystem::path& path, SimulatedPhone& phone, std::filesystem::path outputFolder,
         std::vector<ScriptCommand> further = {}, std::string server = {});

  // Every command with its arguments, one a line.
  static std::string Usage(const std::vector<ScriptCommand>& further);

  // Once a frame. False when it has ended; FileLineError when a command fails.
  bool Step();
  // FileLineError when the application ended before the script did.
  void CheckEnd() const;

  // A picture of the frame that is drawn next.
  bool WantsPicture() const { return _wantsPicture; }
  void TakePicture(Image picture) { _picture = std::move(picture); }

 private:
  struct Command;
  static const std::vector<Command>& Commands();
  static const Command& Find(const FileLine& line);
  static void Check(const FileLine& line);
  const ScriptCommand* FindFurther(const FileLine& line) const;  // or none
  static Routine Run(Script* script);
  static bool StepCommand(Routine& command, const FileLine& line);

  float PixelsAPixel() const;  // of this phone, for one of the script's
  Vector2 PlaceAt(const FileLine& line, std::size_t first) const;

  Routine RunFurther(FileLine line);
  Routine Wait(FileLine line);
  Routine WaitLog(FileLine line);
  Routine Tap(FileLine line);
  Routine ScrollTo(FileLine line);
  Routine TapAt(FileLine line);
  Routine TapBoth(FileLine line);
  Routine TapAny(FileLine line);
  Routine Leave(FileLine line);
  Routine Touch(Vector2 place);
  Routine Touch(Vector2 first, Vector2 second);
  Routine Drag(FileLine line);
  Routine Flick(FileLine line);
  Routine Pinch(FileLine line);
  Routine Turn(FileLine line);
  Routine Go(FileLine line);
  // Two fingers on either side of a place; the second one's distance from it is told for each share of the time.
  Routine MoveFingers(Vector2 middle, double seconds, std::function<Vector2(float share)> half);
  Routine Type(FileLine line);
  Routine Keys(FileLine line);
  Routine Clear(FileLine line);
  Routine Demo(FileLine line);
  Routine Set(FileLine line);
  Routine Screenshot(FileLine line);
  Routine Dump(FileLine line);

  SimulatedPhone& _phone;
  std::filesystem::path _output;
  std::vector<ScriptCommand> _further;
  std::string _server;
  std::vector<FileLine> _lines;
  std::size_t _done = 0;  // commands
  bool _wantsPicture = false;
  std::optional<Image> _picture;
  std::mutex _logMutex;
  int _logWaits = 0;             // that are still to come
  std::deque<std::string> _log;  // since the last match, as long as a command will look for one
  std::string _lastError;
  Subscription _listening;
  Routine _running;
};

}  // namespace plom
