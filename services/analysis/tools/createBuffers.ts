import { quote } from '../../database/columns'
import { createMergedBuffers, createSeparateBuffers } from '../buffers'
import { findNumericField } from '../fields'
import { lengthUnits, metersIn, readDistances } from '../places'
import tool, { layer } from '../tool'

export default tool({
  label: 'Create Buffers',
  description: 'Creates areas within one or more distances of points, lines or areas.',
  inputs: {
    inputLayer: layer('Layer to buffer'),
    distances: {
      label: 'Distances',
      dataType: 'GPMultiValue:GPDouble',
      optional: true,
    },
    field: {
      label: 'Field with the distance',
      dataType: 'GPString',
      description: 'Use this instead of the same distances for all features.',
      optional: true,
    },
    units: { label: 'Units', dataType: 'GPString', value: 'Meters', choices: lengthUnits },
    dissolveType: {
      label: 'Overlapping buffers',
      dataType: 'GPString',
      value: 'None',
      choices: ['None', 'Dissolve'],
    },
    ringType: {
      label: 'Area shape for several distances',
      dataType: 'GPString',
      value: 'Disks',
      choices: ['Disks', 'Rings'],
    },
  },
  outputs: { bufferLayer: 'Buffers' },
  async run({ inputLayer, distances = [], field, units, dissolveType, ringType }, workspace) {
    const input = await workspace.read(inputLayer, 'inputLayer')
    const metersPerUnit = metersIn(units)
    const options = { metersPerUnit, areRings: ringType === 'Rings' }
    if (field) {
      if (dissolveType === 'Dissolve' || options.areRings)
        workspace.run.warn('When distances come from a field, buffers can’t be dissolved or made into rings.')
      const distance = `least(5e6, coalesce(part.${quote(findNumericField(input, field, 'field').name)}::float8, 0) * ${metersPerUnit})`
      const bufferLayer = await createSeparateBuffers(workspace, input, distance, { metersPerUnit })
      const missing = input.count - bufferLayer.count
      if (missing)
        workspace.run.warn(
          `Records without a location or a distance greater than 0: ${missing} of ${input.count}.`,
        )
      return { bufferLayer }
    }
    const meters = readDistances(distances, units)
    const create = dissolveType === 'Dissolve' ? createMergedBuffers : createSeparateBuffers
    return { bufferLayer: await create(workspace, input, meters, options) }
  },
})
