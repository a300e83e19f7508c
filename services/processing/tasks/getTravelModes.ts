import { modesFor } from '../../routes/travelModes'
import task from '../Task'

export default task({
  label: 'Get Travel Modes',
  description: 'Lists the travel modes available on the streets of the sample town.',
  allowsGet: true,
  inputs: {
    serviceName: {
      label: 'Service',
      dataType: 'GPString',
      value: 'Route',
      choices: ['Route', 'ClosestFacility', 'ServiceAreas'],
    },
  },
  outputs: {
    supportedTravelModes: { label: 'Travel modes', dataType: 'GPRecordSet' },
    defaultTravelMode: { label: 'Default travel mode', dataType: 'GPString' },
  },
  run: (_, { languageOf }) => {
    const { supportedTravelModes, defaultTravelMode } = modesFor(languageOf)
    const features = supportedTravelModes.map((mode) => ({
      attributes: { Name: mode.name, TravelModeId: mode.id, TravelMode: JSON.stringify(mode) },
    }))
    return { supportedTravelModes: { features }, defaultTravelMode }
  },
})
