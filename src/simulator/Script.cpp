#include "Script.h"

#include <ranges>
#include <set>

#include "Clock.h"
#include "Engine.h"
#include "Files.h"
#include "Gestures.h"
#include "Http.h"
#include "Scene.h"
#include "SceneDump.h"
#include "Text.h"
#include "Widgets.h"

namespace plom {
namespace {

constexpr float FLICK_SECONDS = 0.08f;

const std::vector<std::string> ORIENTATIONS{"portrait", "landscape-left", "landscape-right", "upside-down"};
const std::vector<std::string> PERMISSIONS{"CAMERA", "ACCESS_FINE_LOCATION", "RECORD_AUDIO", "WRITE_EXTERNAL_STORAGE",
                                           "READ_EXTERNAL_STORAGE"};

const std::vector<std::string> TRACKING{"tracking",
                                        "anew",
                                        "lost",
                                        "Initializing",
                                        "Relocalizing",
                                        "InsufficientLight",
                                        "InsufficientFeatures",
                                        "ExcessiveMotion",
                                        "Unsupported"};

// Names what there is instead, from the last place of the path that exists.
[[noreturn]] void FailToFind(const FileLine& line, const std::string& path) {
  for (SceneObject* root : RootObjects()) {
    const std::string start = "/" + root->Name() + "/";
    if (path.starts_with(start) && root->FindByPath(path.substr(start.size()))) line.Fail(path + " is not active.");
  }
  std::filesystem::path place(path);
  SceneObject* parent = nullptr;
  while (!parent && (place = place.parent_path()).has_relative_path()) parent = FindObject(place.string());
  std::set<std::string> names;
  for (const SceneObject* object : parent ? std::vector(parent->Children()) : std::vector(RootObjects()))
    if (object->IsActive() && object->Layer() != BACKDROP_LAYER) names.insert(object->Name());
  line.Fail("there is no object " + path + ". Active in " + (parent ? place.string() : "/") + ": " +
            (names.empty() ? "nothing" : Join({names.begin(), names.end()}, ", ")) + ".");
}

SceneObject& FindTarget(const FileLine& line) {
  const std::string& path = line.Text(0, "the path of an object");
  SceneObject* object = FindObject(path);
  if (!object) FailToFind(line, path);
  return *object;
}

InputField& FocusedField(const FileLine& line) {
  for (InputField* field : FindComponents<InputField>())
    if (field->IsFocused()) return *field;
  line.Fail("nothing takes text now: tap a field first.");
}

Vector2 PlaceOnScreen(SceneObject& object) {
  if (object.Get<RectTransform>()) return RectOf(object).ScreenRectangle().Centre();
  const Camera* camera = Camera::Main();
  return camera ? Vector2(camera->WorldToScreen(object.Position())) : Vector2(0);
}

bool IsTouchable(SceneObject& object) {
  const auto hits = HitsAt(PlaceOnScreen(object));
  return !hits.empty() && hits.front().Target && hits.front().Target->IsChildOf(object);
}

// The middles of all that can be pressed now.
std::vector<Vector2> PressablePlaces() {
  std::vector<Vector2> places;
  for (const Selectable* widget : FindComponents<Selectable>())
    if (widget->IsInteractable() && IsTouchable(widget->Object())) places.push_back(PlaceOnScreen(widget->Object()));
  return places;
}

// The first of these names that a button has which can be pressed now; of several buttons the last.
SceneObject* FindButton(const std::vector<std::string>& names) {
  const auto buttons = FindComponents<Button>();
  for (const std::string& name : names)
    for (Button* button : std::views::reverse(buttons))
      if (button->Object().Name() == name && button->IsInteractable() && IsTouchable(button->Object()))
        return &button->Object();
  return nullptr;
}

}  // namespace

struct Script::Command {
  const char* Name;
  std::size_t Arguments;
  Routine (Script::*Run)(FileLine);
  const char* Usage;
  std::size_t Optional = 0;  // further arguments that may be left out
};

const std::vector<Script::Command>& Script::Commands() {
  static const std::vector<Command> commands{
      {"wait", 1, &Script::Wait, "wait SECONDS"},
      {"wait-log", 2, &Script::WaitLog, "wait-log \"text\" SECONDS"},
      {"tap", 1, &Script::Tap, "tap /Path/Of/Object"},
      {"scroll-to", 1, &Script::ScrollTo, "scroll-to /Path/Of/Object"},
      {"tap-at", 2, &Script::TapAt, "tap-at X Y"},
      {"tap-both", 4, &Script::TapBoth, "tap-both X1 Y1 X2 Y2"},
      {"tap-any", 1, &Script::TapAny, "tap-any NUMBER ANOTHER", 1},
      {"leave", 2, &Script::Leave, "leave /Path/Of/Object \"Buttons\""},
      {"drag", 5, &Script::Drag, "drag X1 Y1 X2 Y2 SECONDS"},
      {"flick", 4, &Script::Flick, "flick X1 Y1 X2 Y2"},
      {"pinch", 5, &Script::Pinch, "pinch X Y FROM TO SECONDS"},
      {"turn", 4, &Script::Turn, "turn X Y DEGREES SECONDS"},
      {"type", 1, &Script::Type, "type \"text\""},
      {"keys", 1, &Script::Keys, "keys \"text\""},
      {"clear", 0, &Script::Clear, "clear"},
      {"rotate", 1, &Script::Set, "rotate portrait | landscape-left | landscape-right | upside-down"},
      {"keyboard", 1, &Script::Set, "keyboard PIXELS | hidden"},
      {"link", 1, &Script::Set, "link \"scheme://…\""},
      {"qr", 1, &Script::Set, "qr \"text\""},
      {"permission", 2, &Script::Set, "permission NAME granted | denied"},
      {"credential", 1, &Script::Set, "credential RESULT"},
      {"network", 1, &Script::Set, "network up | down"},
      {"demo", 1, &Script::Demo, "demo \"fail?path=…&status=…\" | \"speed?bytes=…\" | expire-tokens | mend"},
      {"clock", 1, &Script::Set, "clock AHEAD LOST-A-DAY", 1},
      {"app", 1, &Script::Set, "app pause | resume | quit | kill"},
      {"ar", 1, &Script::Set, "ar tracking | anew | lost | REASON"},
      {"pose", 5, &Script::Set, "pose X Y Z YAW PITCH ROLL", 1},
      {"go", 2, &Script::Go, "go X Z"},
      {"walk", 0, &Script::Set, "walk"},
      {"receivers", 1, &Script::Set, "receivers left | taken"},
      {"screenshot", 1, &Script::Screenshot, "screenshot NAME.png"},
      {"dump", 1, &Script::Dump, "dump NAME.json"},
  };
  return commands;
}

const Script::Command& Script::Find(const FileLine& line) {
  const auto& commands = Commands();
  const auto command =
      std::find_if(commands.begin(), commands.end(), [&](const Command& c) { return line.Command() == c.Name; });
  if (command == commands.end()) line.Fail("there is no command \"" + line.Command() + "\"; --help lists them.");
  if (line.Count() < command->Arguments || line.Count() > command->Arguments + command->Optional)
    line.Fail(std::string("expected ") + command->Usage + ".");
  return *command;
}

void Script::Check(const FileLine& line) {
  const Command& command = Find(line);
  const std::string_view name = command.Name;
  if (name == "wait-log") line.Number(1, "SECONDS");
  if (name == "rotate") line.OneOf(0, ORIENTATIONS);
  if (name == "permission") line.OneOf(0, PERMISSIONS), line.OneOf(1, {"granted", "denied"});
  if (name == "network") line.OneOf(0, {"up", "down"});
  if (name == "receivers") line.OneOf(0, {"left", "taken"});
  if (name == "app") line.OneOf(0, {"pause", "resume", "quit", "kill"});
  if (name == "ar") line.OneOf(0, TRACKING);
  if (name == "keyboard" && line.Text(0, "PIXELS") != "hidden") line.Number(0, "PIXELS");
  const bool hasNumbers = name == "wait" || name == "tap-at" || name == "tap-both" || name == "tap-any" ||
                          name == "drag" || name == "flick" || name == "pinch" || name == "turn" || name == "pose" ||
                          name == "go" || name == "credential" || name == "clock";
  const std::vector<std::string> meanings = Split(command.Usage, ' ');  // behind the name
  for (std::size_t i = 0; hasNumbers && i < line.Count(); ++i) line.Number(i, meanings[i + 1].c_str());
  const char* ending = name == "screenshot" ? ".png" : name == "dump" ? ".json" : nullptr;
  if (ending && (!IsPlainFileName(line.Text(0, "a file name")) || !line.Text(0, "a file name").ends_with(ending)))
    line.Fail(std::string("expected the name of a file that ends in ") + ending + ", without a folder.");
}

const ScriptCommand* Script::FindFurther(const FileLine& line) const {
  for (const ScriptCommand& command : _further) {
    const std::vector<std::string> words = Split(command.Usage, ' ');
    if (words.front() != line.Command()) continue;
    if (line.Count() != words.size() - 1) line.Fail("expected " + command.Usage + ".");
    for (std::size_t i = 0; i < line.Count(); ++i)
      if (!words[i + 1].starts_with('"')) line.Number(i, words[i + 1].c_str());
    return &command;
  }
  return nullptr;
}

std::string Script::Usage(const std::vector<ScriptCommand>& further) {
  std::string usage;
  for (const Command& command : Commands()) usage += std::string("  ") + command.Usage + "\n";
  for (const ScriptCommand& command : further) usage += "  " + command.Usage + "\n";
  return usage;
}

Script::Script(const std::filesystem::path& path, SimulatedPhone& phone, std::filesystem::path outputFolder,
               std::vector<ScriptCommand> further, std::string server)
    : _phone(phone),
      _output(std::move(outputFolder)),
      _further(std::move(further)),
      _server(std::move(server)),
      _lines(ReadLines(path)) {
  for (const FileLine& line : _lines) {
    if (!FindFurther(line)) Check(line);
    const bool isKill = line.Command() == "app" && line.Text(0, "a value") == "kill";
    if (isKill && &line != &_lines.back()) line.Fail("nothing can follow the end of the process.");
    _logWaits += line.Command() == "wait-log";
  }
  _listening = ListenToLog([this](const LogEntry& entry) {
    const std::lock_guard lock(_logMutex);
    if (_logWaits > 0) _log.push_back(entry.Text);
    if (entry.Kind == LogKind::Error || entry.Kind == LogKind::Exception) _lastError = entry.Text;
  });
  _running = Run(this);
}

bool Script::Step() { return _running.Step(); }

void Script::CheckEnd() const {
  if (_done < _lines.size()) _lines[_done].Fail("the application ended before this was done.");
}

Routine Script::Run(Script* script) {
  for (const FileLine& line : script->_lines) {
    const bool isSecret = line.Command() == "link" || line.Command() == "qr";  // they bring sign-in tokens
    WriteLog(LogKind::Info, "Script: " + (isSecret ? line.Command() : line.Text()));
    Routine command = script->FindFurther(line) ? script->RunFurther(line) : (script->*Find(line).Run)(line);
    while (StepCommand(command, line)) co_yield NextFrame{};
    script->_done = static_cast<std::size_t>(&line - script->_lines.data()) + 1;
  }
}

// Whatever goes wrong is said with the place of the command.
bool Script::StepCommand(Routine& command, const FileLine& line) {
  try {
    return command.Step();
  } catch (const FileLineError&) {
    throw;
  } catch (const std::exception& error) {
    line.Fail(error.what());
  }
}

float Script::PixelsAPixel() const {
  constexpr float DOTS_PER_INCH = 240;
  return _phone.Screen->DotsPerInch() / DOTS_PER_INCH;
}

Vector2 Script::PlaceAt(const FileLine& line, std::size_t first) const {
  return Vector2(line.Number(first, "a number"), line.Number(first + 1, "a number")) * PixelsAPixel();
}

Routine Script::RunFurther(FileLine line) {
  FindFurther(line)->Run(_phone, line);
  co_return;
}

Routine Script::Wait(FileLine line) {
  const double until = CurrentClock().FrameSeconds() + line.Number(0, "seconds");
  while (CurrentClock().FrameSeconds() < until) co_yield NextFrame{};
}

Routine Script::WaitLog(FileLine line) {
  const double until = CurrentClock().FrameSeconds() + line.Number(1, "seconds");
  while (true) {
    {
      const std::lock_guard lock(_logMutex);
      while (!_log.empty()) {
        const std::string entry = std::move(_log.front());
        _log.pop_front();
        // The script's own lines repeat what it waits for.
        if (entry.starts_with("Script: ") || entry.find(line.Text(0, "a text")) == std::string::npos) continue;
        if (--_logWaits == 0) _log.clear();
        co_return;
      }
    }
    if (CurrentClock().FrameSeconds() > until) {
      const std::lock_guard lock(_logMutex);
      line.Fail("no log line with \"" + line.Text(0, "a text") + "\" within " + line.Text(1, "seconds") + " s." +
                (_lastError.empty() ? "" : " The last error was: " + _lastError));
    }
    co_yield NextFrame{};
  }
}

Routine Script::Tap(FileLine line) {
  SceneObject& object = FindTarget(line);
  if (Canvas* canvas = CanvasOf(object)) canvas->Draw();  // lays out what this frame has changed
  const Vector2 place = PlaceOnScreen(object);
  const auto hits = HitsAt(place);
  const SceneObject* top = hits.empty() ? nullptr : hits.front().Target.Get();
  if (!top) line.Fail(object.Path() + " cannot be touched where it stands on the screen.");
  if (!top->IsChildOf(object) && !object.IsChildOf(*top))
    line.Fail(object.Path() + " is covered by " + top->Path() + ".");
  return Touch(place);
}

Routine Script::ScrollTo(FileLine line) {
  SceneObject& object = FindTarget(line);
  auto* list = object.GetInParents<ScrollView>();
  if (!list) line.Fail(object.Path() + " stands on no list.");
  list->ScrollTo(RectOf(object));
  co_yield NextFrame{};
}

Routine Script::TapAt(FileLine line) {
  const Vector2 place = PlaceAt(line, 0), size = _phone.Screen->Size();
  if (place.x < 0 || place.y < 0 || place.x > size.x || place.y > size.y)
    line.Fail(Format("the screen has {0} x {1} pixels.", size.x / PixelsAPixel(), size.y / PixelsAPixel()));
  return Touch(place);
}

Routine Script::TapBoth(FileLine line) { return Touch(PlaceAt(line, 0), PlaceAt(line, 2)); }

Routine Script::TapAny(FileLine line) {
  std::vector<Vector2> places = PressablePlaces();
  if (places.empty()) places.push_back(_phone.Screen->Size() / 2.0f);
  const auto place = [&](std::size_t i) {
    return places[static_cast<std::size_t>(line.Number(i, "a number")) % places.size()];
  };
  return line.Count() > 1 ? Touch(place(0), place(1)) : Touch(place(0));
}

Routine Script::Touch(Vector2 first, Vector2 second) {
  static constexpr std::array PHASES{TouchPhase::Began, TouchPhase::Ended};
  for (const TouchPhase phase : PHASES) {
    _phone.Touches->Put(0, phase, first);
    _phone.Touches->Put(1, phase, second);
    co_yield NextFrame{};
  }
  ++_done;
  co_yield NextFrame{};
}

Routine Script::Leave(FileLine line) {
  constexpr double PATIENCE_SECONDS = 60;  // what is on its way to a server may keep a screen for 45 s
  constexpr double PAUSE_SECONDS = 0.5;
  const std::string path = line.Text(0, "the path of an object");
  const std::vector<std::string> ways = Split(line.Text(1, "the names of buttons"), ' ');
  const double until = CurrentClock().FrameSeconds() + PATIENCE_SECONDS;
  while (true) {
    SceneObject* object = FindObject(path);
    if (object && IsTouchable(*object)) co_return;
    if (CurrentClock().FrameSeconds() > until) {
      const auto hits = HitsAt(_phone.Screen->Size() / 2.0f);
      const bool isCovered = !hits.empty() && hits.front().Target;
      line.Fail("no way back to " + path + (isCovered ? " from " + hits.front().Target->Path() : "") + ".");
    }
    if (SceneObject* button = FindButton(ways)) {
      const Vector2 place = PlaceOnScreen(*button);
      _phone.Touches->Put(0, TouchPhase::Began, place);
      co_yield NextFrame{};
      _phone.Touches->Put(0, TouchPhase::Ended, place);
    }
    const double next = CurrentClock().FrameSeconds() + PAUSE_SECONDS;
    while (CurrentClock().FrameSeconds() < next) co_yield NextFrame{};
  }
}

Routine Script::Touch(Vector2 place) {
  _phone.Touches->Put(0, TouchPhase::Began, place);
  co_yield NextFrame{};
  _phone.Touches->Put(0, TouchPhase::Ended, place);
  ++_done;  // whatever it leads to
  co_yield NextFrame{};
  co_yield NextFrame{};
}

Routine Script::Drag(FileLine line) {
  const Vector2 from = PlaceAt(line, 0), to = PlaceAt(line, 2);
  const double start = CurrentClock().FrameSeconds(), seconds = line.NumberOr(4, FLICK_SECONDS, "seconds");
  _phone.Touches->Put(0, TouchPhase::Began, from);
  co_yield NextFrame{};
  for (double passed = 0; passed < seconds; passed = CurrentClock().FrameSeconds() - start) {
    _phone.Touches->Put(0, TouchPhase::Moved, glm::mix(from, to, static_cast<float>(passed / seconds)));
    co_yield NextFrame{};
  }
  _phone.Touches->Put(0, TouchPhase::Ended, to);
  ++_done;
  co_yield NextFrame{};
  co_yield NextFrame{};
}

Routine Script::Flick(FileLine line) { return Drag(std::move(line)); }

Routine Script::MoveFingers(Vector2 middle, double seconds, std::function<Vector2(float share)> half) {
  const double start = CurrentClock().FrameSeconds();
  const auto put = [&](TouchPhase phase, double share) {
    const Vector2 away = half(static_cast<float>(share));
    _phone.Touches->Put(0, phase, middle - away);
    _phone.Touches->Put(1, phase, middle + away);
  };
  put(TouchPhase::Began, 0);
  co_yield NextFrame{};
  for (double passed = 0; passed < seconds; passed = CurrentClock().FrameSeconds() - start) {
    put(TouchPhase::Moved, passed / seconds);
    co_yield NextFrame{};
  }
  put(TouchPhase::Ended, 1);
  ++_done;
  co_yield NextFrame{};
  co_yield NextFrame{};
}

Routine Script::Pinch(FileLine line) {
  const Vector2 reach = PlaceAt(line, 2);
  return MoveFingers(PlaceAt(line, 0), line.Number(4, "SECONDS"),
                     [=](float share) { return Vector2(glm::mix(reach.x, reach.y, share) / 2, 0); });
}

Routine Script::Turn(FileLine line) {
  const float reach = 100 * PixelsAPixel();  // from the place to each finger
  const auto degrees = static_cast<float>(line.Number(2, "DEGREES"));
  return MoveFingers(PlaceAt(line, 0), line.Number(3, "SECONDS"), [=](float share) {
    const float angle = glm::radians(-degrees * share);
    return reach * Vector2(std::cos(angle), std::sin(angle));
  });
}

// On foot, looking where he did: a pose is there at once, as where tracking leaps.
Routine Script::Go(FileLine line) {
  constexpr float SPEED = 1.2f;  // metres a second
  TruePose pose = _phone.Walk->Held();
  const Vector3 target(line.Number(0, "X"), pose.Position.y, line.Number(1, "Z"));
  while (pose.Position != target) {
    const Vector3 way = target - pose.Position;
    const float step = SPEED * static_cast<float>(CurrentClock().FrameDelta());
    pose.Position = glm::length(way) > step ? pose.Position + glm::normalize(way) * step : target;
    _phone.Walk->Place(pose);
    co_yield NextFrame{};
  }
}

Routine Script::Type(FileLine line) {
  FocusedField(line);
  _phone.Touches->Type({.Text = line.Text(0, "a text")});
  co_yield NextFrame{};
  co_yield NextFrame{};
}

Routine Script::Keys(FileLine line) {
  _phone.Touches->Type({.Text = line.Text(0, "a text")});
  co_yield NextFrame{};
}

// As a user does it: letter by letter, from the end.
Routine Script::Clear(FileLine line) {
  const std::size_t letters = ToCodePoints(FocusedField(line).Text()).size();
  _phone.Touches->Type({.Special = KeyInput::Key::End});
  for (std::size_t i = 0; i < letters; ++i) _phone.Touches->Type({.Special = KeyInput::Key::Backspace});
  co_yield NextFrame{};
  co_yield NextFrame{};
}

Routine Script::Demo(FileLine line) {
  if (_server.empty()) line.Fail("there is no demo server: start the program with --server URL.");
  const auto call = SendHttp({.Method = "POST", .Url = _server + "/demo/" + line.Text(0, "a switch")});
  while (!call->IsDone()) co_yield NextFrame{};
  const HttpResponse& response = call->Response();
  if (response.Status / 100 != 2) line.Fail("the server refused: " + response.Error + response.Body);
}

Routine Script::Set(FileLine line) {
  const std::string& what = line.Command();
  const std::string value = line.Count() > 0 ? line.Text(0, "a value") : "";
  if (what == "rotate") {
    const auto place = std::find(ORIENTATIONS.begin(), ORIENTATIONS.end(), value) - ORIENTATIONS.begin();
    _phone.Screen->Hold(static_cast<ScreenOrientation>(place));
  } else if (what == "keyboard") {
    value == "hidden" ? _phone.Touches->Type({.Special = KeyInput::Key::Back})
                      : _phone.Screen->SetKeyboardHeight(static_cast<float>(line.Number(0, "pixels")) * PixelsAPixel());
  } else if (what == "link") {
    _phone.Links->LinkReceived.Invoke(value);
  } else if (what == "qr") {
    _phone.CameraFeed->ShowQrCode(value);
  } else if (what == "permission") {
    _phone.Permissions->Answer(value, line.Text(1, "an answer") == "granted");
  } else if (what == "credential") {
    _phone.Credential->Answer(static_cast<int>(line.Number(0, "a result")));
  } else if (what == "network") {
    _phone.System->SetNetwork(value == "up");
  } else if (what == "clock") {
    _phone.Time->Set(line.Number(0, "AHEAD"), line.NumberOr(1, 0, "LOST-A-DAY"));
  } else if (what == "app") {
    if (value == "kill") {
      std::_Exit(EXIT_SUCCESS);  // nothing is told of it, nothing is finished
    } else if (value == "quit") {
      _phone.System->Quit();
      _done = _lines.size();  // this is the end
    } else {
      Engine::Current().NotifyPause(value == "pause");
    }
  } else if (what == "ar") {
    if (value == "anew") {
      _phone.Ar->ChangeOrigin();
    } else {
      const auto reason = ParseEnum<ArNotTrackingReason>(value == "lost" ? "InsufficientFeatures" : value);
      _phone.Ar->Lose(reason.value_or(ArNotTrackingReason::None));
    }
  } else if (what == "pose") {
    const auto number = [&](std::size_t i) { return static_cast<float>(line.Number(i, "a number")); };
    const auto roll = static_cast<float>(line.NumberOr(5, 0, "a number"));
    _phone.Walk->Place({{number(0), number(1), number(2)}, number(3), number(4), roll});
  } else if (what == "walk") {
    _phone.Walk->Resume();
  } else if (what == "receivers") {
    _phone.Walk->LeaveReceivers(value == "left");
  }
  co_yield NextFrame{};
}

Routine Script::Screenshot(FileLine line) {
  _wantsPicture = true;
  co_yield NextFrame{};
  _wantsPicture = false;
  if (_picture)
    ReplaceFile(_output / line.Text(0, "a file name"), EncodePng(*std::exchange(_picture, {})));
  else
    WriteLog(LogKind::Warning, line.Place() + ": no picture, because nothing is drawn on this machine.");
}

Routine Script::Dump(FileLine line) {
  ReplaceFile(_output / line.Text(0, "a file name"), DumpScene());
  co_yield NextFrame{};
}

}  // namespace plom
