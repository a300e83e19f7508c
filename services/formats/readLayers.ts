import ServiceFault from '../ServiceFault'
import type { FileLayer } from './FileLayer'
import readCsv from './readCsv'
import readGeoJson from './readGeoJson'
import readShapefiles from './readShapefiles'

export interface Reading {
  layers?: FileLayer[]
  /** Why the file can't be read. */
  fault?: { code: number; message: string; details: string[] }
}

/** Reads a file by what it holds, since names may say anything. */
function read(name: string, data: Uint8Array): Reading {
  try {
    if (!data.length) throw new ServiceFault(400, `"${name}" is empty.`)
    if (data[0] === 0x50 && data[1] === 0x4b) return { layers: readShapefiles(data) }
    const begin = new TextDecoder().decode(data.subarray(0, 1000)).trimStart()
    const title = name.replace(/\.\w+$/, '')
    return { layers: /^[{[]/.test(begin) ? readGeoJson(title, data) : readCsv(title, data) }
  } catch (error) {
    if (!(error instanceof ServiceFault)) throw error
    const { code, message, details } = error
    return { fault: { code, message, details } }
  }
}
export default { read }
