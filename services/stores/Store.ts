import type { Readable } from 'node:stream'

export interface StoredFile {
  data: Uint8Array
  /** Whose request has made it: a shelf shares its room among those. */
  visitor?: string
}

/** Files by their names, for this process or for all that share a database: callers needn't know. */
export default interface Store<File extends StoredFile = { data: Buffer }> {
  /** Keeps all of them or none. */
  put(files: Record<string, File>): Promise<void>
  get(name: string): Promise<File | undefined>
  /** A name may also be the part before a slash that several have in common. */
  delete(names: string[]): Promise<void>
}

/** What stays until somebody deletes it. */
export interface Archive<File extends StoredFile = { data: Buffer }> extends Store<File> {
  /**
   * Puts files if the first of them is as it has been since then, or missing where no time is given. Answers since when
   * it is as it is now; nothing where another process was quicker.
   */
  update(files: Record<string, File>, since: number | undefined): Promise<number | undefined>
  /** A file's content, to be sent on. */
  open(name: string): Promise<Buffer | Readable | undefined>
  /**
   * Since when each file is as it is, in milliseconds since 1970 UTC; 0 where no other process may have
   * changed it.
   */
  list(): Promise<Map<string, number>>
  /** Changes with the files, whichever process changes them. */
  stamp(): Promise<string>
}

/** Where there's no more room, the oldest go of whoever has the most. */
export interface Limits {
  /** Bytes of all files together. */
  size: number
  /** Milliseconds. */
  age: number
}
