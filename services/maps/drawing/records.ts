import type { GeometryJson } from '../../geometry/json'
import { readShapes, type Shape, shapeOf, type ToPixels } from './shapes'
import type { Attributes, MapSymbol } from './types'

/** Many records in a few pieces, in the format of the database. They can be sent between threads without conversion. */
export interface PackedRecords {
  /** The values of each field, as a JSON list. */
  fields: { name: string; values: string }[]
  /** One after the other, in the database's binary format. */
  geometries: Uint8Array
}

/** A record from a request or from the result of a task. */
export interface InlineRecord {
  attributes: Attributes
  geometry: GeometryJson
  /** Replaces the renderer's symbol. */
  symbol?: MapSymbol
}

export type Records = PackedRecords | InlineRecord[]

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
