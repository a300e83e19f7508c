import { type Parameters, readFlag, readNumber } from '../geometry/Operation'
import ServiceFault from '../ServiceFault'
import costs, { busyAt, type CostName, oneWay, townZone } from './attributes'
import type { TravelOptions, TurningBack } from './Travel'
import travelModes, { type TravelMode } from './travelModes'

const turningBack: Record<string, TurningBack> = {
  corvaneNFSBAllowBacktrack: 'anywhere',
  corvaneNFSBAtDeadEndsAndIntersections: 'atCrossings',
  corvaneNFSBAtDeadEndsOnly: 'atDeadEnds',
  corvaneNFSBNoBacktrack: 'nowhere',
}

/** Reads how to travel. A travel mode takes precedence over separate settings, except for the time attribute. */
export default function readTravelOptions(parameters: Parameters): TravelOptions {
  const mode = readMode(parameters.travelMode)
  const usual = travelModes[0]
  const restrictions = mode?.restrictionAttributeNames ??
    parameters.restrictionAttributeNames?.split(',') ?? [oneWay]
  const impedance = readCost(
    'impedanceAttributeName',
    mode?.impedanceAttributeName ?? parameters.impedanceAttributeName,
    usual.impedanceAttributeName,
  )
  const time = readCost(
    'directionsTimeAttributeName',
    parameters.directionsTimeAttributeName || mode?.timeAttributeName,
    costs[impedance].units === 'corvaneNAUMinutes' ? impedance : usual.timeAttributeName,
  )
  const uTurns = mode?.uturnAtJunctions || parameters.restrictUTurns || usual.uturnAtJunctions
  if (!Object.hasOwn(turningBack, uTurns))
    throw new ServiceFault(400, `The parameter "restrictUTurns" can’t be "${uTurns}".`)
  return {
    impedance,
    time,
    turningBack: turningBack[uTurns],
    heedsOneWay: restrictions.some((name) => String(name).trim() === oneWay),
    busy: readBusy(parameters),
  }
}

export function readCost(parameter: string, name: string | undefined, usual: CostName): CostName {
  const wanted = name?.trim()
  if (!wanted) return usual
  if (Object.hasOwn(costs, wanted)) return wanted as CostName
  throw new ServiceFault(400, `The parameter "${parameter}" has an attribute that isn’t in the network.`, [
    wanted,
  ])
}

/** Reads a travel mode, which can be an ID or a complete record. */
function readMode(text = ''): Partial<TravelMode> | undefined {
  const wanted = text.trim()
  if (!wanted) return
  const known = travelModes.find(({ id }) => id === wanted)
  if (known) return known
  try {
    const mode = JSON.parse(wanted) as Partial<TravelMode> | null
    if (mode?.impedanceAttributeName && Array.isArray(mode.restrictionAttributeNames ?? [])) return mode
  } catch {
    // The error below says what is wrong.
  }
  throw new ServiceFault(400, 'The parameter "travelMode" isn’t a travel mode of this service.')
}

/** Without a start time, there is no traffic. */
function readBusy(parameters: Parameters): number {
  const { startTime = '' } = parameters
  if (!startTime.trim()) return 0
  const time = new Date(startTime === 'now' ? Date.now() : readNumber(parameters, 'startTime'))
  if (Number.isNaN(time.getTime())) throw new ServiceFault(400, 'The parameter "startTime" isn’t a time.')
  // If the time isn't in UTC, it's already the local time in the town.
  return busyAt(time, startTime === 'now' || readFlag(parameters, 'startTimeIsUTC') ? townZone : 'UTC')
}
