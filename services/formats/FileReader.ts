import ServiceFault from '../ServiceFault'
import Thread from '../thread/Thread'
import type { Answers } from './answers'
import type { FileFeature } from './FileLayer'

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
    super('file reader', new URL('./answers.ts', import.meta.url), { memory: 1500, limit: 60_000 })
  }

  /** `language` is the user's, for files that don't specify their encoding. */
  layers({ name, data }: File, language?: string) {
    return this.#ask('readLayers', name, data, language)
  }

  /** Like `layers`, but for records that didn't come in a file. */
  records(name: string, features: FileFeature[]) {
    return this.#ask('layersOf', name, features)
  }

  raster({ name, data }: File) {
    return this.#ask('readRaster', name, data)
  }

  /** The pixels of a raster in a map view. */
  paint(...parameters: Parameters<Answers['paintRaster']>) {
    return this.#ask('paintRaster', ...parameters)
  }

  #ask<Name extends keyof Answers>(
    name: Name,
    ...parameters: Parameters<Answers[Name]>
  ): Promise<Awaited<ReturnType<Answers[Name]>>> {
    return this.call<Awaited<ReturnType<Answers[Name]>>>([name], parameters).catch((error) => {
      if (error.code !== 'ERR_WORKER_OUT_OF_MEMORY') throw error
      throw new ServiceFault(413, 'The file is too large to be read.')
    })
  }
}
