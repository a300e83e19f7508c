/** A file that the user selected. The browser stores a copy until the file has been uploaded. */
export default class KeptFile {
  #stored: Promise<unknown>

  constructor(
    /** The copy, once there is one: before another attempt to upload it, the original may be changed or gone. */
    public file: File,
    /** The key of the copy, so that another page can find it. */
    readonly key = `${Date.now()} ${Math.random()}`,
    isStored = false,
  ) {
    this.#stored = isStored ? Promise.resolve() : this.#store().catch(warn)
  }

  async #store(): Promise<void> {
    await inStore((files) => files.put(this.file, this.key))
    const copy = await KeptFile.find(this.key)
    // If the original was already gone, browsers store an empty copy.
    if (copy?.file.size) this.file = copy.file
  }

  /** Null if the copy is gone. */
  static async find(key: string): Promise<KeptFile | null> {
    const file = (await inStore((files) => files.get(key)).catch(warn)) as File | undefined
    return file ? new KeptFile(file, key, true) : null
  }

  async forget(): Promise<void> {
    await this.#stored
    await inStore((files) => files.delete(this.key)).catch(warn)
  }
}

function warn(error: unknown): void {
  console.warn('This browser can’t store files.', error)
}

export async function inStore<T>(act: (files: IDBObjectStore) => IDBRequest<T>): Promise<T> {
  const opening = indexedDB.open('unsaved')
  opening.onupgradeneeded = () => opening.result.createObjectStore('files')
  const database = await done(opening)
  try {
    return await done(act(database.transaction('files', 'readwrite').objectStore('files')))
  } finally {
    database.close()
  }
}

function done<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
