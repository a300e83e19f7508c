import writeNotation from 'rules/texts/toLocalNotation'
import { numberFormat } from './formats'
import { locale } from './i18n'

/** Formats a number for a field: in the page's language, without thousands separators. */
export function writeNumber(value: number, options: Intl.NumberFormatOptions = {}): string {
  return numberFormat({ maximumFractionDigits: 20, useGrouping: false, ...options }).format(value)
}

/**
 * Reads a number that the user typed, with digits of any script. If it isn't valid in the notation of the page's
 * language, the decimal and thousands separators are swapped. If both ways are valid, `preferLarger` selects the larger
 * number. NaN if neither is.
 */
export function readNumber(text: string, preferLarger = false): number {
  const [local, other] = parseBothWays(text)
  return Number.isNaN(local) || (preferLarger && Math.abs(other) > Math.abs(local)) ? other : local
}

/** Whether people from elsewhere would read a different number, as with "1.000" and "1,000". */
export function isAmbiguous(text: string): boolean {
  const [local, other] = parseBothWays(text)
  return local !== other && !Number.isNaN(local + other)
}

/** Converts a number from a service from English notation to that of the page's language. Other text is unchanged. */
export function toLocalNotation(text: string): string {
  return writeNotation(text, { language: locale.current })
}

/** Reads several numbers, separated by spaces or semicolons, or by commas where these aren't decimal separators. */
export function readNumbers(text: string): number[] {
  const separator = numberFormat({ useGrouping: true }).formatToParts(12345)[1]!.value
  const group = separator.trim() && separator
  const digitOrSeparator = `[\\d${group}]`
  // Groups of three digits are separate numbers, as in "100 200 300", unless only zeros follow the first one.
  const thousands = `\\d{1,2}(?:[${group || ' '}]\\d{3})+|\\d{3}(?:[${group || ' '}]000)+`
  return normalizeSeparators(text)
    .replace(new RegExp(`(?<!${digitOrSeparator})(?:${thousands})(?!${digitOrSeparator})`, 'g'), (number) =>
      number.replace(/\D/g, ''),
    )
    .split(getDecimalSeparator() === ',' ? /[\s;]+/ : /[\s;,]+/)
    .filter(Boolean)
    .map((part) => readNumber(part))
}

function getDecimalSeparator(): string {
  return numberFormat({}).format(1.5).includes(',') ? ',' : '.'
}

/** The number read with the page's decimal separator, and with the other one. */
function parseBothWays(text: string): [number, number] {
  const plain = normalizeSeparators(text.trim()).trim().replaceAll(' ', "'")
  const [point, comma] = [parse(plain, '.', ','), parse(plain, ',', '.')]
  return getDecimalSeparator() === '.' ? [point, comma] : [comma, point]
}

function parse(text: string, decimal: string, group: string): number {
  const integer = `\\d+|[1-9]\\d{0,2}([${group}'])(?:\\d{2,3}\\1)*\\d{3}`
  const pattern = new RegExp(`^[-+]?(?:${integer})?(?:[${decimal}]\\d*)?(?:e[-+]?\\d+)?$`, 'i')
  if (!text || !pattern.test(text)) return Number.NaN
  return Number(text.replaceAll("'", '').replaceAll(group, '').replace(decimal, '.'))
}

/** Replaces digits and signs with those of English keyboards, and removes marks for the writing direction. */
export function toWestern(text: string): string {
  return text
    .replaceAll('\u3000', ' ')
    .replace(/[\uff01-\uff5e]/g, (wide) => String.fromCharCode(wide.charCodeAt(0) - 0xfee0))
    .replace(/\p{Bidi_Control}/gu, '')
    .replace(/\p{Nd}/gu, toWesternDigit)
    .replace(/[\p{Pd}−]/gu, '-')
}

/** Replaces characters that can only be thousands separators with apostrophes. */
function normalizeSeparators(text: string): string {
  return toWestern(text)
    .replace(/[’٬]|[^\S \t\r\n]/g, "'")
    .replaceAll('٫', getDecimalSeparator())
    .replaceAll('،', ',')
}

/** In each script, the characters for 0 to 9 are consecutive. */
function toWesternDigit(digit: string): string {
  const code = digit.codePointAt(0)!
  let first = code
  while (/\p{Nd}/u.test(String.fromCodePoint(first - 1))) first--
  return String((code - first) % 10)
}
