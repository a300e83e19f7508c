export interface FolderItem {
  /** Empty for the root folder. */
  id: string
  name: string
}

/** The folders that a user's results can go to, the root folder first. */
export default class FolderStore {
  readonly identifier = 'id'
  readonly label = 'name'
  readonly items: readonly FolderItem[]

  constructor(folders: readonly { id: string; title: string }[], rootLabel: string) {
    this.items = [{ name: rootLabel, id: '' }, ...folders.map(({ id, title }) => ({ name: title, id }))]
  }

  async get(id: string): Promise<FolderItem | undefined> {
    return this.items.find((item) => item.id === id)
  }

  fetch({ query, onComplete }: { query: { name: string }; onComplete(found: FolderItem[]): void }): void {
    onComplete(this.items.filter(({ name }) => name === query.name))
  }
}
