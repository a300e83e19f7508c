import { quote } from '../../database/columns'
import { buffersOf, commonBuffers } from '../buffers'
import { numberField } from '../fields'
import { lengthUnits, metresIn, readDistances } from '../places'
import tool, { layer } from '../tool'

export default tool({
  label: 'Create Buffers',
  description: 'Draws the area within one or more distances of points, lines or areas.',
  inputs: {
    inputLayer: layer('Layer to draw around'),
    distances: {
      label: 'Distances',
      dataType: 'GPMultiValue:GPDouble',
      optional: true,
    },
    field: {
      label: 'Field that holds the distance',
      dataType: 'GPString',
      description: 'In the place of distances that are the same for all.',
      optional: true,
    },
    units: { label: 'Units', dataType: 'GPString', value: 'Meters', choices: lengthUnits },
    dissolveType: {
      label: 'Whether areas that overlap become one',
      dataType: 'GPString',
      value: 'None',
      choices: ['None', 'Dissolve'],
    },
    ringType: {
      label: 'Whether a distance holds those before it',
      dataType: 'GPString',
      value: 'Disks',
      choices: ['Disks', 'Rings'],
    },
  },
  outputs: { bufferLayer: 'Buffers' },
  async run({ inputLayer, distances = [], field, units, dissolveType, ringType }, work) {
    const input = await work.read(inputLayer, 'inputLayer')
    const unit = metresIn(units)
    const options = { unit, areRings: ringType === 'Rings' }
    if (field) {
      if (dissolveType === 'Dissolve' || options.areRings)
        work.run.warn('With distances from a field, areas neither become one nor rings.')
      const own = `least(5e6, coalesce(part.${quote(numberField(input, field, 'field').name)}::float8, 0) * ${unit})`
      const bufferLayer = await buffersOf(work, input, own, { unit })
      const missing = input.count - bufferLayer.count
      if (missing)
        work.run.warn(`${missing} of ${input.count} records have no distance above 0, or no place.`)
      return { bufferLayer }
    }
    const metres = readDistances(distances, units)
    const make = dissolveType === 'Dissolve' ? commonBuffers : buffersOf
    return { bufferLayer: await make(work, input, metres, options) }
  },
})
