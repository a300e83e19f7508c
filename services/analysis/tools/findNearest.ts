import { decimal, integer } from '../../database/fields'
import type Values from '../../layers/Values'
import type { Point } from '../../routes/Network'
import type AnalysisTable from '../AnalysisTable'
import { columnsIn, dataFields, sourceIdIn } from '../fields'
import {
  addGroundShapes,
  dimensionOf,
  lateral,
  lineBetween,
  mayBeNear,
  metersIn,
  readDistances,
} from '../places'
import { withColumnNames } from '../readLayer'
import { routeOf } from '../routeLines'
import tool, { layer } from '../tool'
import {
  connect,
  costPerUnit,
  costUnits,
  getTravelOptions,
  measurementType,
  routerFor,
  rowsFrom,
  stopsIn,
  straightLine,
} from '../travel'
import type Workspace from '../Workspace'

const maxDistance = 5_000_000
/** The limits for searches along the streets: locations to search from, and features to search. */
const [maxLocations, maxNear] = [5000, 1000]
const rankFields = [integer('FROM_ID', 'Nearest to'), integer('NEAR_RANK', 'Rank')]
/** The key of the feature that a line leads to. The result doesn't include this field. */
const nearKey = integer('near_key', 'Key')

export default tool({
  label: 'Find Nearest',
  description: 'Finds the nearest features to each location, and how far away they are.',
  inputs: {
    analysisLayer: layer('Locations to search from'),
    nearLayer: layer('Layer to search'),
    maxCount: { label: 'Number to find', dataType: 'GPLong', value: 1, description: '1 to 100.' },
    searchCutoff: { label: 'Maximum distance or time', dataType: 'GPDouble', optional: true },
    units: { ...costUnits, value: 'Kilometers' },
    measurementType,
  },
  outputs: { nearestLayer: 'Nearest features', connectingLinesLayer: 'Lines to the nearest features' },
  async run({ analysisLayer, nearLayer, maxCount, searchCutoff, units, measurementType }, workspace) {
    const locations = await workspace.read(analysisLayer, 'analysisLayer')
    const near = await workspace.read(nearLayer, 'nearLayer')
    for (const table of [locations, near]) dimensionOf(table)
    const count = Math.max(1, Math.min(100, maxCount))
    const distance = decimal('DISTANCE', `Distance (${units.toLowerCase()})`)
    const properties = {
      name: `From ${locations.name} to ${near.name}`,
      geometryType: 'corvaneGeometryPolyline' as const,
      fields: [...rankFields, integer('TO_ID', 'Record'), distance, nearKey],
    }
    const lines =
      measurementType === straightLine
        ? await createStraightLines()
        : await workspace.createTable({
            ...properties,
            select: await findRoutes(workspace, locations, near, {
              count,
              searchCutoff,
              units,
              measurementType,
            }),
          })
    const copied = dataFields(near)
    const nearestLayer = await workspace.createTable({
      name: `Nearest ${near.name}`,
      geometryType: near.geometryType,
      fields: withColumnNames([...copied, ...rankFields, distance]),
      from: lines,
      select:
        () => `SELECT near.shape${columnsIn('near', copied)}${columnsIn('line', [...rankFields, distance])}
        FROM part AS line JOIN ${near.table} AS near ON near."OBJECTID" = line.${nearKey.name} ORDER BY line."OBJECTID"`,
    })
    return { nearestLayer, connectingLinesLayer: { ...lines, fields: lines.fields.slice(0, -1) } }

    async function createStraightLines() {
      const [cutoff] = searchCutoff ? readDistances([searchCutoff], units) : [maxDistance]
      await addGroundShapes(workspace, locations, near)
      return workspace.createTable({
        ...properties,
        from: locations,
        // The features nearest on the map determine how far to search, because others may be nearer on the ground. The
        // margin is for sides that are slightly curved there.
        select: (
          values,
        ) => `SELECT ${lineBetween('part.shape', 'found.shape')}, ${sourceIdIn('part')}, rank, found.source_id, meters / ${metersIn(units)}, found.id
        FROM part, ${lateral(
          `(SELECT least(${values.add(cutoff, 'float8')}, max(ST_Distance(part.ground, closest.ground)))
            FROM (SELECT ground FROM ${near.table} AS near ORDER BY near.shape <-> part.shape LIMIT ${count}) AS closest)`,
          'max_distance',
        )}, LATERAL (SELECT near.shape, near."OBJECTID" AS id, ${sourceIdIn('near')} AS source_id, meters, row_number() OVER (ORDER BY meters, near."OBJECTID") AS rank
          FROM ${near.table} AS near, ${lateral('ST_Distance(part.ground, near.ground)', 'meters')}
          WHERE ${mayBeNear('near.shape', 'part.shape', '(max_distance + 2)')} AND meters <= max_distance
          ORDER BY meters, near."OBJECTID" LIMIT ${count}) AS found
        ORDER BY part."OBJECTID", rank`,
      })
    }
  },
})

interface SearchOptions {
  count: number
  searchCutoff?: number
  units: string
  measurementType: string
}

/** Finds the nearest features along the streets. Returns the `select` for a table of the routes to them. */
async function findRoutes(
  workspace: Workspace,
  locations: AnalysisTable,
  near: AnalysisTable,
  { count, searchCutoff, units, measurementType }: SearchOptions,
) {
  const travelOptions = getTravelOptions(workspace, measurementType)
  const unitCost = costPerUnit(units, travelOptions)
  const [from, to] = [
    await stopsIn(workspace, locations, maxLocations),
    await stopsIn(workspace, near, maxNear),
  ]
  const costs = await routerFor(workspace).measureCosts({
    travelOptions,
    from: from.map(({ at }) => at),
    to: to.map(({ at }) => at),
  })
  const unreachable = costs.filter((row) => !row.some(Number.isFinite)).length
  if (unreachable) workspace.run.warn(`Locations from which no street can be reached: ${unreachable}.`)
  const offStreets =
    unreachable < from.length
      ? to.filter((_, target) => !costs.some((row) => Number.isFinite(row[target])))
      : []
  if (offStreets.length)
    workspace.run.warn(`Locations in ${near.name} that aren’t on any street: ${offStreets.length}.`)
  const matches = costs.flatMap((row, index) =>
    [...row.keys()]
      .filter(
        (target) => Number.isFinite(row[target]) && row[target] <= (searchCutoff ?? Infinity) * unitCost,
      )
      .sort((a, b) => row[a] - row[b])
      .slice(0, count)
      .map((target, rank) => ({
        start: from[index],
        target: to[target],
        rank: rank + 1,
        cost: row[target] / unitCost,
      })),
  )
  const pairs = matches.map(({ start, target }): [Point, Point] => [start.at, target.at])
  const solutions = await connect(workspace, pairs, travelOptions)
  const rows = matches.map(({ start, target, rank, cost }, index) => [
    routeOf(solutions[index], travelOptions).line,
    start.sourceId,
    rank,
    target.sourceId,
    cost,
    target.id,
  ])
  return (
    values: Values,
  ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(record->0), 3857), (record->>1)::int, (record->>2)::int, (record->>3)::int, (record->>4)::float8, (record->>5)::int
    FROM ${rowsFrom(values.add(JSON.stringify(rows), 'text'))} ORDER BY index`
}
