import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Plugin } from 'vite'

export const fileName = 'widgets/widgets-manifest.json'

/**
 * Puts the manifests of all widgets into one file, with the names that their texts give them, so that the page
 * starts as fast with fifty tools as with five.
 */
export default function widgetManifests(app: string): Plugin {
  return {
    name: 'widget-manifests',
    configureServer({ middlewares }) {
      middlewares.use(`/${fileName}`, (_request, response) => {
        response.setHeader('Content-Type', 'application/json')
        response.end(gather(app))
      })
    },
    generateBundle() {
      this.emitFile({ type: 'asset', fileName, source: gather(app) })
      // For the builder where no services look into the folders.
      const lists = {
        themes: readdirSync(`${app}themes`).filter((name) =>
          existsSync(`${app}themes/${name}/manifest.json`),
        ),
        configs: readdirSync(`${app}configs`).filter((name) => name.endsWith('.json')),
      }
      for (const [name, found] of Object.entries(lists))
        this.emitFile({ type: 'asset', fileName: `builder/${name}.json`, source: JSON.stringify(found) })
    },
  }
}

/** From the plain files of an application. */
export function gather(app: string): string {
  const folders = ['widgets', 'themes'].flatMap((place) => foldersIn(app, place))
  return JSON.stringify(Object.fromEntries(folders.map((folder) => [`${folder}/Widget`, read(app + folder)])))
}

/** A theme has a manifest, too, in the folder right below `themes`. */
function foldersIn(app: string, place: string): string[] {
  return readdirSync(app + place, { encoding: 'utf8', recursive: true })
    .map((file) => `${place}/${file.replaceAll('\\', '/')}`)
    .filter((file) => file.endsWith('/manifest.json') && !/^themes\/[^/]+\/[^/]+$/.test(file))
    .map(dirname)
}

function read(folder: string): object {
  return { ...readJSON(`${folder}/manifest.json`), i18nLabels: labelsIn(`${folder}/nls`) }
}

/** The widget's English name; the others come with the texts of their language. */
function labelsIn(folder: string): Record<string, string> {
  if (!existsSync(`${folder}/strings.json`)) return {}
  return { defaultLabel: readJSON(`${folder}/strings.json`)['_widgetLabel'] }
}

function readJSON(path: string) {
  return JSON.parse(readFileSync(path, 'utf8'))
}
