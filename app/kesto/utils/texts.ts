import { dateText, numberText } from 'corvane/layers/fieldText'

export { containsNonLatinCharacter } from 'corvane/layers/textLiteral'

export function isStringEndWith(text: string, suffix: string): boolean {
  return text.endsWith(suffix)
}

export function isValidNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

export function isNotEmptyString(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

/** Formats a number, or numeric text, in the page's locale. Null for anything else. `places` sets the decimals. */
export function localizeNumber(value: unknown, { places }: { places?: number } = {}): string | null {
  const number = isNotEmptyString(value) && value.trim() ? Number(value) : value
  if (!isValidNumber(number)) return null
  return numberText(number, { places, digitSeparator: true })
}

export function localizeDate(value: unknown): string | null {
  return value instanceof Date && !Number.isNaN(value.getTime()) ? dateText(value) : null
}

/** A random name for element IDs and radio groups. */
export function getRandomString(): string {
  return `r${crypto.getRandomValues(new Uint32Array(2)).join('')}`
}

export function removeSuffixSlashes(url: string): string {
  return url.replace(/\/+$/, '')
}
