import appUrl from './appUrl'
import importWithFiles from './importWithFiles'
import withTimeout from './withTimeout'

type Module = { default?: unknown }
type Loader = () => Promise<unknown>

const loaders = new Map<string, Loader>()

/** Milliseconds after which a script counts as missing. It may still load, and be found by a later call. */
const timeout = 15_000

/** Folders with files that may run even if the build doesn't know them. */
const extensionFolders = ['widgets', 'themes', 'libs', 'dynamic-modules']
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
    return loaders.has(id) || isAppFile(id)
  },

  /**
   * The module's default export. If the build doesn't know the module, it is loaded from the application's folders,
   * such as a widget that was copied into the built application. Modules of the framework come from the import map.
   */
  async load(id: string): Promise<unknown> {
    const loader = loaders.get(id)
    const isInImportMap = isInFolders(packages, id)
    if (!loader && !isInImportMap && !isAppFile(id))
      throw new Error(`There is no module "${id}" in this application.`)
    const module = (await withLoadTimeout(loader ? loader() : importFile(id, isInImportMap))) as Module
    return module.default
  },
}

export default registry

/** Rejects if the script doesn't load in time. */
export function withLoadTimeout<T>(imported: Promise<T>): Promise<T> {
  return withTimeout(timeout, imported, 1000)
}

/** IDs come from configurations, and must not lead out of the application's folders. */
export function isAppFile(id: string): boolean {
  return isInFolders(extensionFolders, id)
}

function isInFolders(folders: string[], id: string): boolean {
  const [folder, ...names] = String(id).split('/')
  return folders.includes(folder!) && names.length > 0 && names.every((name) => /^\w[\w.-]*$/.test(name))
}

async function importFile(id: string, isInImportMap: boolean): Promise<unknown> {
  const url = isInImportMap ? id : appUrl(`${id}.js`)
  try {
    return await importWithFiles(() => import(/* @vite-ignore */ url), isInImportMap ? [] : [url])
  } catch (cause) {
    throw new Error(`The module "${id}" can't be loaded: ${(cause as Error).message}`, { cause })
  }
}
