import { readJSON } from './files'

/** Texts by key; groups of texts may nest. */
export interface Texts {
  [key: string]: string | Texts
}

/**
 * A message bundle is the file `strings.json`, in English. Translations lie beside it in a folder per
 * locale, and `_locales` of the English file lists those that there are.
 */
const bundles = new Map<string, Promise<Texts>>()

/** The page's locale, in lower case; set once by the start script. */
export const locale = { current: 'en' }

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
  const root = await readJSON<{ _locales?: string[] } & Record<string, Texts>>(url)
  const { _locales: locales = [], ...texts } = root
  const language = locale.current.split('-')[0]!
  const found = [locale.current, language].find((name) => locales.includes(name))
  if (!found) return texts
  const translated = await readJSON(url.replace(/[^/]+$/, (file) => `${found}/${file}`)).catch((error) => {
    console.error(`The texts of "${found}" for ${url} can't be read.`, error)
    return {}
  })
  return layOver(texts, translated as Texts)
}

/** English where the translation has no text of its own. */
export function layOver(root: Texts, translated: Texts): Texts {
  const result: Texts = { ...root }
  for (const [key, text] of Object.entries(translated)) {
    const base = root[key]
    if (typeof text === 'object' && typeof base === 'object') result[key] = layOver(base, text)
    else if (text !== '') result[key] = text
  }
  return result
}
