import { findFieldByName } from '../../rules/where/readClause'
import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { Field } from '../database/Table'
import type { GeometryJson } from '../geometry/json'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import { readMetersPerUnit } from '../geometry/units'
import ServiceFault from '../ServiceFault'
import { readArea } from './Area'
import type { Selection } from './conditionOf'

export type Parameters = Record<string, string | undefined>

/** The records that a request selects with `where`, `objectIds`, `geometry`, and `time`. */
export async function readSelection(
  database: Database,
  layer: LayerEntry,
  parameters: Parameters,
): Promise<Selection> {
  const { where, text, time, spatialRel, relationParam } = parameters
  // Some clients write this parameter in lower case.
  const objectIds = parameters.objectIds ?? parameters.objectids
  const displayField = text && layer.displayField
  return {
    where: [
      where,
      displayField
        ? `UPPER(${quote(displayField)}) LIKE UPPER('%${text.replaceAll("'", "''")}%')`
        : undefined,
    ],
    objectIds: objectIds?.trim() ? readIds(objectIds) : undefined,
    area: parameters.geometry?.trim() ? await readSearchArea(database, parameters) : undefined,
    spatialRel: spatialRel || undefined,
    relationParam: relationParam?.trim(),
    time: time?.trim() ? readTime(time) : undefined,
  }
}

export function readIds(text: string | undefined, name = 'objectIds'): number[] {
  const ids = (text ?? '')
    .replace(/^\s*\[|\]\s*$/g, '')
    .split(',')
    .filter((id) => id.trim())
    .map(Number)
  if (!ids.every((id) => Number.isInteger(id) && Math.abs(id) < 2 ** 31)) {
    throw new ServiceFault(400, `The parameter "${name}" must contain whole numbers.`)
  }
  return ids
}

async function readSearchArea(database: Database, parameters: Parameters) {
  const geometry = readGeometry(parameters.geometry!)
  const specified = (geometry as { spatialReference?: object }).spatialReference
  const system = parameters.inSR || (specified && JSON.stringify(specified)) || '102100'
  const reference = await readSpatialReference(database, system, 'inSR')
  const distance = Number(parameters.distance || 0)
  if (!(distance >= 0)) throw new ServiceFault(400, 'The parameter "distance" must be a positive number.')
  return readArea(database, geometry, reference, distance * (readMetersPerUnit(parameters.units) ?? 1))
}

/** Reads a geometry from JSON text, or a point or box from its numbers. */
export function readGeometry(text: string): GeometryJson {
  const numbers = text.split(',').map(Number)
  if (numbers.every(Number.isFinite)) {
    if (numbers.length === 2) return { x: numbers[0], y: numbers[1] }
    const [xmin, ymin, xmax, ymax] = numbers
    if (numbers.length === 4) return { xmin, ymin, xmax, ymax }
  }
  const geometry = readJson<GeometryJson>(text, 'geometry')
  if (typeof geometry !== 'object' || !geometry) throw new ServiceFault(400, 'This is not a geometry.')
  return geometry
}

export function readTime(text: string): [number | null, number | null] {
  const ends = text.split(',').map((end) => (/^(null)?$/i.test(end.trim()) ? null : Number(end)))
  if (ends.length > 2 || ends.some((end) => end !== null && !(Math.abs(end) < 8e15))) {
    throw new ServiceFault(400, 'The parameter "time" must contain one or two times in milliseconds.')
  }
  return [ends[0], ends.length > 1 ? ends[1] : ends[0]]
}

/** The fields of a list of names; `*` means all of them. */
export function readFields(
  { fields = [] }: LayerEntry,
  text: string | undefined,
  name = 'outFields',
): Field[] {
  const names = splitList(fields, text)
  if (names.includes('*')) return fields
  return [...new Set(names.map((part) => findField(fields, part, name)))]
}

/** The entries of a list. Names of fields can contain commas themselves. */
export function splitList(fields: Field[], text = ''): string[] {
  const names = fields.map(({ name }) => name).filter((name) => name.includes(','))
  // Longest first, because "Area, ha, 2024" contains "Area, ha".
  return names
    .sort((a, b) => b.length - a.length)
    .reduce((list, name) => {
      // If there are also fields "lat" and "lon", the first "lat,lon" means these two.
      const isList = name.split(',').every((part) => fields.some((field) => field.name === part))
      const start = isList ? list.indexOf(name) + name.length : 0
      return list.slice(0, start) + list.slice(start).replaceAll(name, name.replaceAll(',', '\0'))
    }, text)
    .split(',')
    .map((part) => part.replaceAll('\0', ',').trim())
    .filter(Boolean)
}

export function findField<T extends Field>(fields: T[], name: string, parameter: string): T {
  const field = findFieldByName(fields, name)
  if (field) return field
  throw new ServiceFault(400, `The parameter "${parameter}" has a field that isn't in the layer.`, [name])
}

/** The reference system that a request specifies for the response, or else that of the map. */
export async function readOutputReference(
  database: Database,
  text: string | undefined,
  wkid = 102100,
): Promise<SpatialReference> {
  const reference = await readSpatialReference(database, text?.trim() || String(wkid), 'outSR')
  return reference.webMercator ? { ...reference, json: { wkid: 102100, latestWkid: 3857 } } : reference
}

export function isTrue(text: string | undefined): boolean {
  return text?.trim().toLowerCase() === 'true'
}

export function readCount(text: string | undefined, name: string): number | undefined {
  if (!text?.trim()) return
  const count = Number(text)
  if (!Number.isInteger(count) || count < 0 || count >= 2 ** 31) {
    throw new ServiceFault(400, `The parameter "${name}" must be a whole number.`)
  }
  return count
}

/** How much geometries can be simplified, or undefined if they have to be complete. */
export function readOffset(text: string | undefined): number | undefined {
  const offset = Number(text) || 0
  if (offset < 0) throw new ServiceFault(400, 'The parameter "maxAllowableOffset" must not be negative.')
  return offset || undefined
}

export function readJson<T>(text: string, name: string): T {
  try {
    return JSON.parse(text)
  } catch {
    throw new ServiceFault(400, `The parameter "${name}" is not valid JSON.`)
  }
}
