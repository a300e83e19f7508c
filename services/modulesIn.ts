import { existsSync, readdirSync } from 'node:fs'
import { join, relative } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import TableNotUsable from './database/TableNotUsable'

const sourceFolder = fileURLToPath(new URL('./', import.meta.url))

/**
 * The default exports of a folder's files, or of the files called `name` in its subfolders. Adding a file publishes it.
 */
export default async function modulesIn<T>(folder: string, name: string): Promise<T[]> {
  const files = readdirSync(join(sourceFolder, folder))
    // On drives of other systems, macOS adds a hidden file next to each file.
    .filter((entry) => entry[0] !== '.')
    .map((entry) => join(sourceFolder, folder, entry, name))
    .filter((file) => /(?<!\.test)\.ts$/.test(file) && existsSync(file))
  const modules = await Promise.all(files.map((file) => load<T>(file)))
  return modules.filter((module) => module !== undefined)
}

/** Reports a module that can't be loaded, so that the others still work. */
async function load<T>(file: string): Promise<T | undefined> {
  try {
    const module: { default: T } = await import(/* @vite-ignore */ pathToFileURL(file).href)
    return module.default
  } catch (error) {
    // Don't skip an unsuitable table: the user who has just added it needs to see the reason.
    if (error instanceof TableNotUsable) throw error
    console.error(`${relative(sourceFolder, file)} can't be loaded and was skipped:`, error)
  }
}
