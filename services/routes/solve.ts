import type Database from '../database/Database'
import type { Parameters } from '../geometry/Operation'
import ServiceFault from '../ServiceFault'
import type Router from './Router'
import readRequest, { isNotRefused, type Stop } from './readRequest'
import type { Answer } from './solveRoute'
import writeAnswer from './writeAnswer'

/** Finds the best route through the stops, with its line and directions. */
export default async function solve(database: Database, router: Router, parameters: Parameters) {
  const request = await readRequest(database, parameters)
  const answer = await router.solve(request.question)
  const problems = problemsOf(request.stops, answer)
  if (!answer.legs.length || (problems.length && !isNotRefused(parameters, 'ignoreInvalidLocations')))
    throw new ServiceFault(400, 'No route was found.', reasonsOf(request.stops, answer, problems))
  return writeAnswer(database, request, answer, problems, parameters)
}

function problemsOf(stops: Stop[], { states }: Answer): string[] {
  return stops.flatMap(({ name }, index) => {
    if (states[index] === 'reached') return []
    const why = states[index] === 'far' ? 'isn’t on any street' : 'can’t be reached'
    return `The stop "${name}" ${why}.`
  })
}

function reasonsOf(stops: Stop[], { apart }: Answer, problems: string[]): string[] {
  if (apart)
    return [...problems, `There is no route from "${stops[apart[0]].name}" to "${stops[apart[1]].name}".`]
  return [...problems, 'A route needs at least two stops on streets.']
}
