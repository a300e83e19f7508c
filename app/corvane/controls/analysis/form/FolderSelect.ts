import type FolderStore from '../shared/FolderStore'
import type { FolderItem } from '../shared/FolderStore'
import Select from './Select'

/** The folder that a result goes to. Its value is the folder's ID, empty for the root folder. */
export default class FolderSelect extends Select {
  searchAttr: 'name' = 'name'
  #store: FolderStore | null = null

  get store(): FolderStore | null {
    return this.#store
  }

  set store(store: FolderStore | null) {
    this.#store = store
    this.removeOption()
    this.addOption(store?.items.map((item) => ({ value: item.id, label: item[this.searchAttr] })) ?? [])
  }

  get item(): FolderItem | null {
    return this.#store?.items.find(({ id }) => id === this.value) ?? null
  }

  set item(item: FolderItem | null) {
    this.value = item?.id ?? ''
  }

  get displayedValue(): string {
    return this.option?.label ?? ''
  }

  /** If no folder has this name, it becomes the label of the root folder. */
  set displayedValue(name: string) {
    const [root, ...folders] = this.getOptions()
    const folder = folders.find(({ label }) => label === name)
    if (folder) this.value = folder.value
    else if (root) {
      this.removeOption()
      this.addOption([{ ...root, label: name, selected: true }, ...folders])
    }
  }
}
