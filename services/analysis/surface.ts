import type { Method } from '../../rules/drawing/breaks'
import { type Color, classBreaks, fill } from '../catalog/symbols'
import { decimal } from '../database/fields'
import wrapToWorld from '../geometry/wrapToWorld'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import {
  differenceOf,
  extractParts,
  halfWorld,
  intersectionOf,
  lateral,
  requireAreas,
  unionOf,
  validArea,
} from './places'
import spanOf from './spanOf'
import type Workspace from './Workspace'

/** A raster in web Mercator. Its first row is the southernmost. */
export interface Grid {
  west: number
  south: number
  cellSize: number
  width: number
  height: number
}

/** The approximate number of cells if the request doesn't specify their size. */
const defaultCells = 60_000
const maxCells = 1_000_000

export interface Extent {
  xmin: number
  ymin: number
  xmax: number
  ymax: number
}

export async function extentOf({ database }: Workspace, { table }: AnalysisTable): Promise<Extent> {
  const [extent] = await database.query<Extent & Record<string, unknown>>(
    `SELECT ST_XMin(box) AS xmin, ST_YMin(box) AS ymin, ST_XMax(box) AS xmax, ST_YMax(box) AS ymax
    FROM (SELECT ST_Extent(shape) AS box FROM ${table}) AS whole`,
  )
  return { ...extent, ...(await spanOf(database, [table], extent)) }
}

/** Moves an x coordinate to the copy of the world that is nearest to `center`, for maps that show the date line. */
export function nearestCopyOf(center: number, x: number): number {
  return x - 2 * halfWorld * Math.round((x - center) / (2 * halfWorld))
}

/** A grid over an extent and a margin around it. `size` is in map units. */
export function gridOver({ xmin, ymin, xmax, ymax }: Extent, margin: number, size?: number): Grid {
  const [extentWidth, extentHeight] = [xmax - xmin + 2 * margin, ymax - ymin + 2 * margin]
  const cellSize = size ?? Math.sqrt((extentWidth * extentHeight) / defaultCells)
  const [width, height] = [Math.ceil(extentWidth / cellSize), Math.ceil(extentHeight / cellSize)]
  if (!(width * height > 1 && width * height <= maxCells))
    throw new ServiceFault(400, 'This cell size gives too many cells, or none. Use a different cell size.')
  return { west: xmin - margin, south: ymin - margin, cellSize, width, height }
}

export const classInputs = {
  classificationType: {
    label: 'Classification method',
    dataType: 'GPString',
    value: 'EqualArea',
    choices: ['EqualArea', 'EqualInterval', 'NaturalBreaks'],
  },
  numClasses: { label: 'Number of classes', dataType: 'GPLong', description: '2 to 32.', value: 10 },
} as const

const methods: Record<string, Method> = {
  EqualArea: 'quantile',
  EqualInterval: 'equal-interval',
  NaturalBreaks: 'natural-breaks',
}

interface Surface {
  name: string
  /** What the values measure. */
  label: string
  classificationType: string
  numClasses: number
  /** Limits the surface to these areas. */
  bounds?: AnalysisTable
  /** Values up to this one aren't drawn. */
  above?: number
}

/** Divides a raster into classes, and creates an area for each. */
export async function createClassAreas(
  workspace: Workspace,
  grid: Grid,
  values: Float64Array,
  surface: Surface,
): Promise<AnalysisTable> {
  const { name, label, bounds, above = Number.NEGATIVE_INFINITY } = surface
  if (bounds) requireAreas(bounds)
  const { begins, ends, areas } = await workspace.runInThread('classesOf', grid, values, {
    method: methods[surface.classificationType],
    count: Math.max(2, Math.min(32, surface.numClasses)),
    above,
  })
  const layerInfo = {
    name,
    geometryType: 'corvaneGeometryPolygon' as const,
    fields: [decimal('VALUE_MIN', `${label}, from`), decimal('VALUE_MAX', `${label}, to`)],
  }
  const parseShape = (text: string) => {
    const parsed = lateral(`ST_SetSRID(ST_GeomFromGeoJSON(${text}), 3857)`, 'parsed')
    return `(SELECT ${validArea(wrapToWorld('parsed', halfWorld))} FROM ${parsed})`
  }
  const classAreas = await workspace.importTable({ ...layerInfo, parseShape }, async (addRecords) => {
    for (const [index, area] of areas.entries())
      await addRecords(`[[${area},${begins[index]},${ends[index]}]]`)
  })
  // Subtract the next class from each area. `extractParts` drops lines left by the grid, which overlays can't mix with
  // areas.
  const rest = `CASE WHEN next.shape IS NULL THEN part.shape ELSE ${extractParts(3, differenceOf('part.shape', 'next.shape'))} END`
  const boundary = `(SELECT ${unionOf('bounds.shape')} FROM ${bounds?.table} AS bounds)`
  return workspace.createTable({
    ...layerInfo,
    from: classAreas,
    select: () => `SELECT band, part."VALUE_MIN", part."VALUE_MAX"
      FROM part LEFT JOIN ${classAreas.table} AS next ON next."OBJECTID" = part."OBJECTID" + 1, ${lateral(rest, 'rest')},
        ${lateral(bounds ? extractParts(3, intersectionOf('rest', boundary)) : 'rest', 'band')}
      WHERE NOT ST_IsEmpty(band)`,
    renderer: createShadedRenderer('VALUE_MAX', begins, ends),
  })
}

/** A renderer with a color for each class of values, darker for higher ones. */
export function createShadedRenderer(
  field: string,
  begins: number[],
  ends: number[],
  outline?: Color,
  properties?: object,
) {
  const [first, last] = [begins[0], ends.at(-1)!]
  const maxValue = Math.max(Math.abs(first), Math.abs(last))
  // Smaller differences are due to chance, and don't get their own color.
  const minDifference = maxValue / 1000
  const distinctIndexes = ends.flatMap((end, index) => (ends[index + 1] - end < minDifference ? [] : index))
  const digits =
    last - first > minDifference ? Math.max(3, Math.ceil(Math.log10(maxValue / (last - first))) + 2) : 3
  const classes = distinctIndexes.map((index, rank): [number, string, object] => {
    const color = colorAt(distinctIndexes.length > 1 ? rank / (distinctIndexes.length - 1) : 1)
    const symbol = fill(color, outline ?? color, outline ? 0.5 : 0)
    const [begin, end] = [begins[(distinctIndexes[rank - 1] ?? -1) + 1], ends[index]]
    // A number that is tiny compared to the other end is shown as 0, because its digits mean nothing.
    const [from, to] = [formatNumber(begin, end, digits), formatNumber(end, begin, digits)]
    return [end, from === to ? to : `${from} – ${to}`, symbol]
  })
  return classBreaks(field, first, classes, properties)
}

const [lightColor, darkColor] = [
  [255, 245, 200],
  [150, 20, 60],
]

function colorAt(fraction: number): Color {
  const [red, green, blue] = lightColor.map((value, index) =>
    Math.round(value + (darkColor[index] - value) * fraction),
  )
  return [red, green, blue, 200]
}

function formatNumber(value: number, other: number, digits: number): string {
  if (Math.abs(value) < Math.abs(other) / 1000) return '0'
  return value.toLocaleString('en', { maximumSignificantDigits: digits })
}
