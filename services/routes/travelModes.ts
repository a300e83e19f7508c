import { type CostName, oneWay } from './attributes'

export interface TravelMode {
  id: string
  name: string
  description: string
  type: 'AUTOMOBILE' | 'WALK'
  impedanceAttributeName: CostName
  timeAttributeName: CostName
  distanceAttributeName: CostName
  restrictionAttributeNames: string[]
  uturnAtJunctions: string
  useHierarchy: boolean
  simplificationTolerance: null
  attributeParameterValues: []
}

/** How people may travel; the first is what is usual. */
const travelModes: TravelMode[] = [
  modeOf('AUTOMOBILE', 'Driving Time', 'The fastest way by car', 'TravelTime'),
  modeOf('AUTOMOBILE', 'Driving Distance', 'The shortest way by car', 'Miles'),
  modeOf('WALK', 'Walking Time', 'The fastest way on foot', 'WalkTime'),
  modeOf('WALK', 'Walking Distance', 'The shortest way on foot', 'Miles'),
]
export default travelModes

/** What every network service answers that knows them. */
export const modeList = { supportedTravelModes: travelModes, defaultTravelMode: travelModes[0].id }

function modeOf(
  type: TravelMode['type'],
  name: string,
  description: string,
  impedanceAttributeName: CostName,
): TravelMode {
  const drives = type === 'AUTOMOBILE'
  return {
    id: name.toLowerCase().replace(' ', '-'),
    name,
    description,
    type,
    impedanceAttributeName,
    timeAttributeName: drives ? 'TravelTime' : 'WalkTime',
    distanceAttributeName: 'Miles',
    restrictionAttributeNames: drives ? [oneWay] : [],
    uturnAtJunctions: drives ? 'corvaneNFSBAtDeadEndsOnly' : 'corvaneNFSBAllowBacktrack',
    useHierarchy: false,
    simplificationTolerance: null,
    attributeParameterValues: [],
  }
}
