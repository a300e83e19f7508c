import { decimal } from '../database/fields'
import type { Field } from '../database/Table'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import { columnsIn, dataFields } from './fields'
import { differenceOf, extractParts, validArea } from './places'
import { withColumnNames } from './readLayer'
import { costPerUnit, getTravelOptions, routerFor, rowsFrom, stopsIn } from './travel'
import type Workspace from './Workspace'

const [maxSeparateStops, maxMergedStops] = [1000, 20_000]
const maxBreaks = 10
const breakFields: Field[] = [decimal('FROM_BREAK', 'From'), decimal('TO_BREAK', 'To')]

interface ReachOptions {
  travelMode: string
  /** Times or distances. */
  breaks: number[]
  unit: string
  /** Whether to create one area for all stops together. */
  mergesAreas?: boolean
  /** Whether each area begins where the previous one ends. */
  areRings?: boolean
}

/** The areas that can be reached along the streets within some times or distances. */
export default async function createReachableAreas(
  workspace: Workspace,
  input: AnalysisTable,
  options: ReachOptions,
): Promise<AnalysisTable> {
  const { mergesAreas = false, areRings } = options
  const stops = await stopsIn(workspace, input, mergesAreas ? maxMergedStops : maxSeparateStops)
  const travelOptions = getTravelOptions(workspace, options.travelMode)
  const factor = costPerUnit(options.unit, travelOptions)
  const ends = [...new Set(options.breaks)].sort((a, b) => a - b)
  if (!(ends[0] > 0) || ends.length > maxBreaks)
    throw new ServiceFault(400, `Enter 1 to ${maxBreaks} times or distances, each greater than 0.`)
  const reachableAreas = await routerFor(workspace).measureReach({
    from: stops.map(({ at }) => at),
    travelOptions,
    mergesAreas,
    breaks: ends.map((end) => end * factor),
  })
  const areas = reachableAreas.flatMap((polygons, index) =>
    polygons.map((coordinates, breakIndex) => [
      stops[index].id,
      ends[breakIndex],
      { type: 'MultiPolygon', coordinates },
    ]),
  )
  const missing = reachableAreas.filter((polygons) => !polygons.at(-1)!.length).length
  if (missing) workspace.run.warn(`Locations from which no street can be reached: ${missing}.`)
  const copied = mergesAreas ? [] : dataFields(input)
  const area = areRings
    ? `CASE WHEN inside IS NULL THEN area ELSE ${extractParts(3, differenceOf('area', 'inside'))} END`
    : 'area'
  return workspace.createTable({
    name: `Reachable from ${input.name}`,
    geometryType: 'corvaneGeometryPolygon',
    fields: withColumnNames([...copied, ...breakFields]),
    select: (
      values,
    ) => `SELECT ${area}${columnsIn('input', copied)}, ${areRings ? 'coalesce(low, 0)' : '0'}, high
      FROM (SELECT *, lag(area) OVER per_stop AS inside, lag(high) OVER per_stop AS low FROM (
        SELECT index, (record->>0)::int AS id, (record->>1)::float8 AS high, ${validArea('ST_SetSRID(ST_GeomFromGeoJSON(record->2), 3857)')} AS area
        FROM ${rowsFrom(values.add(JSON.stringify(areas), 'text'))}) AS disks WINDOW per_stop AS (PARTITION BY id ORDER BY high)) AS areas
      JOIN ${input.table} AS input ON input."OBJECTID" = areas.id WHERE area IS NOT NULL ORDER BY index`,
  })
}
