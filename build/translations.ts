import { existsSync, readdirSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Plugin } from 'vite'
import findTranslation from '../app/toolkit/findTranslation.ts'
import mergeTexts, { type Texts } from '../app/toolkit/mergeTexts.ts'
import { findStartFolders } from './moduleGroups.ts'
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
        const text = findContent(app, request.url!)
        if (!text) return next()
        response.setHeader('Content-Type', 'application/json')
        response.end(text)
      })
    },
    generateBundle() {
      for (const [fileName, source] of Object.entries(createTextFiles(app)))
        this.emitFile({ type: 'asset', fileName, source })
    },
    transformIndexHtml: (_, { path }) =>
      path === '/index.html'
        ? [
            {
              tag: 'script',
              children: `globalThis.availableLanguages ??= ${JSON.stringify(findLanguages(app))}\n${findTranslation}`,
              injectTo: 'head-prepend',
            },
          ]
        : [],
  }
}

/** A file with texts, as the page needs it. An English one lists its translations. */
export function readBundle(file: string): object {
  return { _locales: findLocales(file), ...readTexts(file) }
}

export function isEnglishBundle(file: string): boolean {
  return /[\\/]nls[\\/][^\\/]+\.json$/.test(file)
}

function findContent(app: string, url: string): string | undefined {
  const [, language] = /^\/nls\/([\w-]+)\.json$/.exec(url) ?? []
  if (language && ['en', ...findLanguages(app)].includes(language)) return combineInitialTexts(app, language)
  const file = join(app, url)
  return isEnglishBundle(url) && existsSync(file) ? JSON.stringify(readBundle(file)) : undefined
}

/** The combined texts of all languages by file name, read from an application's plain files. */
export function createTextFiles(app: string): Record<string, string> {
  const bundles = findToolBundles(app)
  return Object.fromEntries(
    ['en', ...findLanguages(app)].map((language) => [
      `nls/${language}.json`,
      combineInitialTexts(app, language, bundles),
    ]),
  )
}

/** All languages that have any translations. Missing texts stay English. */
function findLanguages(app: string): string[] {
  const names = readdirSync(app, { encoding: 'utf8', recursive: true }).flatMap(
    (path) => /[\\/]nls[\\/]([\w-]+)[\\/][^\\/]+\.json$/.exec(path)?.[1] ?? [],
  )
  return [...new Set(names)].sort()
}

function findLocales(file: string): string[] {
  return readdirSync(dirname(file), { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && existsSync(join(dirname(file), entry.name, basename(file))))
    .map(({ name }) => name)
    .sort()
}

/** The text files of all tools and themes. Finding them takes longer than reading them, especially on Windows. */
function findToolBundles(app: string): string[] {
  return ['widgets', 'themes'].flatMap((folder) =>
    readdirSync(app + folder, { recursive: true, encoding: 'utf8' })
      .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
      .filter((path) => path.endsWith('/nls/strings.json')),
  )
}

function combineInitialTexts(app: string, language: string, bundles = findToolBundles(app)): string {
  const paths = ['main', 'weather'].map((file) => `kesto/nls/${file}.json`)
  paths.push(...['jsapi', 'analysis'].map((file) => `corvane/nls/${file}.json`))
  const startPaths = findStartFolders(app).map((folder) => `${folder}nls/strings.json`)
  const texts: Record<string, Texts> = {}
  for (const path of [...paths, ...startPaths.filter((path) => existsSync(app + path))])
    texts[path] = mergeTexts(readTexts(app + path), readTranslation(app + path, language))
  const names = bundles.map((path) => {
    const { _widgetLabel, _themeLabel } = readTranslation(app + path, language)
    return [path.replace('nls/strings.json', ''), _widgetLabel ?? _themeLabel]
  })
  return JSON.stringify({ texts, names: Object.fromEntries(names.filter(([, label]) => label)) })
}

function readTranslation(file: string, language: string): Texts {
  const translated = join(dirname(file), language, basename(file))
  return existsSync(translated) ? readTexts(translated) : {}
}

function readTexts(file: string): Texts {
  const { _locales, ...texts } = readJSON(file)
  return texts
}
