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
    language: firstKnown([language, 'en'], (name) => new Intl.DateTimeFormat(name)),
    timeZone: firstKnown([timeZone, 'UTC'], (timeZone) => new Intl.DateTimeFormat('en', { timeZone })),
  }
}

function firstKnown(names: unknown[], use: (name: string) => unknown): string {
  const isKnown = (name: unknown): name is string => {
    try {
      return typeof name === 'string' && !!name && !!use(name)
    } catch {
      return false
    }
  }
  return names.find(isKnown)!
}
