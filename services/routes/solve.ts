import type Database from '../database/Database'
import type { Parameters } from '../geometry/Operation'
import ServiceFault from '../ServiceFault'
import type Router from './Router'
import readRequest, { isNotFalse, type Stop } from './readRequest'
import type { RouteResult } from './solveRoute'
import writeRoute from './writeRoute'

/** Finds the best route through the stops, with its line and directions. */
export default async function solve(database: Database, router: Router, parameters: Parameters) {
  const request = await readRequest(database, parameters)
  const result = await router.solve(request.query)
  const problems = problemsOf(request.stops, result)
  if (!result.legs.length || (problems.length && !isNotFalse(parameters, 'ignoreInvalidLocations')))
    throw new ServiceFault(400, 'No route was found.', reasonsOf(request.stops, result, problems))
  return writeRoute(database, request, result, problems, parameters)
}

function problemsOf(stops: Stop[], { states }: RouteResult): string[] {
  return stops.flatMap(({ name }, index) => {
    if (states[index] === 'reached') return []
    const reason = states[index] === 'far' ? 'isn’t on any street' : 'can’t be reached'
    return `The stop "${name}" ${reason}.`
  })
}

function reasonsOf(stops: Stop[], { disconnected }: RouteResult, problems: string[]): string[] {
  if (disconnected)
    return [
      ...problems,
      `There is no route from "${stops[disconnected[0]].name}" to "${stops[disconnected[1]].name}".`,
    ]
  return [...problems, 'A route needs at least two stops on streets.']
}
