/**
 * Reads a whole number as users type or paste it, such as "$1,250,000", "1 250 000", "-500" or "5%". Returns null for
 * any other text, also for "1,5" and for "1.250", which some users mean as 1250.
 */
export function parseTypedInteger(text: string): number | null {
  const number = text.replace(/[$%\s]/g, "");
  if (!/^-?(\d+|\d{1,3}(,\d{3})+)$/.test(number)) return null;
  const value = Number(number.replaceAll(",", ""));
  return Number.isSafeInteger(value) ? value : null;
}

export interface TypedNumberRules {
  /** 0 by default. */
  min?: number;
  /** Infinite by default. */
  max?: number;
  emptyError?: string;
  invalidError?: string;
  tooLowError?: string;
  tooHighError?: string;
}

/** Reads a whole number within limits. The value is null if the text is empty or not valid; `error` then says why. */
export function readTypedNumber(
  text: string,
  {
    min = 0,
    max = Number.POSITIVE_INFINITY,
    emptyError = "Cannot be empty!",
    invalidError = "Invalid value!",
    tooLowError = `Min is ${min}!`,
    tooHighError = `Max is ${max}!`,
  }: TypedNumberRules,
): { value: number | null; error: string } {
  const value = parseTypedInteger(text);
  // A sign is a typing mistake where no negative number is allowed.
  if (value === null || (min >= 0 && text.includes("-")))
    return { value: null, error: text.trim() === "" ? emptyError : invalidError };
  if (value < min) return { value: null, error: tooLowError };
  return value > max ? { value: null, error: tooHighError } : { value, error: "" };
}

/**
 * Removes "$", "%", spaces and the commas between thousands: "$1,234.5" becomes "1234.5". Keeps a comma that may stand
 * for the decimal point, as in "1,5" and "1,234".
 */
export function removeThousandsSeparators(text: string): string {
  const compactText = text.replace(/[$%\s]/g, "");
  const hasCommasBetweenThousands =
    /^[+-]?\d{1,3}(,\d{3})+(\.\d*)?$/.test(compactText) && (text.includes("$") || /,.*[,.]/.test(compactText));
  return hasCommasBetweenThousands ? compactText.replaceAll(",", "") : compactText;
}

/** Reads a number that may have decimals and a sign. Returns null for any other text. */
export function parseTypedDecimal(text: string): number | null {
  const number = removeThousandsSeparators(text).replace(",", ".");
  return /^[+-]?\d+(\.\d*)?$/.test(number) ? Number(number) : null;
}
