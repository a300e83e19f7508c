import { currentVersion } from '../layers/describe'
import ServiceFault from '../ServiceFault'
import travelModes, { modeList } from './travelModes'

const parameter = (name: string, displayName: string, dataType: string, isInput = false) => ({
  ...{
    name,
    displayName,
    dataType,
    parameterType: isInput ? 'corvaneGPParameterTypeRequired' : 'corvaneGPParameterTypeDerived',
  },
  direction: `corvaneGPParameterDirection${isInput ? 'Input' : 'Output'}`,
})

/** The portal's own list of travel modes, as a service with one task. */
const utilities = {
  describe: () => ({
    currentVersion,
    serviceDescription: 'Tells how one can travel on the streets of the sample town.',
    tasks: ['GetTravelModes'],
    executionType: 'corvaneExecutionTypeSynchronous',
  }),

  describeTask: () => ({
    name: 'GetTravelModes',
    displayName: 'Get Travel Modes',
    executionType: 'corvaneExecutionTypeSynchronous',
    parameters: [
      parameter('serviceName', 'Service', 'GPString', true),
      parameter('supportedTravelModes', 'Travel modes', 'GPRecordSet'),
      parameter('defaultTravelMode', 'Usual travel mode', 'GPString'),
    ],
  }),

  getTravelModes({ serviceName = 'Route' }: Record<string, string | undefined>) {
    if (!['Route', 'ClosestFacility', 'ServiceAreas'].includes(serviceName))
      throw new ServiceFault(400, `There is no network service "${serviceName}".`)
    const features = travelModes.map((mode) => ({
      attributes: { Name: mode.name, TravelModeId: mode.id, TravelMode: JSON.stringify(mode) },
    }))
    const results = {
      supportedTravelModes: ['GPRecordSet', { features }],
      defaultTravelMode: ['GPString', modeList.defaultTravelMode],
    }
    return {
      results: Object.entries(results).map(([paramName, [dataType, value]]) => ({
        paramName,
        dataType,
        value,
      })),
      messages: [],
    }
  },
}
export default utilities
