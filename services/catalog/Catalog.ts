import type { LayerEntry, ServiceEntry } from './types'

/** The published services, found by their address. */
export default class Catalog {
  constructor(readonly services: ServiceEntry[]) {}

  service(name: string, hosted: boolean): ServiceEntry | undefined {
    return this.services.find(
      (entry) => entry.name.toLowerCase() === name.toLowerCase() && !!entry.hosted === hosted,
    )
  }

  add(service: ServiceEntry) {
    this.services.push(service)
  }

  layer(service: ServiceEntry, id: number): LayerEntry | undefined {
    return service.layers.find((entry) => entry.id === id)
  }
}
