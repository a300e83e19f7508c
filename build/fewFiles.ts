import { existsSync } from 'node:fs'
import type { Plugin, Rollup } from 'vite'
import type { AppConfig } from '../app/kesto/AppConfig.ts'
import readJSON from './readJSON.ts'

/** What loads together is one file: its name, and the modules that it holds with all that they import. */
const bundlesOf = (app: string): [name: string, isRoot: (path: string) => boolean][] => {
  const first = [
    'init.ts',
    'kesto/main.ts',
    'corvane/layers/OrluneTiledMapServiceLayer.ts',
    'corvane/layers/OrluneDynamicMapServiceLayer.ts',
  ]
  const folders = foldersAtStart(app)
  const isAtStart = (path: string) =>
    folders.includes(path.replace(/(main\.ts|Widget\.(ts|html\?raw)|css\/style\.css\?raw)$/, ''))
  return [
    // What reads the first texts, and then imports the application.
    ['texts', (path) => path === 'toolkit/i18n.ts' || path.includes('vite/preload-helper')],
    ['application', (path) => first.includes(path)],
    ['start', (path) => path === 'kesto/OnScreenWidgetPanel.ts' || isAtStart(path)],
    // What few maps have, and much code with it, comes by itself.
    ['layers', (path) => /^corvane\/layers\/(?!VectorTile)\w+\.ts$/.test(path)],
  ]
}

/** The forms of other tools show attachments, too. */
const isOfEditor = /\/corvane\/controls\/editing\/(?!attachment)/i

/**
 * Keeps the number of requests small. Left alone, the build gives every module that two others share a file
 * of its own, and every published module is such another.
 */
export default function fewFiles(app: string): Plugin {
  const bundles = bundlesOf(app)
  const members = new Map<string, Set<string>>()
  return {
    name: 'few-files',
    apply: 'build',
    config: () => ({
      build: {
        // The list of all coordinate systems is one file, read when somebody searches it.
        chunkSizeWarningLimit: 4000,
        rolldownOptions: {
          // An import that waits for its moment in the code may well come with its file earlier.
          checks: { ineffectiveDynamicImport: false },
          output: {
            codeSplitting: {
              groups: [
                ...bundles.map(([name]) => ({ name, test: (id: string) => !!members.get(name)?.has(id) })),
                // Widgets from outside may take its parts; whoever opens it needs them all.
                { name: 'editor', test: isOfEditor, includeDependenciesRecursively: false },
                // A widget comes with all that it needs alone; what it shares with others stays outside.
                {
                  debugName: 'widgets',
                  name: (id: string, graph: Graph) => widgetOf(id, app, graph),
                  includeDependenciesRecursively: false,
                },
              ],
            },
          },
        },
      },
    }),
    buildEnd() {
      const ids = [...this.getModuleIds()]
      for (const [name, isRoot] of bundles) {
        const found = new Set<string>()
        const visit = (id: string) => {
          if (found.has(id)) return
          found.add(id)
          this.getModuleInfo(id)?.importedIds.forEach(visit)
        }
        ids.filter((id) => isRoot(id.replace(app, ''))).forEach(visit)
        members.set(name, found)
      }
      // The styles of what stands on the first page are one sheet.
      const [application, start] = [members.get('application')!, members.get('start')!]
      for (const id of start) if (id.endsWith('.css')) application.add(id)
    },
  }
}

/**
 * Where the theme lies that the application's own configuration names, and the widgets that it shows without a click.
 * It may leave them out, or name widgets that are added to the built application.
 */
export function foldersAtStart(app: string): string[] {
  const { theme, widgetOnScreen }: Partial<AppConfig> = readJSON(`${app}config.json`)
  const widgets = (widgetOnScreen?.widgets ?? [])
    .flatMap(({ uri = [] }) => uri)
    .map((uri) => uri.replace(/\w+$/, ''))
    .filter((folder) => {
      const manifest = `${app}${folder}manifest.json`
      return existsSync(manifest) && readJSON(manifest).properties?.inPanel === false
    })
  return [...(theme ? [`themes/${theme.name}/`] : []), ...widgets]
}

interface Graph {
  getModuleInfo(id: string): Pick<Rollup.ModuleInfo, 'isEntry' | 'importers' | 'dynamicImporters'> | null
}

/**
 * The widget that a module belongs to, by its folder or because nobody else imports it. Left alone, that would lie in
 * a file that needs the widget's and is needed by it, and a base class would come too late.
 */
function widgetOf(
  id: string,
  app: string,
  graph: Graph,
  known = new Map<string, string | null>(),
): string | null {
  const folder = folderOfWidget(id, app)
  const { isEntry, importers = [], dynamicImporters = [] } = graph.getModuleInfo(id) ?? {}
  // Among a widget's parts may be some that its settings page alone needs.
  const isPart = /\/(editors|resultrenderers)\//.test(id)
  if ((folder && !isPart) || isEntry || dynamicImporters.length) return folder
  if (!known.has(id)) {
    // Modules may import each other.
    known.set(id, null)
    const [first = folder, ...others] = new Set(importers.map((other) => widgetOf(other, app, graph, known)))
    known.set(id, others.length ? folder : first)
  }
  return known.get(id)!
}

/** `widgets/Demo/Widget.ts` belongs to "Demo", `widgets/Demo/setting/Setting.ts` to "DemoSetting". */
function folderOfWidget(id: string, app: string): string | null {
  if (!id.startsWith(app)) return null
  const path = id.slice(app.length)
  const [, folder, setting] =
    /^(?:widgets|themes\/.*(?:widgets|panels))\/(.+?)\/(setting\/)?(?:(?:css|editors|js|resultrenderers)\/)?[^/]+$/.exec(
      path,
    ) ?? []
  return folder ? folder.replaceAll('/', '') + (setting ? 'Setting' : '') : null
}
