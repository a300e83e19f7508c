import type FolderSelect from '../form/FolderSelect'
import type FolderStore from './FolderStore'

interface FolderOptions {
  folderSelect: FolderSelect
  folderStore: FolderStore
  /** The first of these that is given determines the selected folder. */
  folderId?: string | null
  folderName?: string | null
  username?: string | null
}

/** Offers the user's folders for a result. If the selected one no longer exists, selects the root folder. */
export default async function setupFoldersUI(options: FolderOptions): Promise<void> {
  const { folderSelect, folderStore, folderId, folderName, username } = options
  folderSelect.store = folderStore
  folderSelect.required = true
  folderSelect.searchAttr = 'name'
  if (!folderId && !folderName && username) {
    folderSelect.displayedValue = username
    return
  }
  const found = folderId
    ? await folderStore.get(folderId)
    : folderName && (await findByName(folderStore, folderName))
  folderSelect.item = found || (await folderStore.get(''))!
}

function findByName(store: FolderStore, name: string) {
  return new Promise<FolderStore['items'][number] | undefined>((resolve) =>
    store.fetch({ query: { name }, onComplete: ([first]) => resolve(first) }),
  )
}
