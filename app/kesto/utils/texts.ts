import { dateFormat, numberFormat } from 'toolkit/formats'

export function containsNonLatinCharacter(text: string): boolean {
  return [...text].some((character) => character.codePointAt(0)! > 0xff)
}

export function isStringEndWith(text: string, suffix: string): boolean {
  return text.endsWith(suffix)
}

export function isValidNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value)
}

export function isNotEmptyString(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

/** In the page's locale; null for what is no number. */
export function localizeNumber(value: unknown): string | null {
  if (!isValidNumber(value)) return null
  return numberFormat({ maximumFractionDigits: 20 }).format(value)
}

export function localizeDate(value: unknown): string | null {
  const date = value instanceof Date ? value : new Date(Number.NaN)
  if (Number.isNaN(date.getTime())) return null
  return dateFormat({ dateStyle: 'medium', timeStyle: 'medium' }).format(date)
}

/** Fit for ids of elements and names of radio groups. */
export function getRandomString(): string {
  return `r${crypto.getRandomValues(new Uint32Array(2)).join('')}`
}

export function removeSuffixSlashes(url: string): string {
  return url.replace(/\/+$/, '')
}
