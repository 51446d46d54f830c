// Writes a script of random gestures, rotations, pauses and network failures: plom-random-fingers SEED GESTURES [LINK].
// The same seed always gives the same script. The script regularly returns to the scene, which must be possible from
// every screen.
#include <cstdlib>
#include <iostream>
#include <random>
#include <string>

namespace {

constexpr int SHORT_SIDE = 540, LONG_SIDE = 1140;  // pixels of the simulated phone
constexpr const char* SCENE_PATH = "/DynamicObjects/InfoBubble/Screen/Scene/SceneTools/Tools";
// Names of the buttons that lead back to the scene, in the order in which they are tried. The map is left through the
// street pictures. In a question, the last button continues.
constexpr const char* CLOSING_BUTTONS =
    "Close Cancel Back HideSearch Lower Done Stop Skip Next Choice ClosePit SceneButton StreetView Button "
    "DropDownWindow DatePicker";

class RandomGestures {
 public:
  explicit RandomGestures(unsigned long seed) : _random(seed) {}

  void Start() {
    std::cout << "wait-log \"End load scene\" 60\n"
              << "wait 5\n";
  }
  void WriteGesture();
  // Writes the commands that lead back to the scene. The link signs the user in again, if necessary. The phone looks
  // up, because the name of an object under the cursor would replace the tools.
  void ReturnToScene(const std::string& link) {
    _isLandscape = false;
    std::cout << "rotate portrait\nnetwork up\nkeyboard hidden\nar tracking\npose 0 1.5 0 0 -30\nwait 1\n";
    if (!link.empty()) std::cout << "link \"" << link << "\"\nwait 5\n";
    std::cout << "leave " << SCENE_PATH << " \"" << CLOSING_BUTTONS << "\"\n";
  }

 private:
  int RandomBelow(int limit) { return static_cast<int>(_random() % static_cast<unsigned>(limit)); }
  int Width() const { return _isLandscape ? LONG_SIDE : SHORT_SIDE; }
  int Height() const { return _isLandscape ? SHORT_SIDE : LONG_SIDE; }
  // Prefers positions near the edges, because most buttons are there.
  int RandomCoordinate(int length) {
    const int position = RandomBelow(length), edgeWidth = length / 8;
    return RandomBelow(2) == 0   ? position
           : RandomBelow(2) == 0 ? position % edgeWidth
                                 : length - 1 - position % edgeWidth;
  }
  std::string RandomPosition() {
    const int x = RandomCoordinate(Width()), y = RandomCoordinate(Height());
    return std::to_string(x) + " " + std::to_string(y);
  }
  std::string Seconds(int maxTenths) { return "0." + std::to_string(1 + RandomBelow(maxTenths)); }
  void RotatePhone();
  void Disturb();

  std::mt19937_64 _random;
  bool _isLandscape = false;
};

void RandomGestures::WriteGesture() {
  const int choice = RandomBelow(100);
  const std::string position = RandomPosition();
  // A drag without movement is a tap. Unlike "tap-at", it does not fail if the position is outside the screen.
  const std::string tap = "drag " + position + " " + position + " 0\n";
  if (choice < 25)
    std::cout << tap;
  else if (choice < 52)
    std::cout << "tap-any " << RandomBelow(1000) << "\n";
  else if (choice < 58)
    std::cout << "tap-any " << RandomBelow(1000) << " " << RandomBelow(1000) << "\n";
  else if (choice < 62)
    std::cout << tap << tap;
  else if (choice < 66)
    std::cout << "tap-both " << position << " " << RandomPosition() << "\n";
  else if (choice < 76)
    std::cout << "drag " << position << " " << RandomPosition() << " " << Seconds(6) << "\n";
  else if (choice < 82)
    std::cout << "flick " << position << " " << RandomPosition() << "\n";
  else if (choice < 84)
    std::cout << "pinch " << position << " " << 50 + RandomBelow(300) << " " << 50 + RandomBelow(300) << " "
              << Seconds(4) << "\n";
  else if (choice < 86)
    std::cout << "turn " << position << " " << RandomBelow(180) - 90 << " " << Seconds(4) << "\n";
  else if (choice < 89)
    std::cout << "keys \"" << (RandomBelow(2) == 0 ? "12" : "été") << "\"\n";
  else if (choice < 92)
    RotatePhone();
  else if (choice < 95)
    Disturb();
  else
    std::cout << "wait " << RandomBelow(3) << "." << RandomBelow(10) << "\n";
}

void RandomGestures::RotatePhone() {
  constexpr const char* ORIENTATIONS[]{"portrait", "landscape-left", "landscape-right"};
  const int orientation = RandomBelow(3);
  _isLandscape = orientation != 0;
  std::cout << "rotate " << ORIENTATIONS[orientation] << "\nwait 0.3\n";
}

void RandomGestures::Disturb() {
  constexpr const char* DISTURBANCES[]{"app pause\nwait 1\napp resume",
                                       "network down",
                                       "network up",
                                       "network up",
                                       "ar lost",
                                       "ar tracking",
                                       "ar tracking",
                                       "ar lost\nwait 1\nar new-origin"};
  const int disturbance = RandomBelow(9);
  if (disturbance < 8)
    std::cout << DISTURBANCES[disturbance] << "\n";
  else
    std::cout << "pose " << RandomBelow(40) - 20 << " 1.5 " << RandomBelow(40) - 20 << " " << RandomBelow(360) << " "
              << RandomBelow(80) << "\n";
}

}  // namespace

int main(int count, char** arguments) {
  const long gestureCount = count > 2 ? std::atol(arguments[2]) : 0;
  if (gestureCount <= 0 || count > 4) {
    std::cerr << "plom-random-fingers SEED GESTURES [LINK] writes a script of random gestures to standard output.\n"
                 "The script uses LINK to sign in again after a gesture has signed the user out.\n";
    return 2;
  }
  constexpr long GESTURES_PER_RETURN = 250;
  const std::string link = count > 3 ? arguments[3] : "";
  RandomGestures gestureWriter(std::strtoul(arguments[1], nullptr, 10));
  gestureWriter.Start();
  for (long i = 1; i <= gestureCount; ++i) {
    gestureWriter.WriteGesture();
    if (i % GESTURES_PER_RETURN == 0 || i == gestureCount) gestureWriter.ReturnToScene(link);
  }
}
