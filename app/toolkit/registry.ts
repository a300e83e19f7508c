import appUrl from './appUrl'
import importWith from './importWith'
import withTimeout from './withTimeout'

type Module = { default?: unknown }
type Loader = () => Promise<unknown>

const loaders = new Map<string, Loader>()

/** Milliseconds after which a script counts as missing. It may still load, and be found by a later call. */
const patience = 15_000

/** Folders with files that may run even if the build doesn't know them. */
const openFolders = ['widgets', 'themes', 'libs', 'dynamic-modules']
/** Folders with modules that are in the page's import map. */
const packages = ['toolkit', 'corvane', 'kesto']

/** Finds a class or object by its module ID, as used in stored configurations. */
const registry = {
  /** `table` maps IDs to imports that the build knows. */
  add(table: Record<string, Loader>): void {
    for (const [id, loader] of Object.entries(table)) loaders.set(id, loader)
  },

  /** Whether the module may exist: the build knows it, or it would be in a folder that accepts new files. */
  has(id: string): boolean {
    return loaders.has(id) || isOwnFile(id)
  },

  /**
   * The module's default export. If the build doesn't know the module, it is loaded from the application's folders,
   * such as a widget that was copied into the built application. Modules of the framework come from the import map.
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

/** Rejects if the script doesn't load in time. */
export function inTime<T>(imported: Promise<T>): Promise<T> {
  return withTimeout(patience, imported, 1000)
}

/** IDs come from configurations, and must not lead out of the application's folders. */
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
