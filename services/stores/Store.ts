import type { Readable } from 'node:stream'

export interface StoredFile {
  data: Uint8Array
  /** The visitor whose request created the file. Temporary stores divide their space among visitors. */
  visitor?: string
}

/** Files by name, for this process or for all that share a database. Callers don't need to know which. */
export default interface Store<File extends StoredFile = { data: Buffer }> {
  /** Stores either all of them or none. */
  put(files: Record<string, File>): Promise<void>
  get(name: string): Promise<File | undefined>
  /** Deletes files by name, or all files whose names start with the given part before a slash. */
  delete(names: string[]): Promise<void>
}

/** Files that are stored until they are deleted. */
export interface Archive<File extends StoredFile = { data: Buffer }> extends Store<File> {
  /**
   * Stores files if the first one hasn't changed since the given time, or doesn't exist if there is none. Returns the
   * time of this change, or undefined if another process was faster.
   */
  update(files: Record<string, File>, since: number | undefined): Promise<number | undefined>
  /** A file's content, ready to be sent. */
  open(name: string): Promise<Buffer | Readable | undefined>
  /** When each file was last changed, in milliseconds since 1970 UTC, or 0 if no other process can change it. */
  list(): Promise<Map<string, number>>
  /** Changes whenever a process changes a file. */
  stamp(): Promise<string>
}

/** If there's no more room, the visitor with the most data loses the oldest files. */
export interface Limits {
  /** Bytes of all files together. */
  size: number
  /** Milliseconds. */
  age: number
}
