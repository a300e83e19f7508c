import type Database from '../database/Database'
import coalesceRuns from '../stores/coalesceRuns'
import type { LayerEntry, ServiceEntry } from './types'

/** Finds published services, including saved analysis results. */
export default class Catalog {
  #results: ServiceEntry[] = []
  #stamp: string | undefined

  constructor(
    private published: ServiceEntry[],
    private database: Database,
  ) {}

  get services(): ServiceEntry[] {
    return [...this.published, ...this.#results]
  }

  findService(name: string, hosted: boolean): ServiceEntry | undefined {
    return this.services.find(
      (entry) => entry.name.toLowerCase() === name.toLowerCase() && !!entry.hosted === hosted,
    )
  }

  findLayer(service: ServiceEntry, id: number): LayerEntry | undefined {
    return service.layers.find((entry) => entry.id === id)
  }

  /** Loads results that were saved since the last time, by this or another process. */
  refresh = coalesceRuns(async () => {
    const stamp = await this.database.stampOf(['kept_results'])
    if (stamp === this.#stamp) return
    const rows = await this.database.query<{ service: string }>('SELECT service FROM kept_results')
    this.#results = rows.map(({ service }) => JSON.parse(service))
    this.#stamp = stamp
  })
}
