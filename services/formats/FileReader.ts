import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { FileLayer } from './FileLayer'
import type { Reading } from './readLayers'

/** Reads tables, GeoJSON and zipped shapefiles, in a thread of its own: large ones take seconds. */
export default class FileReader extends Thread {
  constructor() {
    super('file reader', new URL('./readLayers.ts', import.meta.url))
  }

  async layers({ name, data }: { name: string; data: Uint8Array }): Promise<FileLayer[]> {
    const { layers, fault } = await this.call<Reading>(['read'], [name, data])
    if (fault) throw new ServiceFault(fault.code, fault.message, fault.details)
    return layers!
  }
}
