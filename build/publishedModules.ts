import { existsSync, readdirSync, readFileSync } from 'node:fs'
import type { Plugin, Rolldown, ViteDevServer } from 'vite'

/** Folders whose modules custom widgets can import, besides everything that our own widgets import. */
const folders = [
  'toolkit',
  ...[
    '',
    '/controls',
    '/controls/analysis',
    '/controls/editing',
    '/controls/editing/toolbars',
    '/controls/editing/tools',
    '/geometry',
    '/layers',
    '/layers/pixelFilters',
    '/layers/rasterFormats',
    '/nls',
    '/orlune',
    '/renderers',
    '/styles',
    '/symbols',
    '/tasks',
    '/tasks/vettra',
    '/toolbars',
    '/virtualearth',
  ].map((folder) => `corvane${folder}`),
  'kesto',
  'kesto/LayerInfos',
  'kesto/PopupActions',
  'kesto/clusters',
  'kesto/controls',
  'kesto/loaderplugins',
  'kesto/shared',
  'kesto/utils',
  'kesto/SpatialReference',
  'libs/usng',
]

/** Parts of our own widgets that other widgets can import, too. */
const extraModules = ['widgets/Analysis/HelpContent', 'widgets/Summary/c']

/** Modules that have another ID as well. */
const aliases = { 'corvane/controls/SingleFilter': 'kesto/controls/SingleFilter' }

/**
 * Publishes modules of the application under their IDs, so that a widget folder copied into the built application can
 * extend the same classes that the application uses: `import BaseWidget from 'kesto/BaseWidget'`. Each module gets a
 * small file with a permanent name, and the page's import map points to it. In development, it points to the sources,
 * because the builder imports modules by ID, too.
 */
export default function publishedModules(app: string): Plugin {
  const ids = [
    ...new Set([
      ...[...folders, ...findThemeFolders(app)].flatMap((folder) => modulesIn(app, folder)),
      ...findWidgetImports(app),
      ...extraModules,
    ]),
  ]
  /**
   * Modules that the application imports dynamically. Their file names change with their content, because an open page
   * must not get a newer version.
   */
  const dynamicIds = new Set<string>()
  return {
    name: 'published-modules',
    apply: (_, { mode }) => mode !== 'test',
    config: () => ({
      build: {
        rolldownOptions: {
          input: {
            index: `${app}index.html`,
            builder: `${app}builder/index.html`,
            ...Object.fromEntries(ids.map((id) => [id, `${app}${id}.ts`])),
          },
          preserveEntrySignatures: 'allow-extension',
          output: {
            entryFileNames: ({ name }) =>
              ids.includes(name) && !dynamicIds.has(name)
                ? '[name].js'
                : `assets/${name.replace(/.*\//, '')}-[hash].js`,
          },
        },
      },
    }),
    buildEnd() {
      for (const id of ids)
        if (this.getModuleInfo(`${app}${id}.ts`)?.dynamicImporters.length) dynamicIds.add(id)
    },
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        for (const chunk of Object.values(bundle)) {
          if (chunk.type !== 'chunk' || !chunk.isEntry || !ids.includes(chunk.name)) continue
          const id = chunk.name
          const sheets = getSheets(chunk, bundle)
          const loader = sheets.length ? createSheetLoader(sheets, id) : ''
          if (chunk.fileName === `${id}.js`) chunk.code += loader
          else
            this.emitFile({
              type: 'prebuilt-chunk',
              fileName: `${id}.js`,
              code: createReexport(chunk, id) + loader,
            })
        }
      },
    },
    transformIndexHtml: (_, { path, server }) => {
      // The builder gets the modules from the application in its frame.
      if (path.startsWith('/builder/')) return []
      const getUrl = (id: string) => (server ? getSourceUrl(`${app}${id}.ts`, id, server) : `./${id}.js`)
      const entries = [...ids.map((id) => [id, id] as const), ...Object.entries(aliases)]
      const imports = Object.fromEntries(entries.map(([name, id]) => [name, getUrl(id)]))
      return [
        {
          tag: 'script',
          attrs: { type: 'importmap' },
          children: JSON.stringify({ imports }),
          injectTo: 'head-prepend',
        },
      ]
    },
  }
}

function createReexport({ fileName, exports }: Rolldown.OutputChunk, id: string): string {
  const file = JSON.stringify(getRootPath(id) + fileName)
  return `export * from ${file}\n${exports.includes('default') ? `export { default } from ${file}\n` : ''}`
}

/** The relative path from a published module to the root folder. */
function getRootPath(id: string): string {
  return '../'.repeat(id.split('/').length - 1)
}

/** The style sheets of a module and of everything that it imports. */
function getSheets(
  { fileName }: Rolldown.OutputChunk,
  bundle: Rolldown.OutputBundle,
  seen = new Set<string>(),
): string[] {
  const chunk = bundle[fileName]
  if (seen.has(fileName) || chunk?.type !== 'chunk') return []
  seen.add(fileName)
  const imported = chunk.imports.flatMap((name) => {
    const next = bundle[name]
    return next?.type === 'chunk' ? getSheets(next, bundle, seen) : []
  })
  return [...new Set([...imported, ...(chunk.viteMetadata?.importedCss ?? [])])]
}

/** Code that loads a module's style sheets: unlike the application's own imports, those of custom widgets don't. */
function createSheetLoader(sheets: string[], id: string): string {
  return `
for (const sheet of ${JSON.stringify(sheets)}) {
  const href = new URL(${JSON.stringify(getRootPath(id))} + sheet, import.meta.url).href
  if ([...document.querySelectorAll('link[rel=stylesheet]')].some((link) => link.href === href)) continue
  document.head.append(Object.assign(document.createElement('link'), { rel: 'stylesheet', href }))
}
`
}

/** A changed module gets a new URL. With the old one, the page would run the module twice. */
function getSourceUrl(file: string, id: string, { environments }: ViteDevServer): string {
  const changedAt = environments.client.moduleGraph.getModuleById(file)?.lastHMRTimestamp
  return `./${id}.ts${changedAt ? `?t=${changedAt}` : ''}`
}

/** The panels and headers of our themes, because other themes extend parts of them. */
function findThemeFolders(app: string): string[] {
  return readdirSync(`${app}themes`, { encoding: 'utf8', recursive: true })
    .map((folder) => `themes/${folder.replaceAll('\\', '/')}`)
    .filter((folder) => /^themes\/\w+Theme\/(panels|widgets)\/\w+$/.test(folder))
}

/** The modules that our own widgets import, because custom widgets need them, too. */
function findWidgetImports(app: string): string[] {
  const files = readdirSync(`${app}widgets`, { encoding: 'utf8', recursive: true })
  const sources = files.filter((file) => /(?<!\.(test|fixture|d))\.ts$/.test(file))
  const imports = sources.flatMap((file) => [
    ...readFileSync(`${app}widgets/${file}`, 'utf8').matchAll(
      /^import (?!type )[^']+ from '((?:toolkit|corvane|kesto)\/[\w/-]+)'/gm,
    ),
  ])
  return imports.map(([, id]) => id!).filter((id) => existsSync(`${app}${id}.ts`))
}

function modulesIn(app: string, folder: string): string[] {
  return readdirSync(`${app}${folder}`)
    .filter((file) => /^[\w-]+\.ts$/.test(file) && !/^(main|testPage|Widget)\.ts$/.test(file))
    .map((file) => `${folder}/${file.slice(0, -3)}`)
}
