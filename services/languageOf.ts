import type { FastifyRequest } from 'fastify'
import parametersOf from './parametersOf'

/** The response's language: from `locale`, or else the browser's preference. English if `names` has neither. */
export default function languageOf(request: FastifyRequest, names: string[]): string {
  const requested = parametersOf(request).locale
  // Further entries don't matter, and each takes time.
  const accepted = (request.headers['accept-language'] ?? '').split(',', 20).map((entry) => {
    const [name, weight = '1'] = entry.split(/;\s*q=/)
    return { name: name.trim(), weight: Number(weight) }
  })
  const preferredLanguages = [
    requested ?? '',
    ...accepted.sort((a, b) => b.weight - a.weight).map(({ name }) => name),
  ]
  return selectLanguage(preferredLanguages, names)
}

/** The first preferred language that is available, or English if none is. */
export function selectLanguage(preferredLanguages: string[], names: string[]): string {
  for (const name of preferredLanguages) {
    const found = findClosest(name, names)
    if (found) return found
  }
  return 'en'
}

/** The same language and script, in the same region if possible, or else the last one in the list. */
function findClosest(name: string, names: string[]): string | undefined {
  const requested = parseLocale(name)
  const sameLanguage = names.filter(
    (other) => requested && parseLocale(other)?.languageAndScript === requested.languageAndScript,
  )
  return sameLanguage.find((other) => parseLocale(other)?.region === requested?.region) ?? sameLanguage.at(-1)
}

function parseLocale(name: string): { languageAndScript: string; region?: string } | null {
  try {
    const { language, script, region } = new Intl.Locale(name).maximize()
    return { languageAndScript: `${language.replace(/^(no|nn)$/, 'nb')} ${script}`, region }
  } catch {
    return null
  }
}
