import { quote } from '../database/columns'
import costs from '../routes/attributes'
import type { Point } from '../routes/Network'
import readTravelOptions from '../routes/readTravelOptions'
import type { RouteResult } from '../routes/solveRoute'
import type { TravelOptions } from '../routes/Travel'
import travelModes from '../routes/travelModes'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import { sourceIdIn } from './fields'
import { lengthUnits, metersIn, requirePoints } from './places'
import { networkPrivilege } from './privileges'
import routerOf from './routerOf'
import type Workspace from './Workspace'

export const travelMode = {
  label: 'Travel mode',
  dataType: 'GPString',
  description: 'The ID of a travel mode, or the travel mode as a JSON object.',
  value: travelModes[0].id,
} as const

const minutesPerUnit: Record<string, number> = { Seconds: 1 / 60, Minutes: 1, Hours: 60 }

export const costUnits = {
  label: 'Units',
  dataType: 'GPString',
  value: 'Minutes',
  choices: [...Object.keys(minutesPerUnit), ...lengthUnits],
} as const

/** Used instead of a travel mode to measure straight distances. */
export const straightLine = 'StraightLine'

export const measurementType = {
  ...travelMode,
  description: `"${straightLine}", the ID of a travel mode, or a travel mode as a JSON object.`,
  value: straightLine,
} as const

export function getTravelOptions({ run: { context, user } }: Workspace, mode: string): TravelOptions {
  if (context.hasPrivilege(user, networkPrivilege)) return readTravelOptions({ travelMode: mode })
  throw new ServiceFault(403, 'You do not have permissions to use the street network.')
}

/** Converts a unit to the one that the travel mode minimizes. Times and distances can't be converted to each other. */
export function costPerUnit(unit: string, { impedance }: TravelOptions): number {
  const measure = costs[impedance].units
  const isTime = Object.hasOwn(minutesPerUnit, unit)
  if (isTime !== (measure === 'corvaneNAUMinutes'))
    throw new ServiceFault(400, `This travel mode can’t be measured in ${unit.toLowerCase()}.`)
  if (isTime) return minutesPerUnit[unit]
  return metersIn(unit) / metersIn(measure === 'corvaneNAUMiles' ? 'Miles' : 'Kilometers')
}

export interface Stop {
  id: number
  /** The ID that users know the record by. */
  sourceId: number
  at: Point
  name: string
}

/** The points of a table, as stops for the street network. */
export async function stopsIn(workspace: Workspace, input: AnalysisTable, maxCount: number): Promise<Stop[]> {
  requirePoints(input)
  const name = input.displayField ? quote(input.displayField) : 'NULL'
  const rows = await workspace.select<{
    id: number
    sourceId: number
    x: number
    y: number
    name: string | null
  }>(
    input,
    `SELECT "OBJECTID" AS id, ${sourceIdIn('centers')} AS "sourceId", ST_X(center) AS x, ST_Y(center) AS y, ${name} AS name
    FROM (SELECT *, ST_Centroid(shape) AS center FROM part WHERE shape IS NOT NULL) AS centers ORDER BY 1`,
  )
  if (!rows.length) throw new ServiceFault(400, `The records in "${input.name}" have no locations.`)
  if (rows.length > maxCount)
    throw new ServiceFault(
      400,
      `"${input.name}" has more than ${maxCount.toLocaleString('en')} locations to travel from or to.`,
    )
  return rows.map(({ x, y, name, ...ids }) => ({ ...ids, at: [x, y], name: name ?? String(ids.sourceId) }))
}

export const routerFor = ({ run }: Workspace) => routerOf(run.context.database)

/** Finds routes in batches, so that a canceled run stops in between. */
export async function connect(
  workspace: Workspace,
  pairs: [Point, Point][],
  travelOptions: TravelOptions,
): Promise<RouteResult[]> {
  const solutions: RouteResult[] = []
  for (let begin = 0; begin < pairs.length; begin += 200) {
    workspace.run.signal.throwIfAborted()
    solutions.push(
      ...(await routerFor(workspace).connect({ pairs: pairs.slice(begin, begin + 200), travelOptions })),
    )
  }
  return solutions
}

/** The SQL that reads a JSON list as rows. Each has a `record`, which is a list of values, and its `index`. */
export function rowsFrom(parameter: string): string {
  return `jsonb_array_elements(${parameter}::jsonb) WITH ORDINALITY AS list(record, index)`
}
