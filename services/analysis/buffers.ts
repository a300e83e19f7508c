import { decimal } from '../database/fields'
import bufferOnEllipsoid from '../geometry/bufferOnEllipsoid'
import type AnalysisTable from './AnalysisTable'
import { columnsIn, dataFields } from './fields'
import {
  differenceOf,
  dimensionOf,
  extractParts,
  lateral,
  unionOf,
  validArea,
  withStraightSides,
} from './places'
import { withColumnNames } from './readLayer'
import type Workspace from './Workspace'

interface Options {
  /** Whether each buffer begins where the previous one ends. */
  areRings?: boolean
  /** The meters in the unit that distances are reported in. */
  metersPerUnit?: number
}

/** The vertices of a circle. With this many, it is accurate to a thousandth. */
const vertexCount = 72

const disk = `ST_Transform(${bufferOnEllipsoid(vertexCount)}, 3857)`

const distanceField = decimal('BUFF_DIST', 'Distance')

/** Creates buffers around each record, at distances in meters. An expression gives each record its own distance. */
export function createSeparateBuffers(
  workspace: Workspace,
  input: AnalysisTable,
  meters: number[] | string,
  { areRings, metersPerUnit = 1 }: Options = {},
): Promise<AnalysisTable> {
  const copied = dataFields(input)
  return workspace.createTable({
    name: `Buffers around ${input.name}`,
    geometryType: 'corvaneGeometryPolygon',
    fields: withColumnNames([...copied, distanceField]),
    from: input,
    select: (values) => {
      const distances =
        typeof meters === 'string'
          ? `LATERAL (SELECT ${meters})`
          : `unnest(${values.add(meters, 'float8[]')})`
      const inside = areRings
        ? 'lag(disk) OVER (PARTITION BY "OBJECTID" ORDER BY distance)'
        : 'NULL::geometry'
      const arePoints = dimensionOf(input) === 1
      // A line or area this wide has an invalid coordinate. Its buffer would make the analysis fail.
      const isValid = arePoints || 'ST_XMax(part.shape) - ST_XMin(part.shape) < 1e9'
      const around = `CASE WHEN ${isValid} THEN ST_Transform(${withStraightSides('part.shape')}, 4326) END`
      // Converting to `numeric` rounds to 15 digits. Otherwise, 900 feet would become 899.9999999999999.
      return `SELECT CASE WHEN inside IS NULL THEN shape ELSE ${extractParts(3, differenceOf('shape', 'inside'))} END${columnsIn('disks', copied)}, (distance / ${values.add(metersPerUnit, 'float8')})::numeric::float8
        FROM (SELECT "OBJECTID"${columnsIn('part', copied)}, distance, disk AS shape, ${inside} AS inside
          FROM part, ${distances} AS distances(distance), ${lateral(around, 'around')},
            ${lateral(arePoints ? disk : validArea(disk), 'disk')}
          WHERE part.shape IS NOT NULL AND distance > 0) AS disks
        ORDER BY "OBJECTID", distance`
    },
  })
}

/** Creates buffers around all records together, one for each distance. */
export async function createMergedBuffers(
  workspace: Workspace,
  input: AnalysisTable,
  meters: number[],
  options: Options = {},
) {
  const { metersPerUnit } = options
  // Leave out the fields, because one of them may be called "BUFF_DIST", too.
  const shapes = { ...input, fields: [] }
  const { table } = await createSeparateBuffers(workspace, shapes, meters, { metersPerUnit })
  // Merging overlapping buffers first takes only a third of the time.
  const groups = `SELECT ${unionOf('shape')} AS shape, distance FROM (
    SELECT shape, "BUFF_DIST" AS distance, ST_ClusterDBSCAN(shape, 0, 1) OVER (PARTITION BY "BUFF_DIST") AS "group" FROM ${table}) AS disks
    GROUP BY distance, "group"`
  const inside = options.areRings ? 'lag(shape) OVER (ORDER BY distance)' : 'NULL::geometry'
  return workspace.createTable({
    name: `Buffers around ${input.name}`,
    geometryType: 'corvaneGeometryPolygon',
    fields: [distanceField],
    select:
      () => `SELECT CASE WHEN inside IS NULL THEN shape ELSE ${extractParts(3, differenceOf('shape', 'inside'))} END, distance
      FROM (SELECT shape, distance, ${inside} AS inside
        FROM (SELECT ST_CollectionExtract(ST_Collect(shape), 3) AS shape, distance FROM (${groups}) AS groups GROUP BY distance) AS disks) AS rings ORDER BY distance`,
  })
}
