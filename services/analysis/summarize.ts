import { breaksOf } from '../../rules/drawing/breaks'
import { type Colour, fill } from '../catalog/symbols'
import { quote } from '../database/columns'
import { decimal, integer } from '../database/fields'
import ServiceFault from '../ServiceFault'
import { columnsIn, dataFields, readSummaries } from './fields'
import {
  areaUnits,
  dimensionOf,
  goesTwice,
  lateral,
  lengthUnits,
  metresIn,
  onlyOf,
  overlapOf,
  sidesWithin,
  squareMetresIn,
  toGeography,
} from './places'
import { renamed } from './readLayer'
import type Sheet from './Sheet'
import { shadesOf } from './surface'
import type Workspace from './Workspace'

export interface Wanted {
  name: string
  summaryFields?: string[]
  /** The unit for the lengths or areas inside. Without it, they aren't reported. */
  unit?: string
  /** Whether to keep areas with nothing in them. */
  keepsEmpty: boolean
}

/**
 * Counts and measures the features of a layer within each area. A feature that is partly inside counts for that part.
 */
export default async function summarize(
  work: Workspace,
  areas: Sheet,
  things: Sheet,
  wanted: Wanted,
): Promise<Sheet> {
  const dimension = dimensionOf(things)
  const summaries = readSummaries(things, wanted.summaryFields)
  const copied = dataFields(areas)
  const { unit } = wanted
  const amounts =
    dimension === 1 || !unit
      ? []
      : [
          dimension === 2
            ? decimal('SUM_LENGTH', `Length (${wordsOf(unit)})`)
            : decimal('SUM_AREA', `Area (${wordsOf(unit)})`),
        ]
  const size = (shape: string) => `${dimension === 2 ? 'ST_Length' : 'ST_Area'}(${toGeography(shape)})`
  const factor = unit && amounts.length ? (dimension === 2 ? metresIn(unit) : squareMetresIn(unit)) : 1
  /** Points are inside or not. Of other features, only the part within the area counts. */
  const found =
    dimension === 1
      ? 'SELECT things.*, 1 AS share, 0 AS amount'
      : `SELECT things.*, amount, coalesce(amount / nullif(things.whole_size, 0), 1) AS share`
  const overlap = size(onlyOf(dimension, overlapOf('part.shape', 'things.shape')))
  // Overlays keep only one of two identical lines, so a line that runs somewhere twice is measured segment by segment.
  const common =
    dimension === 2
      ? `(SELECT CASE WHEN things.is_twice AND single > 0 THEN ${size(sidesWithin('part.shape', 'things.shape'))} ELSE single END
          FROM ${lateral(overlap, 'single')})`
      : overlap
  const measured =
    dimension === 1
      ? ''
      : `, ${lateral(
          `CASE WHEN ST_Covers(part.shape, things.shape) THEN things.whole_size ELSE ${common} END`,
          'amount',
        )}`
  if (dimension > 1) {
    // Measure each feature only once, because many areas may contain it.
    await work.database.query(`ALTER TABLE ${things.table} ADD COLUMN whole_size float8`)
    await work.database.query(`UPDATE ${things.table} SET whole_size = ${size('shape')}`)
  }
  if (dimension === 2) {
    await work.database.query(`ALTER TABLE ${things.table} ADD COLUMN is_twice boolean`)
    const mark = `UPDATE ${things.table} SET is_twice = true WHERE "OBJECTID" > $1::int AND "OBJECTID" <= $2::int`
    await work.inParts(things, async (...range) => {
      await work.database.query(`${mark} AND ${goesTwice('shape')}`, range)
    })
  }
  const sheet = await work.make({
    name: wanted.name,
    geometryType: 'corvaneGeometryPolygon',
    fields: renamed([
      ...copied,
      integer('COUNT', `Number of ${things.name}`),
      ...amounts,
      ...summaries.map(({ field }) => field),
    ]),
    from: areas,
    select: (values) => `SELECT part.shape${columnsIn('part', copied)}, summary.* FROM part, LATERAL (
      SELECT count(*)::int AS count${amounts.map(() => `, coalesce(sum(amount), 0) / ${values.add(factor, 'float8')}`)}${summaries.map(({ sql }) => `, ${sql('inside', 'share')}`).join('')}
      FROM (${found} FROM ${things.table} AS things${measured}
        WHERE ST_Intersects(part.shape, things.shape)${dimension === 1 ? '' : ' AND amount > 0'}) AS inside) AS summary
      ${wanted.keepsEmpty ? '' : 'WHERE summary.count > 0'} ORDER BY part."OBJECTID"`,
  })
  // The map shows the first requested statistic, or else the length, area, or number.
  const asked = sheet.fields.at(-Math.max(1, summaries.length))!
  return { ...sheet, renderer: (await rendererOf(work, sheet, asked.name)) ?? sheet.renderer }
}

const outline: Colour = [90, 90, 90, 160]
const nothing = { defaultSymbol: fill([235, 235, 235, 120], outline), defaultLabel: 'None' }

async function rendererOf(work: Workspace, sheet: Sheet, field: string) {
  const column = quote(field)
  const rows = await work.select<{ value: number }>(
    sheet,
    `SELECT ${column}::float8 AS value FROM part WHERE ${column} IS NOT NULL`,
  )
  if (!rows.length) return
  const values = rows.map(({ value }) => value).sort((a, b) => a - b)
  const ends = breaksOf(values, 'natural-breaks', 5)
  return shadesOf(field, [values[0], ...ends.slice(0, -1)], ends, outline, nothing)
}

/** Converts "SquareKilometers" to "square kilometers". */
export function wordsOf(unit: string): string {
  return unit.replace(/(?<=[a-z])(?=[A-Z])/g, ' ').toLowerCase()
}

export const summaryUnits = {
  sumShape: { label: 'Measure lengths and areas', dataType: 'GPBoolean', value: true },
  shapeUnits: {
    label: 'Units for lengths and areas',
    dataType: 'GPString',
    description: 'The default is kilometers or square kilometers.',
    choices: [...lengthUnits, ...areaUnits],
    optional: true,
  },
} as const

/** The unit for measuring a layer: a length for lines, and an area for polygons. */
export function unitFor(things: Sheet, wanted?: string): string | undefined {
  const dimension = dimensionOf(things)
  if (dimension === 1) return
  const [usual, units]: [string, readonly string[]] =
    dimension === 2 ? ['Kilometers', lengthUnits] : ['SquareKilometers', areaUnits]
  if (!wanted || units.includes(wanted)) return wanted ?? usual
  throw new ServiceFault(400, `"${things.name}" can’t be measured in ${wordsOf(wanted)}.`)
}
