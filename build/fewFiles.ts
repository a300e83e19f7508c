import type { Plugin } from 'vite'

/** What loads together is one file: its name, and the modules that it holds with all that they import. */
const bundles: [name: string, roots: RegExp][] = [
  ['application', /^kesto\/(main|BaseWidget|OnScreenWidgetPanel)\.ts$/],
  ['layers', /^corvane\/layers\/\w+\.ts$/],
]

/**
 * Keeps the number of requests small. Left alone, the build gives every module that two others share a file
 * of its own, and every published module is such another.
 */
export default function fewFiles(app: string): Plugin {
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
                // A widget comes with its template and style; what it shares with others stays outside.
                {
                  debugName: 'widgets',
                  name: (id: string) => folderOfWidget(id, app),
                  includeDependenciesRecursively: false,
                },
              ],
            },
          },
        },
      },
    }),
    // Every map has layers: their code comes along with the application's, not after it.
    transformIndexHtml: (_, { bundle = {} }) =>
      Object.values(bundle)
        .filter(({ name }) => name === 'layers')
        .map(({ fileName }) => ({ tag: 'link', attrs: { rel: 'modulepreload', href: `./${fileName}` } })),
    buildEnd() {
      const ids = [...this.getModuleIds()]
      for (const [name, roots] of bundles) {
        const found = new Set<string>()
        const visit = (id: string) => {
          if (found.has(id)) return
          found.add(id)
          this.getModuleInfo(id)?.importedIds.forEach(visit)
        }
        ids.filter((id) => id.startsWith(app) && roots.test(id.slice(app.length))).forEach(visit)
        members.set(name, found)
      }
    },
  }
}

/** `widgets/Demo/Widget.ts` belongs to "Demo", `widgets/Demo/setting/Setting.ts` to "DemoSetting". */
function folderOfWidget(id: string, app: string): string | null {
  if (!id.startsWith(app)) return null
  const path = id.slice(app.length)
  const [, folder, setting] =
    /^(?:widgets|themes\/.*(?:widgets|panels))\/(.+?)\/(setting\/)?(?:css\/)?[^/]+$/.exec(path) ?? []
  return folder ? folder.replaceAll('/', '') + (setting ? 'Setting' : '') : null
}
