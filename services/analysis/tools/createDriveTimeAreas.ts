import reachAreas from '../reachAreas'
import { network } from '../rights'
import tool, { layer } from '../tool'
import { costUnits, travelMode } from '../travel'

export default tool({
  label: 'Create Drive-Time Areas',
  description: 'Draws where one gets within some minutes or miles on the streets of the sample town.',
  privileges: [network],
  inputs: {
    inputLayer: layer('Places to start from'),
    breakValues: { label: 'Times or distances', dataType: 'GPMultiValue:GPDouble', value: [5] },
    breakUnits: costUnits,
    travelMode,
    overlapPolicy: {
      label: 'What to do where areas overlap',
      dataType: 'GPString',
      value: 'Overlap',
      choices: ['Overlap', 'Dissolve'],
    },
    ringType: {
      label: 'Whether an area holds those before it',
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
