import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { GeometryJson } from '../geometry/json'
import conditionOf from '../layers/conditionOf'
import Values from '../layers/Values'
import type { ChosenLayer } from './chooseLayers'
import type { Attributes, MapSymbol } from './drawing/types'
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
}

/** From and to, in milliseconds; an open side holds nothing. */
export type Time = [from: number | null, to: number | null]

export interface DrawnRow {
  attributes: Attributes
  /** In the database's binary form, or as a request brings it. */
  geometry: Uint8Array | GeometryJson
  /** In the place of the renderer's. */
  symbol?: MapSymbol
}

/** Reads what a picture needs of a layer. */
export type ReadFeatures = (chosen: ChosenLayer, wanted: Wanted) => Promise<DrawnRow[]>

/** The system of all tables. */
export const storedSrid = 3857

export default function createReader(database: Database): ReadFeatures {
  return async (chosen, { box, srid, fields, weight, time, pixel }) => {
    const { layer } = chosen
    const around = await projectBox(database, box, srid, storedSrid)
    if (!around) return []
    const columnsOf = (names: string[]) => {
      const wanted = new Set(names.map((name) => name.toLowerCase()))
      return layer.fields!.filter(({ name }) => wanted.has(name.toLowerCase())).map(({ name }) => quote(name))
    }
    const values = new Values()
    const sides = around.map((side) => values.add(side, 'float8'))
    const shape = srid === storedSrid ? 'shape' : `ST_Transform(shape, ${values.add(srid, 'int')})`
    let [choice, order] = ['', '']
    if (layer.geometryType === 'corvaneGeometryPoint') {
      // Of points in one place only one is seen, the weightiest if that is known, and a layer may have a
      // hundred thousand.
      const pixels = weight ? 3 : 1
      const size = values.add((pixels * pixel * (around[2] - around[0])) / (box[2] - box[0]), 'float8')
      const cell = `floor(ST_X(shape) / ${size}), floor(ST_Y(shape) / ${size})`
      choice = `DISTINCT ON (${cell})`
      order = `ORDER BY ${[cell, ...columnsOf(weight ? [weight] : []).map((column) => `${column} DESC NULLS LAST`)].join(', ')}`
    }
    const rows = await database.query<Attributes & { drawn: Uint8Array }>(
      `SELECT ${choice} ${[...columnsOf(fields), `ST_AsBinary(${shape}) AS drawn`].join(', ')} FROM ${quote(layer.table!)}
        WHERE shape && ST_MakeEnvelope(${sides.join(', ')}, ${storedSrid}) AND ${selectionOf(chosen, time, values)} ${order}`,
      values.list,
    )
    return rows.map(({ drawn, ...attributes }) => ({ attributes, geometry: drawn }))
  }
}

/** What a record must meet to be part of a layer as a request wants it. */
export function selectionOf(
  { layer, where, timed }: ChosenLayer,
  time: Time | undefined,
  values: Values,
): string {
  return conditionOf(layer, { where, time: timed ? time : undefined }, values)
}
