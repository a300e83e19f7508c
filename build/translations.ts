import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Plugin } from 'vite'
import findTranslation from '../app/toolkit/findTranslation.ts'
import mergeTexts, { type Texts } from '../app/toolkit/mergeTexts.ts'
import { foldersAtStart } from './fewFiles.ts'
import readJSON from './readJSON.ts'

/**
 * Tells the page which languages there are, based on the folders. Combines the texts that the first page needs in one
 * file per language. The texts of a widget load with the widget.
 */
export default function translations(app: string): Plugin {
  return {
    name: 'translations',
    configureServer({ middlewares }) {
      middlewares.use((request, response, next) => {
        const text = serve(app, request.url!)
        if (!text) return next()
        response.setHeader('Content-Type', 'application/json')
        response.end(text)
      })
    },
    generateBundle() {
      for (const [fileName, source] of Object.entries(firstTextsOf(app)))
        this.emitFile({ type: 'asset', fileName, source })
    },
    transformIndexHtml: (_, { path }) =>
      path === '/index.html'
        ? [
            {
              tag: 'script',
              children: `globalThis.translations ??= ${JSON.stringify(languages(app))}\n${findTranslation}`,
              injectTo: 'head-prepend',
            },
          ]
        : [],
  }
}

/** A file with texts, as the page needs it. An English one lists its translations. */
export function readBundle(file: string): object {
  return { _locales: translationsOf(file), ...readTexts(file) }
}

export function isEnglishBundle(file: string): boolean {
  return /[\\/]nls[\\/][^\\/]+\.json$/.test(file)
}

function serve(app: string, url: string): string | undefined {
  const [, name] = /^\/nls\/([\w-]+)\.json$/.exec(url) ?? []
  if (name && ['en', ...languages(app)].includes(name)) return firstTexts(app, name)
  const file = join(app, url)
  return isEnglishBundle(url) && existsSync(file) ? JSON.stringify(readBundle(file)) : undefined
}

/** The combined texts of all languages by file name, read from an application's plain files. */
export function firstTextsOf(app: string): Record<string, string> {
  const bundles = toolBundles(app)
  return Object.fromEntries(
    ['en', ...languages(app)].map((name) => [`nls/${name}.json`, firstTexts(app, name, bundles)]),
  )
}

/** All languages that have any translations. Missing texts stay English. */
function languages(app: string): string[] {
  const names = readdirSync(app, { encoding: 'utf8', recursive: true }).flatMap(
    (path) => /[\\/]nls[\\/]([\w-]+)[\\/][^\\/]+\.json$/.exec(path)?.[1] ?? [],
  )
  return [...new Set(names)].sort()
}

function translationsOf(file: string): string[] {
  return readdirSync(dirname(file), { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && existsSync(join(dirname(file), entry.name, basename(file))))
    .map(({ name }) => name)
    .sort()
}

/** The text files of all tools and themes. Finding them takes longer than reading them, especially on Windows. */
function toolBundles(app: string): string[] {
  return ['widgets', 'themes'].flatMap((place) =>
    readdirSync(app + place, { recursive: true, encoding: 'utf8' })
      .map((file) => `${place}/${file.replaceAll('\\', '/')}`)
      .filter((path) => path.endsWith('/nls/strings.json')),
  )
}

function firstTexts(app: string, name: string, bundles = toolBundles(app)): string {
  const first = ['main', 'weather'].map((file) => `kesto/nls/${file}.json`)
  first.push(...['jsapi', 'analysis'].map((file) => `corvane/nls/${file}.json`))
  const start = foldersAtStart(app).map((folder) => `${folder}nls/strings.json`)
  const texts: Record<string, Texts> = {}
  for (const path of [...first, ...start.filter((path) => existsSync(app + path))])
    texts[path] = mergeTexts(readTexts(app + path), readTranslation(app + path, name))
  const names = bundles.map((path) => {
    const { _widgetLabel, _themeLabel } = readTranslation(app + path, name)
    return [path.replace('nls/strings.json', ''), _widgetLabel ?? _themeLabel]
  })
  return JSON.stringify({ texts, names: Object.fromEntries(names.filter(([, label]) => label)) })
}

function readTranslation(file: string, name: string): Texts {
  const translated = join(dirname(file), name, basename(file))
  return existsSync(translated) ? readTexts(translated) : {}
}

function readTexts(file: string): Texts {
  const { _locales, ...texts } = readJSON(file)
  return texts
}
