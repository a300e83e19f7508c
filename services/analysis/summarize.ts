import { breaksOf } from '../../rules/drawing/breaks'
import { type Color, fill } from '../catalog/symbols'
import { quote } from '../database/columns'
import { decimal, integer } from '../database/fields'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import { columnsIn, dataFields, readSummaries } from './fields'
import {
  areaUnits,
  dimensionOf,
  extractParts,
  intersectionOf,
  lateral,
  lengthUnits,
  metersIn,
  retracesItself,
  segmentsWithin,
  squareMetersIn,
  toGeography,
  withStraightSides,
} from './places'
import { withColumnNames } from './readLayer'
import { createShadedRenderer } from './surface'
import type Workspace from './Workspace'

export interface SummaryOptions {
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
  workspace: Workspace,
  areas: AnalysisTable,
  features: AnalysisTable,
  options: SummaryOptions,
): Promise<AnalysisTable> {
  const dimension = dimensionOf(features)
  const summaries = readSummaries(features, options.summaryFields)
  const copied = dataFields(areas)
  const { unit } = options
  const sizeFields =
    dimension === 1 || !unit
      ? []
      : [
          dimension === 2
            ? decimal('SUM_LENGTH', `Length (${formatUnit(unit)})`)
            : decimal('SUM_AREA', `Area (${formatUnit(unit)})`),
        ]
  const sizeOf = (shape: string) =>
    dimension === 2 ? `ST_Length(${toGeography(shape)})` : `ST_Area(${toGeography(withStraightSides(shape))})`
  const factor = unit && sizeFields.length ? (dimension === 2 ? metersIn(unit) : squareMetersIn(unit)) : 1
  /** A point is either inside or outside. A line or an area counts only with the part that is inside. */
  const selection =
    dimension === 1
      ? 'SELECT feature.*, 1 AS share, 0 AS amount'
      : `SELECT feature.*, amount, coalesce(amount / nullif(feature.whole_size, 0), 1) AS share`
  const overlap = sizeOf(extractParts(dimension, intersectionOf('part.shape', 'feature.shape')))
  // Overlays keep only one of two identical lines, so a line that runs somewhere twice is measured segment by segment.
  const clippedSize =
    dimension === 2
      ? `(SELECT CASE WHEN feature.is_twice AND single > 0 THEN ${sizeOf(segmentsWithin('part.shape', 'feature.shape'))} ELSE single END
          FROM ${lateral(overlap, 'single')})`
      : overlap
  const sizeClause =
    dimension === 1
      ? ''
      : `, ${lateral(
          `CASE WHEN ST_Covers(part.shape, feature.shape) THEN feature.whole_size ELSE ${clippedSize} END`,
          'amount',
        )}`
  if (dimension > 1) {
    // Measure each feature only once, because many areas may contain it.
    await workspace.database.query(`ALTER TABLE ${features.table} ADD COLUMN whole_size float8`)
    await workspace.database.query(`UPDATE ${features.table} SET whole_size = ${sizeOf('shape')}`)
  }
  if (dimension === 2) {
    await workspace.database.query(`ALTER TABLE ${features.table} ADD COLUMN is_twice boolean`)
    const markStatement = `UPDATE ${features.table} SET is_twice = true WHERE "OBJECTID" > $1::int AND "OBJECTID" <= $2::int`
    await workspace.forEachBatch(features, async (...range) => {
      await workspace.database.query(`${markStatement} AND ${retracesItself('shape')}`, range)
    })
  }
  const result = await workspace.createTable({
    name: options.name,
    geometryType: 'corvaneGeometryPolygon',
    fields: withColumnNames([
      ...copied,
      integer('COUNT', `Number of ${features.name}`),
      ...sizeFields,
      ...summaries.map(({ field }) => field),
    ]),
    from: areas,
    select: (values) => `SELECT part.shape${columnsIn('part', copied)}, summary.* FROM part, LATERAL (
      SELECT count(*)::int AS count${sizeFields.map(() => `, coalesce(sum(amount), 0) / ${values.add(factor, 'float8')}`)}${summaries.map(({ sql }) => `, ${sql('inside', 'share')}`).join('')}
      FROM (${selection} FROM ${features.table} AS feature${sizeClause}
        WHERE ST_Intersects(part.shape, feature.shape)${dimension === 1 ? '' : ' AND amount > 0'}) AS inside) AS summary
      ${options.keepsEmpty ? '' : 'WHERE summary.count > 0'} ORDER BY part."OBJECTID"`,
  })
  // The map shows the first requested statistic, or else the length, area, or number.
  const shownField = result.fields.at(-Math.max(1, summaries.length))!
  return { ...result, renderer: (await rendererOf(workspace, result, shownField.name)) ?? result.renderer }
}

const outline: Color = [90, 90, 90, 160]
const emptyClass = { defaultSymbol: fill([235, 235, 235, 120], outline), defaultLabel: 'None' }

async function rendererOf(workspace: Workspace, table: AnalysisTable, field: string) {
  const column = quote(field)
  const rows = await workspace.select<{ value: number }>(
    table,
    `SELECT ${column}::float8 AS value FROM part WHERE ${column} IS NOT NULL`,
  )
  if (!rows.length) return
  const values = rows.map(({ value }) => value).sort((a, b) => a - b)
  const breaks = breaksOf(values, 'natural-breaks', 5)
  return createShadedRenderer(field, [values[0], ...breaks.slice(0, -1)], breaks, outline, emptyClass)
}

/** Converts "SquareKilometers" to "square kilometers". */
export function formatUnit(unit: string): string {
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
export function unitFor(features: AnalysisTable, requested?: string): string | undefined {
  const dimension = dimensionOf(features)
  if (dimension === 1) return
  const [defaultUnit, units]: [string, readonly string[]] =
    dimension === 2 ? ['Kilometers', lengthUnits] : ['SquareKilometers', areaUnits]
  if (!requested || units.includes(requested)) return requested ?? defaultUnit
  throw new ServiceFault(400, `"${features.name}" can’t be measured in ${formatUnit(requested)}.`)
}
