import { type CostName, oneWay } from './attributes'
import allNames from './nls/travelModes.json'

type Id = keyof typeof allNames.en

export interface TravelMode {
  id: Id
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

/** The available travel modes. The first one is the default. */
const travelModes: TravelMode[] = [
  createMode('AUTOMOBILE', 'driving-time', 'The fastest route by car', 'TravelTime'),
  createMode('AUTOMOBILE', 'driving-distance', 'The shortest route by car', 'Miles'),
  createMode('WALK', 'walking-time', 'The fastest route on foot', 'WalkTime'),
  createMode('WALK', 'walking-distance', 'The shortest route on foot', 'Miles'),
]
export default travelModes

/** Describes the travel modes in responses, with names in the user's language. */
export function modesFor(languageOf: (names: string[]) => string) {
  const names = allNames[languageOf(Object.keys(allNames)) as keyof typeof allNames]
  return {
    supportedTravelModes: travelModes.map((mode) => ({ ...mode, name: names[mode.id] })),
    defaultTravelMode: travelModes[0].id,
  }
}

function createMode(
  type: TravelMode['type'],
  id: Id,
  description: string,
  impedanceAttributeName: CostName,
): TravelMode {
  const isDriving = type === 'AUTOMOBILE'
  return {
    id,
    name: allNames.en[id],
    description,
    type,
    impedanceAttributeName,
    timeAttributeName: isDriving ? 'TravelTime' : 'WalkTime',
    distanceAttributeName: 'Miles',
    restrictionAttributeNames: isDriving ? [oneWay] : [],
    uturnAtJunctions: isDriving ? 'corvaneNFSBAtDeadEndsOnly' : 'corvaneNFSBAllowBacktrack',
    useHierarchy: false,
    simplificationTolerance: null,
    attributeParameterValues: [],
  }
}
