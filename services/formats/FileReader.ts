import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { FileFeature } from './FileLayer'
import type { Handlers } from './handlers'

interface File {
  name: string
  data: Uint8Array
}

/**
 * Reads tables, GeoJSON, zipped shapefiles, and GeoTIFFs in its own thread, because large ones take seconds, and
 * malicious ones use up all memory or time.
 */
export default class FileReader extends Thread {
  constructor() {
    super('file reader', new URL('./handlers.ts', import.meta.url), { maxMemory: 1500, taskTimeout: 60_000 })
  }

  /** `language` is the user's, for files that don't specify their encoding. */
  readLayers({ name, data }: File, language?: string) {
    return this.#run('readLayers', name, data, language)
  }

  /** Like `readLayers`, but for records that didn't come in a file. */
  convertRecords(name: string, features: FileFeature[]) {
    return this.#run('layersOf', name, features)
  }

  readRaster({ name, data }: File) {
    return this.#run('readRaster', name, data)
  }

  /** The pixels of a raster in a map view. */
  paintRaster(...parameters: Parameters<Handlers['paintRaster']>) {
    return this.#run('paintRaster', ...parameters)
  }

  #run<Name extends keyof Handlers>(
    name: Name,
    ...parameters: Parameters<Handlers[Name]>
  ): Promise<Awaited<ReturnType<Handlers[Name]>>> {
    return this.call<Awaited<ReturnType<Handlers[Name]>>>([name], parameters).catch((error) => {
      if (error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
      throw new ServiceFault(413, 'The file is too large to be read.')
    })
  }
}
