import type { LocaleOptions } from '../../rules/texts/formats'

/** How the one who looks at a picture writes numbers and dates: what a request says of it may be anything. */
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
