import { existsSync } from 'node:fs'
import type { Plugin, Rollup } from 'vite'
import type { AppConfig } from '../app/kesto/AppConfig.ts'
import readJSON from './readJSON.ts'

/**
 * Modules that load together go into one file. Each entry has the file's name and a test for its root modules. The file
 * also contains everything that these import.
 */
const getGroups = (app: string): [name: string, isRoot: (path: string) => boolean][] => {
  const startModules = [
    'init.ts',
    'kesto/main.ts',
    'corvane/layers/OrluneTiledMapServiceLayer.ts',
    'corvane/layers/OrluneDynamicMapServiceLayer.ts',
  ]
  const folders = findStartFolders(app)
  const isAtStart = (path: string) =>
    folders.includes(path.replace(/(main\.ts|Widget\.(ts|html\?raw)|css\/style\.css\?raw)$/, ''))
  return [
    // Reads the first texts, and then imports the application.
    ['texts', (path) => path === 'toolkit/i18n.ts' || path.includes('vite/preload-helper')],
    ['application', (path) => startModules.includes(path)],
    ['start', (path) => path === 'kesto/OnScreenWidgetPanel.ts' || isAtStart(path)],
    // Vector tile layers stay separate, because few maps have them and they need a lot of code.
    ['layers', (path) => /^corvane\/layers\/(?!VectorTile)\w+\.ts$/.test(path)],
  ]
}

/** Attachments are excluded, because forms of other tools show them, too. */
const editorPattern = /\/corvane\/controls\/editing\/(?!attachment)/i

/**
 * Keeps the number of requests small. By default, the build creates a separate file for each module that two others
 * share, and for each published module.
 */
export default function moduleGroups(app: string): Plugin {
  const groups = getGroups(app)
  const modulesByGroup = new Map<string, Set<string>>()
  const themeOf = (id: string) => (id.startsWith(`${app}themes/`) ? id.slice(app.length).split('/')[1] : '')
  const outdatedThemes = new Set<string>()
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
                ...groups.map(([name]) => ({
                  name,
                  test: (id: string) => !!modulesByGroup.get(name)?.has(id),
                })),
                // Custom widgets can import parts of the editor, but users who open it need all of them.
                { name: 'editor', test: editorPattern, includeDependenciesRecursively: false },
                // A widget's file contains everything that only it needs. Shared modules stay outside.
                {
                  debugName: 'widgets',
                  name: (id: string, graph: ModuleGraph) => {
                    const name = findChunkName(id, app, graph)
                    // Widgets and panels of several themes can have the same name, and are then in the same file.
                    return name && outdatedThemes.has(themeOf(id)) ? themeOf(id) + name : name
                  },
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
      // If an outdated widget or theme fails while it loads, everything in the same file fails, too.
      const isOutdated = (id: string) => this.getModuleInfo(id)?.meta.isOutdated
      for (const id of ids.filter(isOutdated)) outdatedThemes.add(themeOf(id))
      for (const [name, isRoot] of groups) {
        const modules = new Set<string>()
        for (const root of ids.filter((id) => isRoot(id.replace(app, '')))) {
          const imported = new Set([root])
          // The loop also visits the modules that it adds.
          for (const id of imported)
            for (const next of this.getModuleInfo(id)?.importedIds ?? []) imported.add(next)
          if ([...imported].some(isOutdated)) continue
          for (const id of imported) modules.add(id)
        }
        modulesByGroup.set(name, modules)
      }
      // Put all styles for the first page into one style sheet.
      const [application, start] = [modulesByGroup.get('application')!, modulesByGroup.get('start')!]
      for (const id of start) if (id.endsWith('.css')) application.add(id)
    },
  }
}

/**
 * The folders of the theme that the application's own configuration uses, and of the widgets that it shows without a
 * click. The configuration can leave them out, or name widgets that are only added to the built application.
 */
export function findStartFolders(app: string): string[] {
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

interface ModuleGraph {
  getModuleInfo(id: string): Pick<Rollup.ModuleInfo, 'isEntry' | 'importers' | 'dynamicImporters'> | null
}

/**
 * The name of a module's file: that of the widget whose folder contains the module, or of the only widget that imports
 * it. By default, such a module could end up in a file that imports the widget's file and is imported by it, and a base
 * class would load too late.
 */
function findChunkName(
  id: string,
  app: string,
  graph: ModuleGraph,
  chunkNames = new Map<string, string | null>(),
): string | null {
  const ownChunkName = getOwnChunkName(id, app)
  const { isEntry, importers = [], dynamicImporters = [] } = graph.getModuleInfo(id) ?? {}
  // Some parts of a widget are only used by its settings page.
  const isPart = /\/(editors|resultrenderers)\//.test(id)
  if ((ownChunkName && !isPart) || isEntry || dynamicImporters.length) return ownChunkName
  if (!chunkNames.has(id)) {
    // Avoid endless recursion if modules import each other.
    chunkNames.set(id, null)
    const [sharedName = ownChunkName, ...others] = new Set(
      importers.map((other) => findChunkName(other, app, graph, chunkNames)),
    )
    chunkNames.set(id, others.length ? ownChunkName : sharedName)
  }
  return chunkNames.get(id)!
}

/** `widgets/Demo/Widget.ts` belongs to "Demo", `widgets/Demo/setting/Setting.ts` to "DemoSetting". */
function getOwnChunkName(id: string, app: string): string | null {
  if (!id.startsWith(app)) return null
  const path = id.slice(app.length)
  const [, folder, setting] =
    /^(?:widgets|themes\/.*(?:widgets|panels))\/(.+?)\/(setting\/)?(?:(?:css|editors|js|resultrenderers)\/)?[^/]+$/.exec(
      path,
    ) ?? []
  return folder ? folder.replaceAll('/', '') + (setting ? 'Setting' : '') : null
}
