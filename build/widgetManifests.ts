import { existsSync, readdirSync } from 'node:fs'
import { dirname } from 'node:path'
import type { Plugin } from 'vite'
import readJSON from './readJSON.ts'

const manifestsFileName = 'widgets/widgets-manifest.json'

/**
 * Combines the manifests and names of all widgets in one file. The page starts as fast with fifty tools as with five.
 */
export default function widgetManifests(app: string): Plugin {
  return {
    name: 'widget-manifests',
    configureServer({ middlewares }) {
      middlewares.use(`/${manifestsFileName}`, (_request, response) => {
        response.setHeader('Content-Type', 'application/json')
        response.end(combineManifests(app))
      })
    },
    generateBundle() {
      for (const [fileName, source] of Object.entries(createListFiles(app)))
        this.emitFile({ type: 'asset', fileName, source })
    },
  }
}

/**
 * The combined files by name, read from an application's plain files. The builder needs the lists of themes and
 * configurations if no services can list the folders.
 */
export function createListFiles(app: string): Record<string, string> {
  const isTheme = (name: string) => existsSync(`${app}themes/${name}/manifest.json`)
  const isConfig = (name: string) => name.endsWith('.json')
  return {
    [manifestsFileName]: combineManifests(app),
    'builder/themes.json': JSON.stringify(readdirSync(`${app}themes`).filter(isTheme)),
    'builder/configs.json': JSON.stringify(readdirSync(`${app}configs`).filter(isConfig)),
  }
}

function combineManifests(app: string): string {
  const folders = ['widgets', 'themes'].flatMap((folder) => foldersIn(app, folder))
  return JSON.stringify(
    Object.fromEntries(folders.map((folder) => [`${folder}/Widget`, readManifest(app + folder)])),
  )
}

/** The folders of all widgets. Manifests directly in a theme's folder are skipped, because they describe the theme. */
function foldersIn(app: string, parent: string): string[] {
  return readdirSync(app + parent, { encoding: 'utf8', recursive: true })
    .map((file) => `${parent}/${file.replaceAll('\\', '/')}`)
    .filter((file) => file.endsWith('/manifest.json') && !/^themes\/[^/]+\/[^/]+$/.test(file))
    .map(dirname)
}

function readManifest(folder: string): object {
  return { ...readJSON(`${folder}/manifest.json`), i18nLabels: readLabel(`${folder}/nls`) }
}

/** The widget's English name. Its names in other languages are in the texts of those languages. */
function readLabel(folder: string): Record<string, string> {
  if (!existsSync(`${folder}/strings.json`)) return {}
  return { defaultLabel: readJSON(`${folder}/strings.json`)['_widgetLabel'] }
}
