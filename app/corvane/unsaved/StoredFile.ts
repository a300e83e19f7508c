/** A file that the user selected. The browser stores a copy until the file has been uploaded. */
export default class StoredFile {
  #storing: Promise<unknown>

  constructor(
    /** The copy, once there is one: before another attempt to upload it, the original may be changed or gone. */
    public file: File,
    /** The key of the copy, so that another page can find it. */
    readonly key = `${Date.now()} ${Math.random()}`,
    isStored = false,
  ) {
    this.#storing = isStored ? Promise.resolve() : this.#store().catch(warn)
  }

  async #store(): Promise<void> {
    await withStore((files) => files.put(this.file, this.key))
    const copy = await StoredFile.find(this.key)
    // If the original was already gone, browsers store an empty copy.
    if (copy?.file.size) this.file = copy.file
  }

  /** Null if the copy is gone. */
  static async find(key: string): Promise<StoredFile | null> {
    const file = (await withStore((files) => files.get(key)).catch(warn)) as File | undefined
    return file ? new StoredFile(file, key, true) : null
  }

  async delete(): Promise<void> {
    await this.#storing
    await withStore((files) => files.delete(this.key)).catch(warn)
  }
}

function warn(error: unknown): void {
  console.warn('This browser can’t store files.', error)
}

export async function withStore<T>(action: (files: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const openRequest = indexedDB.open('unsaved')
  openRequest.onupgradeneeded = () => openRequest.result.createObjectStore('files')
  const database = await toPromise(openRequest)
  try {
    return await toPromise(action(database.transaction('files', 'readwrite').objectStore('files')))
  } finally {
    database.close()
  }
}

function toPromise<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
