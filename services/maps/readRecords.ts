import { quote } from '../database/columns'
import type Database from '../database/Database'
import conditionOf, { type Selection } from '../layers/conditionOf'
import fieldText from '../layers/fieldText'
import querySelection from '../layers/querySelection'
import Values from '../layers/Values'
import type { Records } from './drawing/records'
import { type Box, projectBox } from './readMap'
import type { SelectedLayer } from './selectLayers'

export interface RecordQuery {
  box: Box
  srid: number
  fields: string[]
  /** The field that shows which of two records is more important. */
  weightField?: string
  time?: Time
  /** The size of a pixel, in units of the reference system. */
  pixelSize: number
  /** Whether to include records that are hidden below others. */
  includesHidden?: boolean
}

/** From and to, in milliseconds. Null leaves one side open. */
export type Time = [from: number | null, to: number | null]

/** Reads the data of a layer that an image needs. */
export type ReadRecords = (selected: SelectedLayer, query: RecordQuery) => Promise<Records>

/** The reference system of all tables. */
export const storedSrid = 3857

export default function createReader(database: Database): ReadRecords {
  return async (selected, { box, srid, fields, weightField, time, pixelSize, includesHidden }) => {
    const { layer } = selected
    const storedBox = await projectBox(database, box, srid, storedSrid)
    if (!storedBox) return []
    const fieldsOf = (names: string[]) => {
      const requested = new Set(names.map((name) => name.toLowerCase()))
      return layer.fields!.filter(({ name }) => requested.has(name.toLowerCase()))
    }
    const selectedFields = fieldsOf(fields).map((field, index) => ({
      name: field.name,
      key: `field${index}`,
      value: fieldText(field),
    }))
    const columns = selectedFields.map(({ value, key }) => `${value} AS ${key}`)
    const [row] = await querySelection(database, layer, selectionOf(selected, time), (selection) => {
      const values = new Values()
      const condition = conditionOf(layer, selection, values)
      const sides = storedBox.map((side) => values.add(side, 'float8'))
      const shape = srid === storedSrid ? 'shape' : `ST_Transform(shape, ${values.add(srid, 'int')})`
      let distinct = ''
      // Keep the same order in every view, so that the same records are on top, and the same labels get the room.
      let order = '"OBJECTID"'
      if (layer.geometryType === 'corvaneGeometryPoint' && !includesHidden) {
        // A layer may have a hundred thousand points, and only one is visible at each location. If there is a weight,
        // read the one that weighs most.
        const pixels = weightField ? 3 : 1
        const size = values.add(
          (pixels * pixelSize * (storedBox[2] - storedBox[0])) / (box[2] - box[0]),
          'float8',
        )
        // One number is sorted faster than two, and no image is this many cells high.
        const cell = `floor(ST_X(shape) / ${size}) * 100000 + floor(ST_Y(shape) / ${size})`
        distinct = `DISTINCT ON (${cell})`
        // Without the table, the name could also mean one of the selected columns below.
        const weights = fieldsOf(weightField ? [weightField] : []).map(
          ({ name }) => `${quote(layer.table!)}.${quote(name)} DESC NULLS LAST`,
        )
        order = [cell, ...weights, order].join(', ')
      }
      // Reading a single row with everything is several times as fast as one row for each record.
      return database.query<Record<string, string | null>>(
        `SELECT ${selectedFields.map(({ key }) => `json_agg(${key})::text AS ${key},`).join(' ')}
          encode(string_agg(wkb, ''), 'base64') AS wkb
        FROM (SELECT ${distinct} ${[...columns, `ST_AsBinary(${shape}) AS wkb`].join(', ')} FROM ${quote(layer.table!)}
          WHERE shape && ST_MakeEnvelope(${sides.join(', ')}, ${storedSrid}) AND ${condition}
          ORDER BY ${order}) AS records`,
        values.list,
      )
    })
    if (!row.wkb) return []
    return {
      fields: selectedFields.map(({ name, key }) => ({ name, values: row[key]! })),
      geometries: Buffer.from(row.wkb, 'base64'),
    }
  }
}

/** The records of a layer that a request selects. */
export function selectionOf({ where, usesTime }: SelectedLayer, time: Time | undefined): Selection {
  return { where, time: usesTime ? time : undefined }
}
