import { existsSync } from 'node:fs'
import type { Plugin, Rollup } from 'vite'
import type { AppConfig } from '../app/kesto/AppConfig.ts'
import readJSON from './readJSON.ts'

/**
 * Modules that load together go into one file. Each entry has the file's name, and selects modules that it contains
 * together with everything that they import.
 */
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
    // Reads the first texts, and then imports the application.
    ['texts', (path) => path === 'toolkit/i18n.ts' || path.includes('vite/preload-helper')],
    ['application', (path) => first.includes(path)],
    ['start', (path) => path === 'kesto/OnScreenWidgetPanel.ts' || isAtStart(path)],
    // Vector tile layers stay separate, because few maps have them and they need a lot of code.
    ['layers', (path) => /^corvane\/layers\/(?!VectorTile)\w+\.ts$/.test(path)],
  ]
}

/** Attachments are excluded, because forms of other tools show them, too. */
const isOfEditor = /\/corvane\/controls\/editing\/(?!attachment)/i

/**
 * Keeps the number of requests small. By default, the build creates a separate file for each module that two others
 * share, and for each published module.
 */
export default function fewFiles(app: string): Plugin {
  const bundles = bundlesOf(app)
  const members = new Map<string, Set<string>>()
  return {
    name: 'module-groups',
    apply: 'build',
    config: () => ({
      build: {
        // The list of all coordinate systems is one large file, but it only loads when users search it.
        chunkSizeWarningLimit: 4000,
        rolldownOptions: {
          // Don't warn about dynamic imports of modules that already load together with others.
          checks: { ineffectiveDynamicImport: false },
          output: {
            codeSplitting: {
              groups: [
                ...bundles.map(([name]) => ({ name, test: (id: string) => !!members.get(name)?.has(id) })),
                // Custom widgets can import parts of the editor, but users who open it need all of them.
                { name: 'editor', test: isOfEditor, includeDependenciesRecursively: false },
                // A widget's file contains everything that only it needs. Shared modules stay outside.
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
      // Put all styles for the first page into one style sheet.
      const [application, start] = [members.get('application')!, members.get('start')!]
      for (const id of start) if (id.endsWith('.css')) application.add(id)
    },
  }
}

/**
 * The folders of the theme that the application's own configuration uses, and of the widgets that it shows without a
 * click. The configuration can leave them out, or name widgets that are only added to the built application.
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
 * The widget that a module belongs to: the one whose folder contains it, or the only one that imports it. By default,
 * such a module could end up in a file that imports the widget's file and is imported by it, and a base class would
 * load too late.
 */
function widgetOf(
  id: string,
  app: string,
  graph: Graph,
  known = new Map<string, string | null>(),
): string | null {
  const folder = folderOfWidget(id, app)
  const { isEntry, importers = [], dynamicImporters = [] } = graph.getModuleInfo(id) ?? {}
  // Some parts of a widget are only used by its settings page.
  const isPart = /\/(editors|resultrenderers)\//.test(id)
  if ((folder && !isPart) || isEntry || dynamicImporters.length) return folder
  if (!known.has(id)) {
    // Avoid endless recursion if modules import each other.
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
