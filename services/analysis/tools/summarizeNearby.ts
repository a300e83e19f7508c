import { createSeparateBuffers } from '../buffers'
import createReachableAreas from '../createReachableAreas'
import { summaryFields } from '../fields'
import { dimensionOf, metersIn, readDistances } from '../places'
import summarize, { summaryUnits, unitFor } from '../summarize'
import tool, { layer } from '../tool'
import { costUnits, measurementType, straightLine } from '../travel'

export default tool({
  label: 'Summarize Nearby',
  description: 'Summarizes what is within a distance of each location.',
  inputs: {
    sumNearbyLayer: layer('Locations to search from'),
    summaryLayer: layer('Layer to summarize'),
    distances: { label: 'Distances or times', dataType: 'GPMultiValue:GPDouble', value: [1] },
    units: { ...costUnits, value: 'Kilometers' },
    nearType: measurementType,
    ...summaryUnits,
    summaryFields,
  },
  outputs: { resultLayer: 'Areas with summaries' },
  async run({ distances, units, nearType, sumShape, shapeUnits, summaryFields, ...layers }, workspace) {
    const locations = await workspace.read(layers.sumNearbyLayer, 'sumNearbyLayer')
    dimensionOf(locations)
    const features = await workspace.read(layers.summaryLayer, 'summaryLayer')
    const unit = sumShape ? unitFor(features, shapeUnits) : undefined
    const areas =
      nearType === straightLine
        ? await createSeparateBuffers(workspace, locations, readDistances(distances, units), {
            metersPerUnit: metersIn(units),
          })
        : await createReachableAreas(workspace, locations, {
            travelMode: nearType,
            breaks: distances,
            unit: units,
          })
    const name = `${features.name} near ${locations.name}`
    return {
      resultLayer: await summarize(workspace, areas, features, {
        name,
        unit,
        summaryFields,
        keepsEmpty: true,
      }),
    }
  },
})
