import { quote } from '../database/columns'
import type Database from '../database/Database'
import conditionOf, { type Selection } from '../layers/conditionOf'
import fieldText from '../layers/fieldText'
import narrow from '../layers/narrow'
import Values from '../layers/Values'
import type { ChosenLayer } from './chooseLayers'
import type { Records } from './drawing/records'
import { type Box, projectBox } from './readMap'

export interface Wanted {
  box: Box
  srid: number
  fields: string[]
  /** The field that tells which of two records matters more. */
  weight?: string
  time?: Time
  /** The size of a pixel, in the units of the system. */
  pixel: number
  /** Whether those count, too, that lie below others. */
  isWhole?: boolean
}

/** From and to, in milliseconds; an open side holds nothing. */
export type Time = [from: number | null, to: number | null]

/** Reads what a picture needs of a layer. */
export type ReadRecords = (chosen: ChosenLayer, wanted: Wanted) => Promise<Records>

/** The system of all tables. */
export const storedSrid = 3857

export default function createReader(database: Database): ReadRecords {
  return async (chosen, { box, srid, fields, weight, time, pixel, isWhole }) => {
    const { layer } = chosen
    const around = await projectBox(database, box, srid, storedSrid)
    if (!around) return []
    const fieldsOf = (names: string[]) => {
      const wanted = new Set(names.map((name) => name.toLowerCase()))
      return layer.fields!.filter(({ name }) => wanted.has(name.toLowerCase()))
    }
    const read = fieldsOf(fields).map((field, index) => ({
      name: field.name,
      key: `field${index}`,
      value: fieldText(field),
    }))
    const columns = read.map(({ value, key }) => `${value} AS ${key}`)
    const [row] = await narrow(database, layer, selectionOf(chosen, time), (selection) => {
      const values = new Values()
      const condition = conditionOf(layer, selection, values)
      const sides = around.map((side) => values.add(side, 'float8'))
      const shape = srid === storedSrid ? 'shape' : `ST_Transform(shape, ${values.add(srid, 'int')})`
      let choice = ''
      // In the same order always: what lies on top, and which of two texts has room, doesn't change with the view.
      let order = '"OBJECTID"'
      if (layer.geometryType === 'corvaneGeometryPoint' && !isWhole) {
        // Of points in one place only one is seen, the weightiest if that is known, and a layer may have a
        // hundred thousand.
        const pixels = weight ? 3 : 1
        const size = values.add((pixels * pixel * (around[2] - around[0])) / (box[2] - box[0]), 'float8')
        // One number is sorted faster than two; no picture is so many cells high.
        const cell = `floor(ST_X(shape) / ${size}) * 100000 + floor(ST_Y(shape) / ${size})`
        choice = `DISTINCT ON (${cell})`
        const weights = fieldsOf(weight ? [weight] : []).map(({ name }) => `${quote(name)} DESC NULLS LAST`)
        order = [cell, ...weights, order].join(', ')
      }
      // One row with everything in it is read several times as fast as one for each record.
      return database.query<Record<string, string | null>>(
        `SELECT ${read.map(({ key }) => `json_agg(${key})::text AS ${key},`).join(' ')}
          encode(string_agg(drawn, ''), 'base64') AS drawn
        FROM (SELECT ${choice} ${[...columns, `ST_AsBinary(${shape}) AS drawn`].join(', ')} FROM ${quote(layer.table!)}
          WHERE shape && ST_MakeEnvelope(${sides.join(', ')}, ${storedSrid}) AND ${condition}
          ORDER BY ${order}) AS records`,
        values.list,
      )
    })
    if (!row.drawn) return []
    return {
      fields: read.map(({ name, key }) => ({ name, values: row[key]! })),
      geometries: Buffer.from(row.drawn, 'base64'),
    }
  }
}

/** The records of a layer as a request wants it. */
export function selectionOf({ where, timed }: ChosenLayer, time: Time | undefined): Selection {
  return { where, time: timed ? time : undefined }
}
