import { type Parameters, readFlag, readNumber } from '../geometry/Operation'
import ServiceFault from '../ServiceFault'
import costs, { type CostName, oneWay, townTimeZone, trafficLevelAt } from './attributes'
import type { TravelOptions, UTurnRule } from './Travel'
import travelModes, { type TravelMode } from './travelModes'

const uTurnRules: Record<string, UTurnRule> = {
  corvaneNFSBAllowBacktrack: 'anywhere',
  corvaneNFSBAtDeadEndsAndIntersections: 'atCrossings',
  corvaneNFSBAtDeadEndsOnly: 'atDeadEnds',
  corvaneNFSBNoBacktrack: 'nowhere',
}

/** Reads how to travel. A travel mode takes precedence over separate settings, except for the time attribute. */
export default function readTravelOptions(parameters: Parameters): TravelOptions {
  const mode = readMode(parameters.travelMode)
  const defaultMode = travelModes[0]
  const restrictions = mode?.restrictionAttributeNames ??
    parameters.restrictionAttributeNames?.split(',') ?? [oneWay]
  const impedance = readCostName(
    'impedanceAttributeName',
    mode?.impedanceAttributeName ?? parameters.impedanceAttributeName,
    defaultMode.impedanceAttributeName,
  )
  const time = readCostName(
    'directionsTimeAttributeName',
    parameters.directionsTimeAttributeName || mode?.timeAttributeName,
    costs[impedance].units === 'corvaneNAUMinutes' ? impedance : defaultMode.timeAttributeName,
  )
  const uTurns = mode?.uturnAtJunctions || parameters.restrictUTurns || defaultMode.uturnAtJunctions
  if (!Object.hasOwn(uTurnRules, uTurns))
    throw new ServiceFault(400, `The parameter "restrictUTurns" can’t be "${uTurns}".`)
  return {
    impedance,
    time,
    uTurnRule: uTurnRules[uTurns],
    followsOneWay: restrictions.some((name) => String(name).trim() === oneWay),
    trafficLevel: readTrafficLevel(parameters),
  }
}

export function readCostName(parameter: string, name: string | undefined, fallback: CostName): CostName {
  const requested = name?.trim()
  if (!requested) return fallback
  if (Object.hasOwn(costs, requested)) return requested as CostName
  throw new ServiceFault(400, `The parameter "${parameter}" has an attribute that isn’t in the network.`, [
    requested,
  ])
}

/** Reads a travel mode, which can be an ID or a complete record. */
function readMode(text = ''): Partial<TravelMode> | undefined {
  const requested = text.trim()
  if (!requested) return
  const listed = travelModes.find(({ id }) => id === requested)
  if (listed) return listed
  try {
    const mode = JSON.parse(requested) as Partial<TravelMode> | null
    if (mode?.impedanceAttributeName && Array.isArray(mode.restrictionAttributeNames ?? [])) return mode
  } catch {
    // The error below says what is wrong.
  }
  throw new ServiceFault(400, 'The parameter "travelMode" isn’t a travel mode of this service.')
}

/** Without a start time, there is no traffic. */
function readTrafficLevel(parameters: Parameters): number {
  const { startTime = '' } = parameters
  if (!startTime.trim()) return 0
  const time = new Date(startTime === 'now' ? Date.now() : readNumber(parameters, 'startTime'))
  if (Number.isNaN(time.getTime())) throw new ServiceFault(400, 'The parameter "startTime" isn’t a time.')
  // If the time isn't in UTC, it's already the local time in the town.
  return trafficLevelAt(
    time,
    startTime === 'now' || readFlag(parameters, 'startTimeIsUTC') ? townTimeZone : 'UTC',
  )
}
