// Writes a script of random gestures, rotations, pauses and network failures: plom-random-fingers SEED GESTURES [LINK].
// The same seed always gives the same script. The script regularly returns to the scene, which must be possible from
// every screen.
#include <cstdlib>
#include <iostream>
#include <random>
#include <string>

namespace {

constexpr int SHORT_SIDE = 540, LONG_SIDE = 1140;  // pixels of the simulated phone
constexpr const char* SCENE_TOOLS_PATH = "/DynamicObjects/InfoBubble/Screen/Scene/SceneTools/Tools";
// Names of the buttons that lead back to the scene, in the order in which they are tried. "StreetView" ends the map's
// street view mode, in which "SceneButton" is disabled. All answers in a dialog are called "Button"; the script taps
// the last one.
constexpr const char* RETURN_BUTTONS =
    "Close Cancel Back HideSearch Lower Done Stop Skip Next Choice ClosePit SceneButton StreetView Button "
    "DropDownWindow DatePicker";

class RandomGestures {
 public:
  explicit RandomGestures(unsigned long seed) : _randomGenerator(seed) {}

  void WriteWaitForScene() {
    std::cout << "wait-log \"End load scene\" 60\n"
              << "wait 5\n";
  }
  void WriteGesture();
  // Writes the commands that lead back to the scene. signInLink signs the user in again, if necessary. The camera is
  // turned to the sky, because the name of an object under the cursor would replace the scene's toolbar.
  void WriteReturnToScene(const std::string& signInLink) {
    _isLandscape = false;
    std::cout << "rotate portrait\nnetwork up\nkeyboard hidden\nar tracking\npose 0 1.5 0 0 -30\nwait 1\n";
    if (!signInLink.empty()) std::cout << "link \"" << signInLink << "\"\nwait 5\n";
    std::cout << "leave " << SCENE_TOOLS_PATH << " \"" << RETURN_BUTTONS << "\"\n";
  }

 private:
  int RandomBelow(int limit) { return static_cast<int>(_randomGenerator() % static_cast<unsigned>(limit)); }
  int Width() const { return _isLandscape ? LONG_SIDE : SHORT_SIDE; }
  int Height() const { return _isLandscape ? SHORT_SIDE : LONG_SIDE; }
  // Prefers positions near the edges, because most buttons are there.
  int RandomCoordinate(int length) {
    const int coordinate = RandomBelow(length), edgeWidth = length / 8;
    return RandomBelow(2) == 0   ? coordinate
           : RandomBelow(2) == 0 ? coordinate % edgeWidth
                                 : length - 1 - coordinate % edgeWidth;
  }
  std::string RandomPosition() {
    const int x = RandomCoordinate(Width()), y = RandomCoordinate(Height());
    return std::to_string(x) + " " + std::to_string(y);
  }
  std::string RandomSeconds(int maxTenths) { return "0." + std::to_string(1 + RandomBelow(maxTenths)); }
  void WriteRotation();
  void WritePhoneEvent();

  std::mt19937_64 _randomGenerator;
  bool _isLandscape = false;
};

void RandomGestures::WriteGesture() {
  const int randomPercent = RandomBelow(100);
  const std::string gesturePosition = RandomPosition();
  // A drag without movement is a tap. The script does not use "tap-at", because that command fails if the position is
  // outside the screen.
  const std::string tapCommand = "drag " + gesturePosition + " " + gesturePosition + " 0\n";
  if (randomPercent < 25)
    std::cout << tapCommand;
  else if (randomPercent < 52)
    std::cout << "tap-any " << RandomBelow(1000) << "\n";
  else if (randomPercent < 58)
    std::cout << "tap-any " << RandomBelow(1000) << " " << RandomBelow(1000) << "\n";
  else if (randomPercent < 62)
    std::cout << tapCommand << tapCommand;
  else if (randomPercent < 66)
    std::cout << "tap-both " << gesturePosition << " " << RandomPosition() << "\n";
  else if (randomPercent < 76)
    std::cout << "drag " << gesturePosition << " " << RandomPosition() << " " << RandomSeconds(6) << "\n";
  else if (randomPercent < 82)
    std::cout << "flick " << gesturePosition << " " << RandomPosition() << "\n";
  else if (randomPercent < 84)
    std::cout << "pinch " << gesturePosition << " " << 50 + RandomBelow(300) << " " << 50 + RandomBelow(300) << " "
              << RandomSeconds(4) << "\n";
  else if (randomPercent < 86)
    std::cout << "turn " << gesturePosition << " " << RandomBelow(180) - 90 << " " << RandomSeconds(4) << "\n";
  else if (randomPercent < 89)
    std::cout << "keys \"" << (RandomBelow(2) == 0 ? "12" : "été") << "\"\n";
  else if (randomPercent < 92)
    WriteRotation();
  else if (randomPercent < 95)
    WritePhoneEvent();
  else
    std::cout << "wait " << RandomBelow(3) << "." << RandomBelow(10) << "\n";
}

void RandomGestures::WriteRotation() {
  constexpr const char* ORIENTATIONS[]{"portrait", "landscape-left", "landscape-right"};
  const int orientationIndex = RandomBelow(3);
  _isLandscape = orientationIndex != 0;
  std::cout << "rotate " << ORIENTATIONS[orientationIndex] << "\nwait 0.3\n";
}

void RandomGestures::WritePhoneEvent() {
  constexpr const char* PHONE_EVENTS[]{"app pause\nwait 1\napp resume",
                                       "network down",
                                       "network up",
                                       "network up",
                                       "ar lost",
                                       "ar tracking",
                                       "ar tracking",
                                       "ar lost\nwait 1\nar new-origin"};
  const int phoneEventIndex = RandomBelow(9);
  if (phoneEventIndex < 8)
    std::cout << PHONE_EVENTS[phoneEventIndex] << "\n";
  else
    std::cout << "pose " << RandomBelow(40) - 20 << " 1.5 " << RandomBelow(40) - 20 << " " << RandomBelow(360) << " "
              << RandomBelow(80) << "\n";
}

}  // namespace

int main(int argumentCount, char** arguments) {
  const long gestureCount = argumentCount > 2 ? std::atol(arguments[2]) : 0;
  if (gestureCount <= 0 || argumentCount > 4) {
    std::cerr << "plom-random-fingers SEED GESTURES [LINK] writes a script of random gestures to standard output.\n"
                 "The script uses LINK to sign in again after a gesture has signed the user out.\n";
    return 2;
  }
  constexpr long GESTURES_PER_RETURN = 250;
  const std::string signInLink = argumentCount > 3 ? arguments[3] : "";
  RandomGestures gestureWriter(std::strtoul(arguments[1], nullptr, 10));
  gestureWriter.WriteWaitForScene();
  for (long i = 1; i <= gestureCount; ++i) {
    gestureWriter.WriteGesture();
    if (i % GESTURES_PER_RETURN == 0 || i == gestureCount) gestureWriter.WriteReturnToScene(signInLink);
  }
}
