import type { FastifyRequest } from 'fastify'
import parametersOf from './parametersOf'

/** The response's language: from `locale`, or else the browser's preference. English if `names` has neither. */
export default function languageOf(request: FastifyRequest, names: string[]): string {
  const named = parametersOf(request).locale
  // Further entries don't matter, and each takes time.
  const accepted = (request.headers['accept-language'] ?? '').split(',', 20).map((entry) => {
    const [name, weight = '1'] = entry.split(/;\s*q=/)
    return { name: name.trim(), weight: Number(weight) }
  })
  const wanted = [named ?? '', ...accepted.sort((a, b) => b.weight - a.weight).map(({ name }) => name)]
  return chooseLanguage(wanted, names)
}

/** The first wanted language that is available, or English if none is. */
export function chooseLanguage(wanted: string[], names: string[]): string {
  for (const name of wanted) {
    const found = nearest(name, names)
    if (found) return found
  }
  return 'en'
}

/** The same language and script, in the same region if possible, or else the last one in the list. */
function nearest(name: string, names: string[]): string | undefined {
  const wanted = describe(name)
  const near = names.filter((other) => wanted && describe(other)?.tongue === wanted.tongue)
  return near.find((other) => describe(other)?.region === wanted?.region) ?? near.at(-1)
}

function describe(name: string): { tongue: string; region?: string } | null {
  try {
    const { language, script, region } = new Intl.Locale(name).maximize()
    return { tongue: `${language.replace(/^(no|nn)$/, 'nb')} ${script}`, region }
  } catch {
    return null
  }
}
