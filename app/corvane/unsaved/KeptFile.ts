/** A file that somebody chose, and a copy of it in the browser's own store until it has arrived. */
export default class KeptFile {
  #stored: Promise<unknown>

  constructor(
    /** The copy as soon as there is one: what lies on a disk or a card may be changed or gone when it is sent again. */
    public file: File,
    /** What finds the copy from another page. */
    readonly key = `${Date.now()} ${Math.random()}`,
    isStored = false,
  ) {
    this.#stored = isStored ? Promise.resolve() : this.#store().catch(warn)
  }

  async #store(): Promise<void> {
    await inStore((files) => files.put(this.file, this.key))
    const copy = await KeptFile.find(this.key)
    // Of one that was gone already, browsers make an empty copy.
    if (copy?.file.size) this.file = copy.file
  }

  /** Null for one that is gone. */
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
