/*
 * Wraps ICU to format, compare and search text for the user. Strings are UTF-8 outside and are
 * converted to ICU's UTF-16 and back at the edges. ICU objects for the language are created on
 * each call, so they follow a change of language. Where creating a formatter or collator fails,
 * the functions fall back to output that does not depend on the language.
 */
#include "Culture.h"

#include <unicode/coll.h>
#include <unicode/datefmt.h>
#include <unicode/dcfmtsym.h>
#include <unicode/decimfmt.h>
#include <unicode/locid.h>
#include <unicode/normalizer2.h>
#include <unicode/unistr.h>

#include <memory>

#include "Localisation.h"
#include "Text.h"

namespace plom {
namespace {

using Symbol = icu::DecimalFormatSymbols;

icu::Locale UserLocale() { return icu::Locale(CurrentLanguage().c_str()); }

std::string ToUtf8(const icu::UnicodeString& text) {
  std::string bytes;
  text.toUTF8String(bytes);
  return bytes;
}

icu::UnicodeString FromUtf8(std::string_view text) {
  return icu::UnicodeString::fromUTF8(icu::StringPiece(text.data(), static_cast<std::int32_t>(text.size())));
}

}  // namespace

std::string FormatNumberForUser(double value, int minimumDecimals, int maximumDecimals) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::NumberFormat> formatter(icu::NumberFormat::createInstance(UserLocale(), error));
  if (U_FAILURE(error)) return NumberText(value);
  formatter->setMinimumFractionDigits(minimumDecimals);
  formatter->setMaximumFractionDigits(maximumDecimals);
  // ICU's default rounds halves to even: 2.5 without decimals would become 2, not 3.
  formatter->setRoundingMode(icu::NumberFormat::kRoundHalfUp);
  formatter->setGroupingUsed(false);
  // With one decimal, -0.04 gives 0.04 * 10 = 0.4, which is below 0.5, so 0 is formatted instead.
  const bool roundsToZero = std::abs(value) * std::pow(10, maximumDecimals) < 0.5;  // ICU would write "-0"
  icu::UnicodeString text;
  return ToUtf8(formatter->format(roundsToZero ? 0 : value, text));
}

std::string FormatNumberForUser(const FormatArgument& value, std::string_view pattern) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::DecimalFormatSymbols symbols(UserLocale(), error);
  const std::string text = value.FormatValue(pattern);
  // The pattern yields a decimal point in any language. It is replaced afterwards, so "2.5"
  // becomes "2,5" in German.
  return U_FAILURE(error) ? text : Replace(text, ".", ToUtf8(symbols.getConstSymbol(Symbol::kDecimalSeparatorSymbol)));
}

std::string FormatDateForUser(UtcTime time, const char* parts) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::DateFormat> formatter(
      icu::DateFormat::createInstanceForSkeleton(icu::UnicodeString(parts), UserLocale(), error));
  if (U_FAILURE(error) || !formatter) return FormatTime(time, "yyyy-MM-dd");
  // Without this, ICU would use the device's time zone, and 00:30 UTC could show the previous day.
  formatter->setTimeZone(*icu::TimeZone::getGMT());
  icu::UnicodeString text;
  return ToUtf8(formatter->format(static_cast<UDate>(ToUnixTime(time)), text));
}

// The language matters: Turkish turns "i" into "İ". The length can change too, as "ß" becomes
// "SS".
std::string ToUpperForUser(std::string_view text) { return ToUtf8(FromUtf8(text).toUpper(UserLocale())); }
std::string ToLowerForUser(std::string_view text) { return ToUtf8(FromUtf8(text).toLower(UserLocale())); }

std::string FormatQuestion(std::string_view text) { return Format(Localise("Patterns/question"), text); }

int CompareForUser(std::string_view a, std::string_view b) {
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::Collator> collator(icu::Collator::createInstance(UserLocale(), error));
  // Without a collator, compares bytes. The error is checked first, so a null collator is never
  // used.
  return U_FAILURE(error) ? a.compare(b) : collator->compare(FromUtf8(a), FromUtf8(b), error);
}

bool ContainsForUser(std::string_view text, std::string_view part) {
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* normalizer = icu::Normalizer2::getNFKCInstance(error);
  // NFKC unifies composed, decomposed and full-width letters, then case folding removes case.
  // "Straße" and "STRASSE" both become "strasse". If ICU has no normaliser, only case is folded.
  const auto normalise = [&](std::string_view raw) {
    icu::UnicodeString normalised = FromUtf8(raw);
    if (U_SUCCESS(error)) normalised = normalizer->normalize(normalised, error);
    return normalised.foldCase();
  };
  const icu::UnicodeString normalisedPart = normalise(part).trim();
  // An empty or blank part matches every text.
  return normalisedPart.isEmpty() || normalise(text).indexOf(normalisedPart) >= 0;
}

}  // namespace plom
