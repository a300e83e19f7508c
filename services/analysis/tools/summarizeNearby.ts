import { buffersOf } from '../buffers'
import { summaryFields } from '../fields'
import { dimensionOf, metresIn, readDistances } from '../places'
import reachAreas from '../reachAreas'
import summarize, { summaryUnits, unitFor } from '../summarize'
import tool, { layer } from '../tool'
import { costUnits, measurementType, straight } from '../travel'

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
  async run({ distances, units, nearType, sumShape, shapeUnits, summaryFields, ...given }, work) {
    const places = await work.read(given.sumNearbyLayer, 'sumNearbyLayer')
    dimensionOf(places)
    const things = await work.read(given.summaryLayer, 'summaryLayer')
    const unit = sumShape ? unitFor(things, shapeUnits) : undefined
    const areas =
      nearType === straight
        ? await buffersOf(work, places, readDistances(distances, units), { unit: metresIn(units) })
        : await reachAreas(work, places, { travelMode: nearType, breaks: distances, unit: units })
    const name = `${things.name} near ${places.name}`
    return {
      resultLayer: await summarize(work, areas, things, { name, unit, summaryFields, keepsEmpty: true }),
    }
  },
})
