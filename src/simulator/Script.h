// Runs a script that controls the simulated phone. Each line has one command.
//
//   wait 2.5                       seconds on the application's clock
//   wait-log "text" 60             waits for a log entry with this text, after the previous match. Fails after 60 s
//   tap /Path/Of/Object            fails if something covers the object
//   scroll-to /Path/Of/Object      scrolls the object's list until the object is at the top, or as near as possible
//   tap-at X Y
//   tap-both X1 Y1 X2 Y2           two touches at once
//   tap-any NUMBER ANOTHER         taps one of the widgets that can be pressed now, or two at once if ANOTHER is given.
//                                  The numbers choose the widgets, and may be larger than the number of widgets
//   leave /Path/Of/Object "Close"  presses buttons with these names until nothing covers the object
//   drag X1 Y1 X2 Y2 SECONDS
//   flick X1 Y1 X2 Y2
//   pinch X Y FROM TO SECONDS      round a position. FROM and TO are the distances between the two touches
//   turn X Y DEGREES SECONDS       two touches turn clockwise round a position
//   type "text"                    into the field that has the focus
//   keys "text"                    presses these keys, also if no field has the focus
//   clear                          empties the field that has the focus
//   rotate portrait                portrait | landscape-left | landscape-right | upside-down
//   keyboard 900                   the soft keyboard's height in pixels, or hidden: the user closes it
//   link "scheme://…"              a deep link arrives
//   qr "text"                      shows a QR code to the camera. qr "" removes it
//   permission CAMERA denied       granted | denied: the answer to further requests. A denial revokes the permission
//   credential -1                  the result of the lock screen. -1 is success
//   network down                   up | down
//   demo "fail?path=/tags&lost=1"  changes the demo server, here by a fault: see DemoServer.h. The network must be up
//   clock 3600 2.5                 sets the phone's clock 3600 s ahead of the true time. Then it loses 2.5 s per day
//   app pause                      pause | resume | quit | kill. Only kill ends the process at once, and must be last
//   ar lost                        tracking | lost, or a reason: Initializing | Relocalizing | InsufficientLight |
//                                  InsufficientFeatures | ExcessiveMotion | Unsupported. Or new-origin, as after a
//                                  phone call: tracking continues as if the phone had not moved since tracking was lost
//   pose X Y Z YAW PITCH ROLL      moves the phone at once: metres east, up and north, then degrees. ROLL is optional
//   go X Z                         walks to this position, in metres east and north, and keeps the heading
//   walk                           moves the phone to where the scenario's walk would be now, and follows it again
//   receivers left                 left | taken: receivers outside the phone stay where they are, or move with the user
//   screenshot NAME.png
//   dump NAME.json                 the scene's objects: path, active, placement, pixel rectangle, text
//
// A program can add commands that check what it shows. The program plom has these:
//
//   expect-truth 0.1               everything within 10 m is drawn at most 0.1 m from its true position
//   expect-depth "Gas main" 0.8    the displayed depth of the object under the cursor, ±0.1 m
//
// Positions on the screen are pixels from its lower left corner, for a phone with 240 dots per inch. For other phones
// they are scaled.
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

// A command that the program using Script adds to the built-in ones.
struct ScriptCommand {
  std::string Usage;  // such as: expect-depth "name" METRES. Arguments without quotes are numbers
  std::function<void(SimulatedPhone&, const FileLine&)> Run;
};

class Script {
 public:
  // Reads and checks all lines. Throws FileLineError for an invalid line. Only the command "demo" needs the server's
  // address.
  Script(const std::filesystem::path& path, SimulatedPhone& phone, std::filesystem::path outputFolder,
         std::vector<ScriptCommand> programCommands = {}, std::string serverUrl = {});

  // Returns all commands with their arguments, one per line.
  static std::string Usage(const std::vector<ScriptCommand>& programCommands);

  // Runs the script for one frame. Returns false after the script's end. Throws FileLineError if a command fails.
  bool Step();
  // Throws FileLineError if the application has ended before the script.
  void ThrowIfNotCompleted() const;

  // If true, pass a picture of the next frame to SetFramePicture().
  bool WantsFramePicture() const { return _wantsFramePicture; }
  void SetFramePicture(Image picture) { _framePicture = std::move(picture); }

 private:
  struct Command;
  static const std::vector<Command>& BuiltInCommands();
  static const Command& FindBuiltInCommand(const FileLine& line);
  static void CheckLine(const FileLine& line);
  const ScriptCommand* FindProgramCommand(const FileLine& line) const;  // or null
  static Routine RunCommands(Script* script);
  static bool StepCommand(Routine& commandRoutine, const FileLine& line);

  float PixelsPerScriptPixel() const;  // converts pixels in scripts to pixels of this phone
  Vector2 ReadScreenPosition(const FileLine& line, std::size_t firstArgument) const;

  Routine RunProgramCommand(FileLine line);
  Routine Wait(FileLine line);
  Routine WaitForLogEntry(FileLine line);
  Routine TapObject(FileLine line);
  Routine ScrollToObject(FileLine line);
  Routine TapPosition(FileLine line);
  Routine TapTwoPositions(FileLine line);
  Routine TapPressableWidgets(FileLine line);
  Routine UncoverObject(FileLine line);
  Routine TapScreen(Vector2 position);
  Routine TapScreen(Vector2 firstPosition, Vector2 secondPosition);
  Routine Drag(FileLine line);
  Routine Flick(FileLine line);
  Routine Pinch(FileLine line);
  Routine TurnTwoTouches(FileLine line);
  Routine WalkTo(FileLine line);
  // Moves two touches on opposite sides of a centre. offsetAt() gets the elapsed part of the time, from 0 to 1, and
  // returns the offset of the second touch from the centre.
  Routine MoveTwoTouches(Vector2 centre, double durationSeconds, std::function<Vector2(float elapsedRatio)> offsetAt);
  Routine TypeText(FileLine line);
  Routine PressKeys(FileLine line);
  Routine ClearFocusedField(FileLine line);
  Routine CallDemoServer(FileLine line);
  Routine SetPhoneState(FileLine line);
  Routine SaveScreenshot(FileLine line);
  Routine SaveSceneDump(FileLine line);

  SimulatedPhone& _phone;
  std::filesystem::path _outputFolder;
  std::vector<ScriptCommand> _programCommands;
  std::string _serverUrl;
  std::vector<FileLine> _scriptLines;
  std::size_t _completedCommandCount = 0;
  bool _wantsFramePicture = false;
  std::optional<Image> _framePicture;
  std::mutex _logMutex;
  int _remainingLogWaits = 0;  // number of wait-log commands that are not completed
  // Entries after the last match of a wait-log command. Stays empty after the last of these commands.
  std::deque<std::string> _logEntries;
  std::string _lastLoggedError;
  Subscription _logSubscription;
  Routine _scriptRoutine;
};

}  // namespace plom
