import createReachableAreas from '../createReachableAreas'
import { networkPrivilege } from '../privileges'
import tool, { layer } from '../tool'
import { costUnits, travelMode } from '../travel'

export default tool({
  label: 'Create Drive-Time Areas',
  description:
    'Creates the areas that can be reached within a travel time or distance along the streets of the sample town.',
  privileges: [networkPrivilege],
  inputs: {
    inputLayer: layer('Starting locations'),
    breakValues: { label: 'Distances or times', dataType: 'GPMultiValue:GPDouble', value: [5] },
    breakUnits: costUnits,
    travelMode,
    overlapPolicy: {
      label: 'Overlapping areas',
      dataType: 'GPString',
      value: 'Overlap',
      choices: ['Overlap', 'Dissolve'],
    },
    ringType: {
      label: 'Area shape for several times or distances',
      dataType: 'GPString',
      value: 'Disks',
      choices: ['Disks', 'Rings'],
    },
  },
  outputs: { driveTimeAreasLayer: 'Areas' },
  async run({ inputLayer, breakValues, breakUnits, travelMode, overlapPolicy, ringType }, workspace) {
    const driveTimeAreasLayer = await createReachableAreas(
      workspace,
      await workspace.read(inputLayer, 'inputLayer'),
      {
        travelMode,
        breaks: breakValues,
        unit: breakUnits,
        mergesAreas: overlapPolicy === 'Dissolve',
        areRings: ringType === 'Rings',
      },
    )
    return { driveTimeAreasLayer }
  },
})
