import appUrl from './appUrl'
import { readJSON } from './files'
import findTranslation from './findTranslation'
import { locale } from './locale'
import mergeTexts, { type Texts } from './mergeTexts'

export type { Texts }
export { locale }

declare global {
  /** The languages that the application is translated into; the build tells them to the start page. */
  var translations: string[] | undefined
}

/** One file for what the first page needs: texts by the path of their English file, and the name of each widget. */
interface FirstTexts {
  texts: Record<string, Texts>
  names: Record<string, string>
}

const translation = findLocale(globalThis.translations ?? [])
let first: FirstTexts = { texts: {}, names: {} }

/** What modules take as soon as they run. */
const interfaceTexts = ['corvane/nls/jsapi.json', 'corvane/nls/analysis.json', 'kesto/nls/weather.json']

/** Comes before the application's modules are imported: none of them waits for its texts. */
export async function readFirstTexts(): Promise<void> {
  try {
    first = await readJSON<FirstTexts>(`nls/${translation ?? 'en'}.json`)
  } catch (error) {
    // Who edits texts may have deleted the file that repeats them.
    console.warn(error)
    const read = async (path: string) => [path, await loadBundle(appUrl(path))]
    const answers = await Promise.allSettled(interfaceTexts.map(read))
    first.texts = Object.fromEntries(
      answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : [])),
    )
  }
}

/** The page's locale among those of a list, or the nearest to it. */
function findLocale(names: string[]): string | undefined {
  return findTranslation(locale.current, names)
}

/** What a widget is called in the page's language, by its folder; English names stand in its manifest. */
export function translatedName(folder: string): string | undefined {
  return first.names[folder]
}

/** Texts that are part of the script, in the page's language; `path` is where their file lies. */
export function translate<T extends Texts>(path: string, english: T): T {
  return mergeTexts(english, first.texts[path] ?? {}) as T
}

/**
 * A message bundle is the file `strings.json`, in English. Translations lie beside it in a folder per
 * locale, and `_locales` of the English file lists those that there are.
 */
const bundles = new Map<string, Promise<Texts>>()

/** Reads a bundle by the address of its English file, with the locale's texts laid over the English ones. */
export function loadBundle(url: string): Promise<Texts> {
  let bundle = bundles.get(url)
  if (!bundle) {
    bundle = readBundle(url)
    bundles.set(url, bundle)
    // A failed read is tried again by the next one who asks.
    bundle.catch(() => bundles.delete(url))
  }
  return bundle
}

async function readBundle(url: string): Promise<Texts> {
  const path = url.replace(appUrl('./'), '')
  if (first.texts[path]) return first.texts[path]
  // Its translation is there, so that both are asked for at once.
  const isKnown = translation && translatedName(path.replace(/nls\/[^/]+$/, ''))
  const ahead = isKnown ? readTranslation(url, translation) : undefined
  const { _locales, ...texts } = await readJSON<{ _locales?: string[] } & Record<string, Texts>>(url)
  // The build lists them; what was put beside a built application may have the page's language all the same.
  const found = _locales ? findLocale(_locales) : translation
  return found ? mergeTexts(texts, await (ahead ?? readTranslation(url, found, !!_locales))) : texts
}

function readTranslation(url: string, name: string, isListed = true): Promise<Texts> {
  return readJSON<Texts>(url.replace(/[^/]+$/, (file) => `${name}/${file}`)).catch((error) => {
    if (isListed) console.error(`The texts of "${name}" for ${url} can't be read.`, error)
    return {}
  })
}
