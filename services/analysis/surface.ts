import type { Method } from '../../rules/drawing/breaks'
import { type Colour, classBreaks, fill } from '../catalog/symbols'
import { decimal } from '../database/fields'
import inWorld from '../geometry/inWorld'
import ServiceFault from '../ServiceFault'
import { halfWorld, lateral, needAreas, onlyOf, overlapOf, restOf, unionOf, validArea } from './places'
import type Sheet from './Sheet'
import spanOf from './spanOf'
import type Workspace from './Workspace'

/** A raster in web Mercator. Its first row is the southernmost. */
export interface Grid {
  west: number
  south: number
  cell: number
  width: number
  height: number
}

/** The approximate number of cells if the request doesn't specify their size. */
const usualCells = 60_000
const mostCells = 1_000_000

export interface Extent {
  xmin: number
  ymin: number
  xmax: number
  ymax: number
}

export async function extentOf({ database }: Workspace, { table }: Sheet): Promise<Extent> {
  const [extent] = await database.query<Extent & Record<string, unknown>>(
    `SELECT ST_XMin(box) AS xmin, ST_YMin(box) AS ymin, ST_XMax(box) AS xmax, ST_YMax(box) AS ymax
    FROM (SELECT ST_Extent(shape) AS box FROM ${table}) AS whole`,
  )
  return { ...extent, ...(await spanOf(database, [table], extent)) }
}

/** Moves an x coordinate to the copy of the world that is nearest to `middle`, for maps that show the date line. */
export function besides(middle: number, x: number): number {
  return x - 2 * halfWorld * Math.round((x - middle) / (2 * halfWorld))
}

/** A grid over an extent and a margin around it. `size` is in map units. */
export function gridOver({ xmin, ymin, xmax, ymax }: Extent, margin: number, size?: number): Grid {
  const [wide, high] = [xmax - xmin + 2 * margin, ymax - ymin + 2 * margin]
  const cell = size ?? Math.sqrt((wide * high) / usualCells)
  const [width, height] = [Math.ceil(wide / cell), Math.ceil(high / cell)]
  if (!(width * height > 1 && width * height <= mostCells))
    throw new ServiceFault(400, 'This cell size gives too many cells, or none. Use a different cell size.')
  return { west: xmin - margin, south: ymin - margin, cell, width, height }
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
  bounds?: Sheet
  /** Values up to this one aren't drawn. */
  above?: number
}

/** Divides a raster into classes, and creates an area for each. */
export async function areasOf(
  work: Workspace,
  grid: Grid,
  values: Float64Array,
  surface: Surface,
): Promise<Sheet> {
  const { name, label, bounds, above = Number.NEGATIVE_INFINITY } = surface
  if (bounds) needAreas(bounds)
  const { begins, ends, areas } = await work.compare('classesOf', grid, values, {
    method: methods[surface.classificationType],
    count: Math.max(2, Math.min(32, surface.numClasses)),
    above,
  })
  const described = {
    name,
    geometryType: 'corvaneGeometryPolygon' as const,
    fields: [decimal('VALUE_MIN', `${label}, from`), decimal('VALUE_MAX', `${label}, to`)],
  }
  const place = (text: string) => {
    const drawn = lateral(`ST_SetSRID(ST_GeomFromGeoJSON(${text}), 3857)`, 'drawn')
    return `(SELECT ${validArea(inWorld('drawn', halfWorld))} FROM ${drawn})`
  }
  const drawn = await work.take({ ...described, place }, async (take) => {
    for (const [index, area] of areas.entries()) await take(`[[${area},${begins[index]},${ends[index]}]]`)
  })
  // Subtract the next class from each area. `onlyOf` drops lines left by the grid, which overlays can't mix with areas.
  const rest = `CASE WHEN next.shape IS NULL THEN part.shape ELSE ${onlyOf(3, restOf('part.shape', 'next.shape'))} END`
  const within = `(SELECT ${unionOf('bounds.shape')} FROM ${bounds?.table} AS bounds)`
  return work.make({
    ...described,
    from: drawn,
    select: () => `SELECT band, part."VALUE_MIN", part."VALUE_MAX"
      FROM part LEFT JOIN ${drawn.table} AS next ON next."OBJECTID" = part."OBJECTID" + 1, ${lateral(rest, 'rest')},
        ${lateral(bounds ? onlyOf(3, overlapOf('rest', within)) : 'rest', 'band')}
      WHERE NOT ST_IsEmpty(band)`,
    renderer: shadesOf('VALUE_MAX', begins, ends),
  })
}

/** A renderer with a color for each class of values, darker for higher ones. */
export function shadesOf(field: string, begins: number[], ends: number[], outline?: Colour, more?: object) {
  const [first, last] = [begins[0], ends.at(-1)!]
  const greatest = Math.max(Math.abs(first), Math.abs(last))
  // Smaller differences are due to chance, and don't get their own color.
  const least = greatest / 1000
  const kept = ends.flatMap((end, index) => (ends[index + 1] - end < least ? [] : index))
  const digits = last - first > least ? Math.max(3, Math.ceil(Math.log10(greatest / (last - first))) + 2) : 3
  const classes = kept.map((index, rank): [number, string, object] => {
    const color = shade(kept.length > 1 ? rank / (kept.length - 1) : 1)
    const symbol = fill(color, outline ?? color, outline ? 0.5 : 0)
    const [begin, end] = [begins[(kept[rank - 1] ?? -1) + 1], ends[index]]
    // A number that is tiny compared to the other end is shown as 0, because its digits mean nothing.
    const [from, to] = [short(begin, end, digits), short(end, begin, digits)]
    return [end, from === to ? to : `${from} – ${to}`, symbol]
  })
  return classBreaks(field, first, classes, more)
}

const [pale, deep] = [
  [255, 245, 200],
  [150, 20, 60],
]

function shade(part: number): Colour {
  const [red, green, blue] = pale.map((value, index) => Math.round(value + (deep[index] - value) * part))
  return [red, green, blue, 200]
}

function short(value: number, other: number, digits: number): string {
  if (Math.abs(value) < Math.abs(other) / 1000) return '0'
  return value.toLocaleString('en', { maximumSignificantDigits: digits })
}
