import type { LocaleOptions } from '../../rules/texts/formats'

/** The language and time zone for numbers and dates in an image. Unknown ones in a request are replaced. */
export default function readLocaleOptions({
  language,
  timeZone,
}: {
  language?: unknown
  timeZone?: unknown
} = {}): LocaleOptions {
  return {
    language: firstValid([language, 'en'], (name) => new Intl.DateTimeFormat(name)),
    timeZone: firstValid([timeZone, 'UTC'], (timeZone) => new Intl.DateTimeFormat('en', { timeZone })),
  }
}

function firstValid(names: unknown[], validate: (name: string) => unknown): string {
  const isValid = (name: unknown): name is string => {
    try {
      return typeof name === 'string' && !!name && !!validate(name)
    } catch {
      return false
    }
  }
  return names.find(isValid)!
}
