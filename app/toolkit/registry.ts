import appUrl from './appUrl'
import importWith from './importWith'
import withTimeout from './withTimeout'

type Module = { default?: unknown }
type Loader = () => Promise<unknown>

const loaders = new Map<string, Loader>()

/** Milliseconds; a script that takes longer is as good as missing. Who asks again later may find that it came. */
const patience = 15_000

/** Folders of the application whose files may be run although the build doesn't know them. */
const openFolders = ['widgets', 'themes', 'libs', 'dynamic-modules']
/** Whose modules the page's import map leads to. */
const packages = ['toolkit', 'corvane', 'kesto']

/** Finds a class or an object by its module id, as stored configurations name it. */
const registry = {
  /** `table` maps ids to imports that the build knows. */
  add(table: Record<string, Loader>): void {
    for (const [id, loader] of Object.entries(table)) loaders.set(id, loader)
  },

  /** Whether there may be such a module: one that the build knows, or a file of the application's own folders. */
  has(id: string): boolean {
    return loaders.has(id) || isOwnFile(id)
  },

  /**
   * The module's default export. What the build doesn't know is read from the application's own folders:
   * widgets and themes that were copied into the built application. The framework's modules are those that
   * the page publishes.
   */
  async load(id: string): Promise<unknown> {
    const known = loaders.get(id)
    const isPublished = liesIn(packages, id)
    if (!known && !isPublished && !isOwnFile(id))
      throw new Error(`There is no module "${id}" in this application.`)
    const loaded = (await inTime(known ? known() : importFile(id, isPublished))) as Module
    return loaded.default
  },
}

export default registry

/** What is imported, unless its script doesn't come. */
export function inTime<T>(imported: Promise<T>): Promise<T> {
  return withTimeout(patience, imported, 1000)
}

/** Configurations come from outside: an id must not lead out of the application's folders. */
export function isOwnFile(id: string): boolean {
  return liesIn(openFolders, id)
}

function liesIn(folders: string[], id: string): boolean {
  const [folder, ...names] = String(id).split('/')
  return folders.includes(folder!) && names.length > 0 && names.every((name) => /^\w[\w.-]*$/.test(name))
}

async function importFile(id: string, isPublished: boolean): Promise<unknown> {
  const url = isPublished ? id : appUrl(`${id}.js`)
  try {
    return await importWith(() => import(/* @vite-ignore */ url), isPublished ? [] : [url])
  } catch (cause) {
    throw new Error(`The module "${id}" can't be loaded: ${(cause as Error).message}`, { cause })
  }
}
