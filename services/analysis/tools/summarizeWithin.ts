import { summaryFields } from '../fields'
import { needAreas } from '../places'
import summarize, { summaryUnits, unitFor } from '../summarize'
import tool, { layer } from '../tool'

export default tool({
  label: 'Summarize Within',
  description:
    'Summarizes the points, the length of lines or the size of areas within each area. Features that are only partly inside are counted in proportion.',
  inputs: {
    sumWithinLayer: layer('Areas'),
    summaryLayer: layer('Layer to summarize'),
    ...summaryUnits,
    summaryFields,
  },
  outputs: { resultLayer: 'Areas with summaries' },
  async run({ sumWithinLayer, summaryLayer, sumShape, shapeUnits, summaryFields }, work) {
    const areas = await work.read(sumWithinLayer, 'sumWithinLayer')
    needAreas(areas)
    const things = await work.read(summaryLayer, 'summaryLayer')
    const unit = sumShape ? unitFor(things, shapeUnits) : undefined
    const name = `${things.name} within ${areas.name}`
    return {
      resultLayer: await summarize(work, areas, things, { name, unit, summaryFields, keepsEmpty: true }),
    }
  },
})
