import type { FastifyRequest } from 'fastify'
import languageOf from '../languageOf'
import { currentVersion } from '../layers/describe'
import costs, { oneWay } from './attributes'
import { limits } from './readRequest'
import { modesFor } from './travelModes'
import { routeLayer } from './urls'
import { languages } from './writeManeuvers'

const serviceDescription = 'Finds routes along the streets of the sample town, by car or on foot.'

/** Describes the network service: its layers by type of analysis. */
export function describeService() {
  return {
    currentVersion,
    serviceDescription,
    routeLayers: [routeLayer],
    serviceAreaLayers: [],
    closestFacilityLayers: [],
  }
}

/** Describes the route layer: its network, its options, and their defaults. */
export function describeLayer(request: FastifyRequest) {
  const modes = describeModes(request)
  const [defaultMode] = modes.supportedTravelModes
  const trafficSupport = costs.TravelTime.trafficSupport
  return {
    currentVersion,
    serviceDescription,
    layerName: routeLayer,
    layerType: 'corvaneNAServerRouteLayer',
    impedance: defaultMode.impedanceAttributeName,
    restrictions: defaultMode.restrictionAttributeNames,
    restrictUTurns: defaultMode.uturnAtJunctions,
    accumulateAttributeNames: [defaultMode.timeAttributeName, 'Miles', 'Kilometers'],
    useHierarchy: false,
    findBestSequence: false,
    preserveFirstStop: true,
    preserveLastStop: true,
    useTimeWindows: false,
    hasZ: false,
    ignoreInvalidLocations: true,
    outputLineType: 'corvaneNAOutputLineTrueShape',
    outputSpatialReference: { wkid: 102100, latestWkid: 3857 },
    directionsLanguage: 'en',
    directionsSupportedLanguages: languages,
    directionsLengthUnits: 'corvaneNAUMiles',
    directionsTimeAttribute: defaultMode.timeAttributeName,
    serviceLimits: limits,
    trafficSupport,
    networkDataset: {
      name: 'Streets',
      networkAttributes: [
        ...Object.entries(costs).map(([name, { units, trafficSupport }]) => ({
          name,
          units,
          trafficSupport,
          usageType: 'corvaneNAUTCost',
          dataType: 'corvaneNADTDouble',
          parameterNames: [],
        })),
        {
          name: oneWay,
          units: 'corvaneNAUUnknown',
          usageType: 'corvaneNAUTRestriction',
          dataType: 'corvaneNADTBoolean',
          trafficSupport: 'corvaneNTSNone',
          parameterNames: [],
        },
      ],
      trafficSupport,
    },
    ...modes,
  }
}

export function describeModes(request: FastifyRequest) {
  return modesFor((names) => languageOf(request, names))
}
