import { summaryFields } from '../fields'
import { needAreas } from '../places'
import summarize, { summaryUnits, unitFor } from '../summarize'
import tool, { layer } from '../tool'

export default tool({
  label: 'Summarize Within',
  description:
    'Tells how many points, how long lines or how large areas lie within each area. Of what lies there only in part, that part counts.',
  inputs: {
    sumWithinLayer: layer('Areas'),
    summaryLayer: layer('What to summarize'),
    ...summaryUnits,
    summaryFields,
  },
  outputs: { resultLayer: 'Areas with what lies within' },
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
