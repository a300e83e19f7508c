import { cp, rm } from 'node:fs/promises'
import { join } from 'node:path'
import ServiceFault from '../ServiceFault'
import { DatabaseError, longestEffort, type Row } from './Database'
import EmbeddedDatabase from './EmbeddedDatabase'
import preparePlain from './preparePlain'

/** Milliseconds without work after which it gives back its memory. */
const patience = 5 * 60_000

interface Engine {
  database: EmbeddedDatabase
  folder: string
}

/**
 * A second engine without any tables, for what takes long to compute: the one with the tables never waits for it. It
 * begins when it's needed, within a second, and ends once it rests.
 */
export default class Calculator {
  #engine: Promise<Engine> | undefined
  #starts = 0
  #running = 0
  #resting: NodeJS.Timeout | undefined

  /** The folder is its own, and holds nothing that lasts. */
  constructor(private folder: string) {}

  async query<T extends Row>(text: string, parameters: unknown[], systems: Row[]): Promise<T[]> {
    clearTimeout(this.#resting)
    this.#running++
    try {
      this.#engine ??= this.#start()
      const { database } = await this.#engine
      if (systems.length) {
        await database.query(
          `INSERT INTO spatial_ref_sys (srid, proj4text)
            SELECT srid, proj4text FROM json_to_recordset($1::text::json) AS own(srid int, proj4text text)
            ON CONFLICT DO NOTHING`,
          [JSON.stringify(systems)],
        )
      }
      return await database.query<T>(text, parameters)
    } catch (error) {
      // It can't go on: the next question begins another one.
      if (!(error instanceof DatabaseError || error instanceof ServiceFault)) await this.close()
      throw error
    } finally {
      if (!--this.#running) this.#resting = setTimeout(() => this.close(), patience).unref()
    }
  }

  async #start(): Promise<Engine> {
    // What a process left that was killed.
    if (!this.#starts) await rm(this.folder, { recursive: true, force: true })
    const folder = join(this.folder, String(++this.#starts))
    await cp(await preparePlain(), folder, { recursive: true })
    const database = new EmbeddedDatabase(folder, { isPassing: true })
    database.timeLimit = longestEffort
    await database.ready
    return { database, folder }
  }

  async close(): Promise<void> {
    clearTimeout(this.#resting)
    const engine = this.#engine
    this.#engine = undefined
    const { database, folder } = (await engine?.catch(() => undefined)) ?? {}
    await database?.close()
    if (folder) await rm(folder, { recursive: true, force: true })
  }
}
