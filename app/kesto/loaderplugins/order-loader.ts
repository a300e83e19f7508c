import { loadModule } from '../modules'

/** Loads modules, named by their ids with commas between them, each when the one before it is there. */
export default async function loadInOrder(ids: string): Promise<void> {
  for (const id of ids.split(',')) await loadModule(id.trim())
}
