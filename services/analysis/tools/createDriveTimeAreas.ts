import reachAreas from '../reachAreas'
import { network } from '../rights'
import tool, { layer } from '../tool'
import { costUnits, travelMode } from '../travel'

export default tool({
  label: 'Create Drive-Time Areas',
  description:
    'Creates the areas that can be reached within a travel time or distance along the streets of the sample town.',
  privileges: [network],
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
  async run({ inputLayer, breakValues, breakUnits, travelMode, overlapPolicy, ringType }, work) {
    const driveTimeAreasLayer = await reachAreas(work, await work.read(inputLayer, 'inputLayer'), {
      travelMode,
      breaks: breakValues,
      unit: breakUnits,
      isCommon: overlapPolicy === 'Dissolve',
      areRings: ringType === 'Rings',
    })
    return { driveTimeAreasLayer }
  },
})
