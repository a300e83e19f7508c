import appUrl from './appUrl'
import { readJSON } from './files'
import findTranslation from './findTranslation'
import { locale } from './locale'
import mergeTexts, { type Texts } from './mergeTexts'

export type { Texts }
export { locale }

declare global {
  /** The languages that the application is translated into. The build adds them to the start page. */
  var availableLanguages: string[] | undefined
}

/** The texts that the page needs first, in one file: by the path of their English file, and the name of each widget. */
interface InitialTexts {
  texts: Record<string, Texts>
  names: Record<string, string>
}

const translation = findLocale(globalThis.availableLanguages ?? [])
let initialTexts: InitialTexts = { texts: {}, names: {} }

/** Bundles that modules use as soon as they run. */
const initialBundlePaths = ['corvane/nls/jsapi.json', 'corvane/nls/analysis.json', 'kesto/nls/weather.json']

/** Call this before importing the application's modules, because they use their texts at once. */
export async function loadInitialTexts(): Promise<void> {
  try {
    initialTexts = await readJSON<InitialTexts>(`nls/${translation ?? 'en'}.json`)
  } catch (error) {
    // This file only repeats other texts, so someone who edited those may have deleted it.
    console.warn(error)
    const read = async (path: string) => [path, await loadBundle(appUrl(path))]
    const results = await Promise.allSettled(initialBundlePaths.map(read))
    initialTexts.texts = Object.fromEntries(
      results.flatMap((result) => (result.status === 'fulfilled' ? [result.value] : [])),
    )
  }
}

/** The name in the list that is the page's locale, or the closest one. */
function findLocale(names: string[]): string | undefined {
  return findTranslation(locale.current, names)
}

/** A widget's name in the page's language, by its folder. The English name is in its manifest. */
export function translatedName(folder: string): string | undefined {
  return initialTexts.names[folder]
}

/** Translates texts that are part of a script. `path` is the path of their English file. */
export function translate<T extends Texts>(path: string, english: T): T {
  return mergeTexts(english, initialTexts.texts[path] ?? {}) as T
}

/**
 * Message bundles by the URL of their English `strings.json`. Translations are next to that file, in a folder for each
 * locale, and `_locales` in the English file lists them.
 */
const bundles = new Map<string, Promise<Texts>>()

/** Reads a bundle by the URL of its English file. Texts in the page's language replace the English ones. */
export function loadBundle(url: string): Promise<Texts> {
  let bundle = bundles.get(url)
  if (!bundle) {
    bundle = readBundle(url)
    bundles.set(url, bundle)
    // After a failure, the next call tries again.
    bundle.catch(() => bundles.delete(url))
  }
  return bundle
}

async function readBundle(url: string): Promise<Texts> {
  const path = url.replace(appUrl('./'), '')
  if (initialTexts.texts[path]) return initialTexts.texts[path]
  // If the widget's name is translated, so are its texts: request both files at once.
  const isTranslated = translation && translatedName(path.replace(/nls\/[^/]+$/, ''))
  const preloaded = isTranslated ? readTranslation(url, translation) : undefined
  const { _locales, ...texts } = await readJSON<{ _locales?: string[] } & Record<string, Texts>>(url)
  // The build adds `_locales`. Widgets that were copied into a built application lack it, but may be translated, too.
  const closest = _locales ? findLocale(_locales) : translation
  return closest ? mergeTexts(texts, await (preloaded ?? readTranslation(url, closest, !!_locales))) : texts
}

function readTranslation(url: string, name: string, isListed = true): Promise<Texts> {
  return readJSON<Texts>(url.replace(/[^/]+$/, (file) => `${name}/${file}`)).catch((error) => {
    if (isListed) console.error(`The texts of "${name}" for ${url} can't be read.`, error)
    return {}
  })
}
