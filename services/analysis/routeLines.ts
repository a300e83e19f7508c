import { decimal, text } from '../database/fields'
import type { Field } from '../database/Table'
import type { Point } from '../routes/Network'
import type { RouteResult } from '../routes/solveRoute'
import type { TravelOptions } from '../routes/Travel'

/** The fields that every route has. */
export const routeFields: Field[] = [
  text('ROUTE_NAME', 'Route', 250),
  decimal('TOTAL_MINUTES', 'Minutes'),
  decimal('TOTAL_KILOMETERS', 'Kilometers'),
]

export function routeOf({ legs }: RouteResult, { time }: TravelOptions) {
  const moves = legs.flatMap(({ moves }) => moves)
  const sum = (name: 'Kilometers' | typeof time) =>
    moves.reduce((sum, { costs }) => sum + (costs[name] ?? 0), 0)
  const points: Point[] = legs.flatMap(({ begin, moves, end }) => [
    begin,
    ...moves.map(({ line }) => line[1]),
    end,
  ])
  return {
    line: { type: 'LineString', coordinates: points },
    minutes: sum(time),
    kilometers: sum('Kilometers'),
  }
}
