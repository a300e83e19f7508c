import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { SpatialReference } from '../geometry/references'
import conditionOf from '../layers/conditionOf'
import { findField, type Parameters, readJson, readSelection, readTime } from '../layers/parameters'
import Values from '../layers/Values'
import { projectBox } from '../maps/readMap'
import ServiceFault from '../ServiceFault'
import type { ImageSelection } from './Raster'

/** A mosaic rule as requests write it. */
interface MosaicRule {
  mosaicMethod?: string
  mosaicOperation?: string
  where?: string
  sortField?: string
  sortValue?: unknown
  ascending?: boolean
  lockRasterIds?: number[]
  fids?: number[]
  viewpoint?: { x: number; y: number }
  multidimensionalDefinition?: { dimensionName?: string; values?: (number | number[])[] }[]
}

/** Reads which images and time a request selects. `center` is the center of the view in Web Mercator. */
export default async function readImageSelection(
  database: Database,
  layer: LayerEntry | undefined,
  { mosaicRule, time }: Parameters,
  center: [x: number, y: number],
): Promise<ImageSelection> {
  const rule = mosaicRule?.trim() ? validateRule(readJson(mosaicRule, 'mosaicRule')) : null
  const slice = rule?.multidimensionalDefinition?.find(({ dimensionName }) => dimensionName === 'StdTime')
  const [first] = [slice?.values?.[0]].flat()
  const moment = first ?? (time?.trim() ? readTime(time).find((end) => end !== null) : undefined)
  const result: ImageSelection = { ...(moment != null && { moment: Number(moment) }) }
  if (!layer?.table || (!rule && !time?.trim())) return result
  const options = rule ?? {}
  const selection = await readSelection(database, layer, {
    where: options.where,
    time,
    objectIds: options.fids?.join(),
  })
  const values = new Values()
  const order = orderOf(layer, options, center, values)
  const conditions = [conditionOf(layer, selection, values)]
  if (isMethod(options, 'LockRaster'))
    conditions.push(`"OBJECTID" = ANY(${values.add(options.lockRasterIds ?? [], 'int[]')})`)
  const rows = await database.query<{ id: number }>(
    `SELECT "OBJECTID" AS id FROM ${quote(layer.table)} WHERE ${conditions.join(' AND ')} ORDER BY ${order}, "OBJECTID"`,
    values.list,
  )
  return { ...result, items: rows.map(({ id }) => id), operation: options.mosaicOperation }
}

/** Rejects values of the wrong type, so that they never get to the database. */
function validateRule(rule: MosaicRule | null): MosaicRule | null {
  if (rule === null) return null
  const { lockRasterIds, fids, viewpoint, multidimensionalDefinition } = rule
  const isText = (value: unknown) => value == null || typeof value === 'string'
  const isList = (value: unknown) => value == null || Array.isArray(value)
  const isValid =
    [rule.mosaicMethod, rule.mosaicOperation, rule.where, rule.sortField].every(isText) &&
    [lockRasterIds, fids, multidimensionalDefinition].every(isList) &&
    [...(lockRasterIds ?? []), ...(fids ?? [])].every(
      (id) => Number.isInteger(id) && Math.abs(id) < 2 ** 31,
    ) &&
    (!viewpoint || [viewpoint.x, viewpoint.y].every(Number.isFinite))
  if (isValid) return rule
  throw new ServiceFault(400, 'The parameter "mosaicRule" is not a mosaic rule.')
}

function isMethod({ mosaicMethod = '' }: MosaicRule, name: string): boolean {
  return mosaicMethod.toLowerCase().endsWith(name.toLowerCase())
}

/** The SQL order of the images, topmost first. */
function orderOf(layer: LayerEntry, rule: MosaicRule, center: [number, number], values: Values): string {
  const distanceSql = ([x, y]: [number, number]) =>
    `ST_Distance(ST_Centroid(shape), ST_Point(${values.add(x, 'float8')}, ${values.add(y, 'float8')}, 3857))`
  if (isMethod(rule, 'Northwest')) return 'ST_XMin(shape) - ST_YMax(shape)'
  if (isMethod(rule, 'Viewpoint') && rule.viewpoint) return distanceSql([rule.viewpoint.x, rule.viewpoint.y])
  if (isMethod(rule, 'LockRaster'))
    return `array_position(${values.add(rule.lockRasterIds ?? [], 'int[]')}, "OBJECTID")`
  if (['Center', 'Nadir', 'Viewpoint', 'Seamline'].some((name) => isMethod(rule, name)))
    return distanceSql(center)
  if (!isMethod(rule, 'Attribute') || !rule.sortField) return '"OBJECTID"'
  const { name, type } = findField(layer.fields ?? [], rule.sortField, 'mosaicRule')
  const direction = rule.ascending === false ? 'DESC' : 'ASC'
  const { sortValue } = rule
  if (sortValue == null || sortValue === '' || type === 'corvaneFieldTypeString')
    return `${quote(name)} ${direction}`
  const isDate = type === 'corvaneFieldTypeDate'
  const base = isDate ? new Date(sortValue as string).getTime() : Number(sortValue)
  if (!Number.isFinite(base)) throw new ServiceFault(400, 'The base value of the mosaic rule is not valid.')
  const column = isDate ? `extract(epoch FROM ${quote(name)}) * 1000` : quote(name)
  return `abs(${column} - ${values.add(base, 'float8')}) ${direction}`
}

/** Converts a location to Web Mercator, which the catalog's footprints use. */
export async function convertToMercator(
  database: Database,
  [x, y]: number[],
  { srid }: SpatialReference,
): Promise<[x: number, y: number]> {
  const box = await projectBox(database, [x, y, x, y], srid, 3857)
  if (!box) throw new ServiceFault(400, 'The location is outside the spatial reference.')
  return [box[0], box[1]]
}
