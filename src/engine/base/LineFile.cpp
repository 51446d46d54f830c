/*
 * Splits a text file into lines of words and gives checked access to the words. ReadLines() passes
 * each line through SplitWords() and keeps the results that have words as FileLine objects, in
 * file order. Their accessors check and convert an argument only when a caller asks for it, so a
 * wrong argument surfaces at that call and not while reading. Errors found in a line start with
 * its path and number.
 */
#include "LineFile.h"

#include "Files.h"
#include "Text.h"

namespace plom {
namespace {

std::vector<std::string> SplitWords(const std::string& line, const std::string& fileAndLine) {
  std::vector<std::string> words;
  for (std::size_t i = 0; i < line.size();) {
    // A # starts a comment only where a word could start: "a#b" stays one word.
    if (line[i] == '#') break;
    if (line[i] == ' ' || line[i] == '\t' || line[i] == '\r') {
      ++i;
    } else if (line[i] == '"') {
      std::string word;
      for (++i; i < line.size() && line[i] != '"'; ++i) {
        // A backslash takes the next character as it is, so \" does not end the text, and \n gives
        // the letter n.
        if (line[i] == '\\' && i + 1 < line.size()) ++i;
        word += line[i];
      }
      if (i == line.size()) throw FileLineError(fileAndLine + ": the text in quotes has no end.");
      ++i;
      words.push_back(word);
    } else {
      const auto end = std::min(line.find_first_of(" \t\r", i), line.size());
      words.push_back(line.substr(i, end - i));
      i = end;
    }
  }
  return words;
}

}  // namespace

const std::string& FileLine::Text(std::size_t index, const char* meaning) const {
  if (index >= ArgumentCount()) ThrowError(std::string("expected ") + meaning + " after \"" + Command() + "\".");
  return _words[index + 1];
}

double FileLine::NumberArgument(std::size_t index, const char* meaning) const {
  const auto number = ParseDouble(Text(index, meaning));
  if (!number || !std::isfinite(*number))
    ThrowError(std::string("expected ") + meaning + ", a number, not \"" + _words[index + 1] + "\".");
  return *number;
}

double FileLine::NumberArgumentOr(std::size_t index, double defaultNumber, const char* meaning) const {
  // The default replaces only a missing argument. One that is present but no finite number still
  // throws.
  return index < ArgumentCount() ? NumberArgument(index, meaning) : defaultNumber;
}

const std::string& FileLine::ChoiceArgument(std::size_t index, const std::vector<std::string>& allowedWords) const {
  const std::string choices = Join(allowedWords, ", ");
  const std::string& word = Text(index, choices.c_str());
  if (std::find(allowedWords.begin(), allowedWords.end(), word) == allowedWords.end())
    ThrowError("expected one of " + choices + ", not \"" + word + "\".");
  return word;
}

void FileLine::ThrowError(const std::string& problem) const { throw FileLineError(FileAndLine() + ": " + problem); }

std::string FileLine::Text() const {
  std::string text = Command();
  for (auto word = _words.begin() + 1; word != _words.end(); ++word) {
    const bool isSingleWord = !word->empty() && word->find_first_of(" \t") == std::string::npos;
    text += isSingleWord ? " " + *word : " \"" + *word + "\"";
  }
  return text;
}

std::vector<FileLine> ReadLines(const std::filesystem::path& path) {
  std::vector<FileLine> lines;
  int lineNumber = 0;
  for (const std::string& lineText : Split(ReadFile(path), '\n')) {
    const std::string fileAndLine = path.string() + ":" + std::to_string(++lineNumber);
    auto words = SplitWords(lineText, fileAndLine);
    // Lines without words are dropped, as Command() needs a first word. They still count: a
    // command after two comment lines has line number 3.
    if (!words.empty()) lines.emplace_back(path.string(), lineNumber, std::move(words));
  }
  return lines;
}

}  // namespace plom
