import { loadModule } from '../modules'

/** Loads modules one after the other. Their IDs are separated by commas. */
export default async function loadInOrder(ids: string): Promise<void> {
  for (const id of ids.split(',')) await loadModule(id.trim())
}
