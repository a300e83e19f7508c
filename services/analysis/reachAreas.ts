import { decimal } from '../database/fields'
import type { Field } from '../database/Table'
import ServiceFault from '../ServiceFault'
import { columnsIn, dataFields } from './fields'
import { onlyOf, restOf, validArea } from './places'
import { renamed } from './readLayer'
import type Sheet from './Sheet'
import { costIn, readTravel, routerFor, rowsFrom, stopsIn } from './travel'
import type Workspace from './Workspace'

const [mostApart, mostTogether] = [1000, 20_000]
const mostBreaks = 10
const breakFields: Field[] = [decimal('FROM_BREAK', 'From'), decimal('TO_BREAK', 'To')]

interface Wanted {
  travelMode: string
  /** Times or distances. */
  breaks: number[]
  unit: string
  /** Whether to create one area for all places. */
  isCommon?: boolean
  /** Whether each area begins where the previous one ends. */
  areRings?: boolean
}

/** The areas that can be reached along the streets within some times or distances. */
export default async function reachAreas(work: Workspace, input: Sheet, wanted: Wanted): Promise<Sheet> {
  const { isCommon = false, areRings } = wanted
  const stops = await stopsIn(work, input, isCommon ? mostTogether : mostApart)
  const travelOptions = readTravel(work, wanted.travelMode)
  const factor = costIn(wanted.unit, travelOptions)
  const ends = [...new Set(wanted.breaks)].sort((a, b) => a - b)
  if (!(ends[0] > 0) || ends.length > mostBreaks)
    throw new ServiceFault(400, `Enter 1 to ${mostBreaks} times or distances, each greater than 0.`)
  const reaches = await routerFor(work).measureReach({
    from: stops.map(({ at }) => at),
    travelOptions,
    isCommon,
    breaks: ends.map((end) => end * factor),
  })
  const areas = reaches.flatMap((own, index) =>
    own.map((coordinates, turn) => [stops[index].id, ends[turn], { type: 'MultiPolygon', coordinates }]),
  )
  const missing = reaches.filter((own) => !own.at(-1)!.length).length
  if (missing) work.run.warn(`Locations from which no street can be reached: ${missing}.`)
  const copied = isCommon ? [] : dataFields(input)
  const area = areRings
    ? `CASE WHEN inside IS NULL THEN area ELSE ${onlyOf(3, restOf('area', 'inside'))} END`
    : 'area'
  return work.make({
    name: `Reachable from ${input.name}`,
    geometryType: 'corvaneGeometryPolygon',
    fields: renamed([...copied, ...breakFields]),
    select: (
      values,
    ) => `SELECT ${area}${columnsIn('input', copied)}, ${areRings ? 'coalesce(low, 0)' : '0'}, high
      FROM (SELECT *, lag(area) OVER own AS inside, lag(high) OVER own AS low FROM (
        SELECT place, (one->>0)::int AS id, (one->>1)::float8 AS high, ${validArea('ST_SetSRID(ST_GeomFromGeoJSON(one->2), 3857)')} AS area
        FROM ${rowsFrom(values.add(JSON.stringify(areas), 'text'))}) AS disks WINDOW own AS (PARTITION BY id ORDER BY high)) AS areas
      JOIN ${input.table} AS input ON input."OBJECTID" = areas.id WHERE area IS NOT NULL ORDER BY place`,
  })
}
