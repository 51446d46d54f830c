// Reads text files with one command in each line, such as scenarios and scripts. The arguments are words, numbers and
// "texts in quotes"; # starts a comment.
#pragma once

#include <filesystem>
#include <stdexcept>
#include <string>
#include <vector>

namespace plom {

// An error in a line of a text file. The message starts with file and line: "walk.scenario:12: expected …".
class FileLineError : public std::runtime_error {
 public:
  using std::runtime_error::runtime_error;
};

class FileLine {
 public:
  FileLine(std::string file, int lineNumber, std::vector<std::string> words)
      : _filePath(std::move(file)), _lineNumber(lineNumber), _words(std::move(words)) {}

  const std::string& Command() const { return _words.front(); }
  std::size_t ArgumentCount() const { return _words.size() - 1; }  // number of arguments
  // Text() and NumberArgument() return the argument at this index. They throw a FileLineError if the argument is
  // missing or has the wrong type. "meaning" describes the argument in the error's text, such as "degrees of error".
  const std::string& Text(std::size_t index, const char* meaning) const;
  double NumberArgument(std::size_t index, const char* meaning) const;
  double NumberArgumentOr(std::size_t index, double defaultNumber, const char* meaning) const;
  // Returns the argument at this index. Throws a FileLineError if the argument is not in the list of allowed words.
  const std::string& ChoiceArgument(std::size_t index, const std::vector<std::string>& allowedWords) const;

  [[noreturn]] void ThrowError(const std::string& problem) const;
  std::string FileAndLine() const { return _filePath + ":" + std::to_string(_lineNumber); }
  std::string Text() const;  // the command and its arguments

 private:
  std::string _filePath;
  int _lineNumber;
  std::vector<std::string> _words;
};

std::vector<FileLine> ReadLines(const std::filesystem::path& path);

}  // namespace plom
