import { unzipSync } from 'fflate'
import { parseShp } from 'shpjs'
import type { GeoJson } from '../geometry/json'
import ServiceFault from '../ServiceFault'
import { encodingOf } from './encodings'
import type { FileLayer } from './FileLayer'
import layersOf, { maxRecords, tooManyRecordsFault } from './layersOf'
import readDbf from './readDbf'

/** The maximum size of all parts in bytes, uncompressed. */
const maxSize = 256 * 1024 * 1024

/** Reads all shapefiles in a zip file. */
export default function readShapefiles(data: Uint8Array): FileLayer[] {
  const files = unpack(data)
  const paths = [...files.keys()].filter((name) => name.endsWith('.shp')).map((name) => name.slice(0, -4))
  if (!paths.length)
    throw new ServiceFault(400, 'The zip file has no shapefile. A shapefile has .shp, .dbf and .prj files.')
  return paths.flatMap((path) => {
    const name = path.slice(path.lastIndexOf('/') + 1)
    const getFile = (ending: string): Uint8Array => {
      const file = files.get(path + ending)
      if (!file) throw new ServiceFault(400, `The ${ending} file of the shapefile "${name}" is missing.`)
      return file
    }
    const reference = files.get(`${path}.prj`)
    const text = reference && new TextDecoder().decode(reference).trim()
    const shapes = shapesIn(name, getFile('.shp'), !text)
    const records = recordsIn(name, getFile('.dbf'), files.get(`${path}.cpg`))
    if (records.length !== shapes.length)
      throw damagedFault(name, 'its .shp and .dbf files have different numbers of records')
    return layersOf(
      name,
      shapes.flatMap((geometry, index) => {
        const attributes = records[index]
        return attributes ? { geometry, attributes } : []
      }),
    ).map((layer) => ({ ...layer, reference: text || undefined }))
  })
}

/** Unzips the parts of shapefiles, and converts their extensions to lowercase. */
function unpack(data: Uint8Array): Map<string, Uint8Array> {
  let size = 0
  try {
    const files = unzipSync(data, {
      filter: ({ name, originalSize }) => {
        if (!/\.(shp|dbf|prj|cpg)$/i.test(name) || /(^|\/)(__MACOSX\/|\._)/.test(name)) return false
        size += originalSize
        if (size > maxSize) throw new ServiceFault(413, 'The contents of the zip file are too large.')
        return true
      },
    })
    return new Map(
      Object.entries(files).map(([name, file]) => [
        name.replace(/\.\w+$/, (ending) => ending.toLowerCase()),
        file,
      ]),
    )
  } catch (error) {
    if (error instanceof ServiceFault) throw error
    throw new ServiceFault(400, 'The zip file is damaged.')
  }
}

function shapesIn(name: string, data: Uint8Array, mustBeDegrees: boolean): (GeoJson | null)[] {
  checkShapes(name, data)
  if (mustBeDegrees && !isInDegrees(data))
    throw new ServiceFault(
      400,
      `The .prj file of the shapefile "${name}" is missing. It contains the spatial reference.`,
    )
  try {
    return parseShp(data)
  } catch {
    if (data[32] !== 18) throw damagedFault(name, 'its .shp file can’t be read')
    // The library can't read the height of a multipoint with a single point. Read the shapes without heights.
    data[32] = 8
    return shapesIn(name, data, mustBeDegrees)
  }
}

/** Checks the lengths in a file. Otherwise, an incomplete or damaged one would be read as if it were shorter. */
function checkShapes(name: string, data: Uint8Array) {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  if (data.length < 100 || view.getInt32(0) !== 9994)
    throw damagedFault(name, 'its .shp file isn’t a shapefile')
  // The library would read each 3D shape as a point at a corner of its extent.
  if (view.getInt32(32, true) === 31)
    throw new ServiceFault(
      400,
      `The shapefile "${name}" contains 3D shapes (MultiPatch), which can't be read.`,
    )
  const end = view.getInt32(24) * 2
  if (end > data.length) throw damagedFault(name, 'its .shp file is incomplete')
  let count = 0
  for (let offset = 100; offset < end; ) {
    const length = offset + 8 <= end ? view.getInt32(offset + 4) * 2 : -1
    if (length < 4 || offset + 8 + length > end) throw damagedFault(name, 'its .shp file can’t be read')
    offset += 8 + length
    if (++count > maxRecords) throw tooManyRecordsFault(name)
  }
}

function isInDegrees(data: Uint8Array): boolean {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  const [west, south, east, north] = [36, 44, 52, 60].map((offset) => view.getFloat64(offset, true))
  return west >= -180 && east <= 180 && south >= -90 && north <= 90
}

function recordsIn(name: string, data: Uint8Array, codePage?: Uint8Array) {
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  const [count, start, length] =
    data.length < 33 ? [] : [view.getUint32(4, true), view.getUint16(8, true), view.getUint16(10, true)]
  if (!start || !length || start + count! * length > data.length)
    throw damagedFault(name, 'its .dbf file is incomplete')
  if (count! > maxRecords) throw tooManyRecordsFault(name)
  return readDbf(data, encodingOf(data, codePage && new TextDecoder().decode(codePage)))
}

function damagedFault(name: string, reason: string): ServiceFault {
  return new ServiceFault(400, `The shapefile "${name}" is damaged: ${reason}.`)
}
