import { decimal, integer } from '../../database/fields'
import type Values from '../../layers/Values'
import type { Point } from '../../routes/Network'
import { columnsIn, dataFields } from '../fields'
import {
  dimensionOf,
  lateral,
  lineBetween,
  mayLieNear,
  metresIn,
  readDistances,
  toGeography,
} from '../places'
import { renamed } from '../readLayer'
import { routeOf } from '../routeLines'
import type Sheet from '../Sheet'
import tool, { layer } from '../tool'
import {
  connect,
  costIn,
  costUnits,
  measurementType,
  readTravel,
  routerFor,
  rowsFrom,
  stopsIn,
  straight,
} from '../travel'
import type Workspace from '../Workspace'

const farthest = 5_000_000
/** The limits for searches along the streets: locations to search from, and features to search. */
const [mostPlaces, mostNear] = [5000, 1000]
const ranks = [integer('FROM_ID', 'Nearest to'), integer('NEAR_RANK', 'Rank')]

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
  async run({ analysisLayer, nearLayer, maxCount, searchCutoff, units, measurementType }, work) {
    const places = await work.read(analysisLayer, 'analysisLayer')
    const near = await work.read(nearLayer, 'nearLayer')
    for (const sheet of [places, near]) dimensionOf(sheet)
    const most = Math.max(1, Math.min(100, maxCount))
    const distance = decimal('DISTANCE', `Distance (${units.toLowerCase()})`)
    const common = {
      name: `From ${places.name} to ${near.name}`,
      geometryType: 'corvaneGeometryPolyline' as const,
      fields: [...ranks, integer('TO_ID', 'Record'), distance],
    }
    const lines =
      measurementType === straight
        ? await straightLines()
        : await work.make({
            ...common,
            select: await routesTo(work, places, near, { most, searchCutoff, units, measurementType }),
          })
    const copied = dataFields(near)
    const nearestLayer = await work.make({
      name: `Nearest ${near.name}`,
      geometryType: near.geometryType,
      fields: renamed([...copied, ...ranks, distance]),
      from: lines,
      select: () => `SELECT near.shape${columnsIn('near', copied)}${columnsIn('line', [...ranks, distance])}
        FROM part AS line JOIN ${near.table} AS near ON near."OBJECTID" = line."TO_ID" ORDER BY line."OBJECTID"`,
    })
    return { nearestLayer, connectingLinesLayer: lines }

    function straightLines() {
      const [cutoff] = searchCutoff ? readDistances([searchCutoff], units) : [farthest]
      return work.make({
        ...common,
        from: places,
        // The features nearest on the map determine how far to search, because others may be nearer on the ground.
        select: (
          values,
        ) => `SELECT ${lineBetween('part.shape', 'found.shape')}, part."OBJECTID", rank, found.id, metres / ${metresIn(units)}
        FROM part, ${lateral(
          `(SELECT least(${values.add(cutoff, 'float8')}, max(ST_Distance(${toGeography('part.shape')}, ${toGeography('close.shape')})))
            FROM (SELECT shape FROM ${near.table} AS near ORDER BY near.shape <-> part.shape LIMIT ${most}) AS close)`,
          'reach',
        )}, LATERAL (SELECT near.shape, near."OBJECTID" AS id, metres, row_number() OVER (ORDER BY metres, near."OBJECTID") AS rank
          FROM ${near.table} AS near, ${lateral(`ST_Distance(${toGeography('part.shape')}, ${toGeography('near.shape')})`, 'metres')}
          WHERE ${mayLieNear('near.shape', 'part.shape', '(reach + 1)')} AND metres <= reach
          ORDER BY metres, near."OBJECTID" LIMIT ${most}) AS found
        ORDER BY part."OBJECTID", rank`,
      })
    }
  },
})

interface Wanted {
  most: number
  searchCutoff?: number
  units: string
  measurementType: string
}

/** Like `straightLines`, but along the streets. */
async function routesTo(
  work: Workspace,
  places: Sheet,
  near: Sheet,
  { most, searchCutoff, units, measurementType }: Wanted,
) {
  const travelOptions = readTravel(work, measurementType)
  const unit = costIn(units, travelOptions)
  const [from, to] = [await stopsIn(work, places, mostPlaces), await stopsIn(work, near, mostNear)]
  const costs = await routerFor(work).measureWays({
    travelOptions,
    from: from.map(({ at }) => at),
    to: to.map(({ at }) => at),
  })
  const lost = costs.filter((row) => !row.some(Number.isFinite)).length
  if (lost) work.run.warn(`Locations from which no street can be reached: ${lost}.`)
  const unmet =
    lost < from.length ? to.filter((_, goal) => !costs.some((row) => Number.isFinite(row[goal]))) : []
  if (unmet.length) work.run.warn(`Locations in ${near.name} that aren’t on any street: ${unmet.length}.`)
  const found = costs.flatMap((row, index) =>
    [...row.keys()]
      .filter((goal) => Number.isFinite(row[goal]) && row[goal] <= (searchCutoff ?? Infinity) * unit)
      .sort((a, b) => row[a] - row[b])
      .slice(0, most)
      .map((goal, rank) => ({ start: from[index], goal: to[goal], rank: rank + 1, cost: row[goal] / unit })),
  )
  const pairs = found.map(({ start, goal }): [Point, Point] => [start.at, goal.at])
  const answers = await connect(work, pairs, travelOptions)
  const rows = found.map(({ start, goal, rank, cost }, index) => [
    routeOf(answers[index], travelOptions).line,
    start.id,
    rank,
    goal.id,
    cost,
  ])
  return (
    values: Values,
  ) => `SELECT ST_SetSRID(ST_GeomFromGeoJSON(one->0), 3857), (one->>1)::int, (one->>2)::int, (one->>3)::int, (one->>4)::float8
    FROM ${rowsFrom(values.add(JSON.stringify(rows), 'text'))} ORDER BY place`
}
