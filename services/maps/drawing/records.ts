import type { GeometryJson } from '../../geometry/json'
import { readShapes, type Shape, shapeOf, type ToPixels } from './shapes'
import type { Attributes, MapSymbol } from './types'

/** Many records in a few pieces, as the database writes them: they go from thread to thread as they are. */
export interface PackedRecords {
  /** The values of each field, as a JSON list. */
  fields: { name: string; values: string }[]
  /** One after the other, in the database's binary form. */
  geometries: Uint8Array
}

/** A record as a request or a task brings it. */
export interface GivenRecord {
  attributes: Attributes
  geometry: GeometryJson
  /** In the place of the renderer's. */
  symbol?: MapSymbol
}

export type Records = PackedRecords | GivenRecord[]

interface DrawnRecord {
  attributes: Attributes
  shape: Shape
  ownSymbol?: MapSymbol
}

export default function unpack(records: Records, toPixels: ToPixels): DrawnRecord[] {
  if (Array.isArray(records)) {
    return records.map(({ attributes, geometry, symbol }) => ({
      attributes,
      ownSymbol: symbol,
      shape: shapeOf(geometry, toPixels),
    }))
  }
  const fields = records.fields.map(({ name, values }) => ({ name, list: JSON.parse(values) }))
  return readShapes(records.geometries, toPixels).map((shape, index) => {
    const attributes: Attributes = {}
    for (const { name, list } of fields) attributes[name] = list[index]
    return { attributes, shape }
  })
}
