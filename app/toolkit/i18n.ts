import { readJSON } from './files'
import layOver, { type Texts } from './layOver'
import { locale } from './locale'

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
// Modules take texts as soon as they run. English ones are in the script, and wait for nothing.
const first: FirstTexts = translation ? await readFirstTexts(translation) : { texts: {}, names: {} }

function readFirstTexts(name: string): Promise<FirstTexts> {
  return readJSON<FirstTexts>(`nls/${name}.json`).catch((error) => {
    console.error(`The texts of "${name}" can't be read.`, error)
    return { texts: {}, names: {} }
  })
}

/** The page's locale among those of a list, or the nearest to it. */
function findLocale(names: string[]): string | undefined {
  const language = locale.current.split('-')[0]!
  return (
    [locale.current, language].find((name) => names.includes(name)) ??
    names.find((name) => name.startsWith(`${language}-`))
  )
}

/** What a widget is called in the page's language, by its folder; English names stand in its manifest. */
export function translatedName(folder: string): string | undefined {
  return first.names[folder]
}

/** Texts that are part of the script, in the page's language; `path` is where their file lies. */
export async function translate<T extends Texts>(path: string, english: T): Promise<T> {
  if (!translation) return english
  const url = new URL(path, document.baseURI).href
  return layOver(english, first.texts[path] ?? (await readTranslation(url, translation))) as T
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
  const path = url.replace(new URL('./', document.baseURI).href, '')
  if (first.texts[path]) return first.texts[path]
  // Its translation is there, so that both are asked for at once.
  const isKnown = translation && translatedName(path.replace(/nls\/[^/]+$/, ''))
  const ahead = isKnown ? readTranslation(url, translation) : undefined
  const { _locales = [], ...texts } = await readJSON<{ _locales?: string[] } & Record<string, Texts>>(url)
  const found = findLocale(_locales)
  return found ? layOver(texts, await (ahead ?? readTranslation(url, found))) : texts
}

function readTranslation(url: string, name: string): Promise<Texts> {
  return readJSON<Texts>(url.replace(/[^/]+$/, (file) => `${name}/${file}`)).catch((error) => {
    console.error(`The texts of "${name}" for ${url} can't be read.`, error)
    return {}
  })
}
