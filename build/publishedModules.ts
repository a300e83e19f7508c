import { readdirSync } from 'node:fs'
import type { Plugin, ViteDevServer } from 'vite'

/** Folders whose modules a widget from outside may import; what lies deeper is the application's own. */
const folders = [
  'toolkit',
  ...['', '/controls', '/geometry', '/layers', '/renderers', '/symbols', '/tasks', '/toolbars'].map(
    (folder) => `corvane${folder}`,
  ),
  'kesto',
  'kesto/LayerInfos',
  'kesto/controls',
  'kesto/loaderplugins',
  'kesto/utils',
  'kesto/SpatialReference',
  'libs/usng',
]

/**
 * Publishes modules of the application under their ids, so that a widget folder copied into the built
 * application can extend the very classes that the application runs on:
 *
 *     import BaseWidget from 'kesto/BaseWidget'
 *
 * Each gets a small file with a lasting name, and the page's import map leads there. In development it leads
 * to the sources: the builder asks for modules by id, too.
 */
export default function publishedModules(app: string): Plugin {
  const ids = folders.flatMap((folder) => modulesIn(app, folder))
  return {
    name: 'published-modules',
    apply: (_, { mode }) => mode !== 'test',
    config: () => ({
      build: {
        rolldownOptions: {
          input: {
            index: `${app}index.html`,
            ...Object.fromEntries(ids.map((id) => [id, `${app}${id}.ts`])),
          },
          preserveEntrySignatures: 'allow-extension',
          output: {
            entryFileNames: ({ name }) => (ids.includes(name) ? '[name].js' : 'assets/[name]-[hash].js'),
          },
        },
      },
    }),
    transformIndexHtml: (_, { server }) => [
      {
        tag: 'script',
        attrs: { type: 'importmap' },
        children: JSON.stringify({
          imports: Object.fromEntries(
            ids.map((id) => [id, server ? sourceOf(`${app}${id}.ts`, id, server) : `./${id}.js`]),
          ),
        }),
        injectTo: 'head-prepend',
      },
    ],
  }
}

/** A changed module has a new address; under the old one the page would run it twice. */
function sourceOf(file: string, id: string, { environments }: ViteDevServer): string {
  const changed = environments.client.moduleGraph.getModuleById(file)?.lastHMRTimestamp
  return `./${id}.ts${changed ? `?t=${changed}` : ''}`
}

function modulesIn(app: string, folder: string): string[] {
  return readdirSync(`${app}${folder}`)
    .filter((file) => /^[\w-]+\.ts$/.test(file) && !/^(main|testPage)\.ts$/.test(file))
    .map((file) => `${folder}/${file.slice(0, -3)}`)
}
