import ServiceFault from '../ServiceFault'
import type { FileLayer } from './FileLayer'
import readCsv from './readCsv'
import readGeoJson from './readGeoJson'
import readShapefiles from './readShapefiles'

/**
 * Reads a file by its content, because its name can be wrong. `isUnlimited` is for files that database tables are
 * created from, in contrast to uploads. See `fromFile`.
 */
export default function readLayers(
  name: string,
  data: Uint8Array,
  language?: string,
  isUnlimited = false,
): FileLayer[] {
  if (!data.length) throw new ServiceFault(400, `"${name}" is empty.`)
  // In zip files, a control character follows. "PK" alone can be the first title of a table.
  if (data[0] === 0x50 && data[1] === 0x4b && data[2] < 8) return readShapefiles(data)
  const start = new TextDecoder().decode(data.subarray(0, 1000)).trimStart()
  const title = name.replace(/\.\w+$/, '')
  // A table can start with a title such as "[ID]".
  return /^[{[](?![^"{}[\]:,]+[}\]])/.test(start)
    ? readGeoJson(title, data, isUnlimited)
    : readCsv(title, data, language, isUnlimited)
}
