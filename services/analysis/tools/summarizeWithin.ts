import { summaryFields } from '../fields'
import { requireAreas } from '../places'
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
  async run({ sumWithinLayer, summaryLayer, sumShape, shapeUnits, summaryFields }, workspace) {
    const areas = await workspace.read(sumWithinLayer, 'sumWithinLayer')
    requireAreas(areas)
    const features = await workspace.read(summaryLayer, 'summaryLayer')
    const unit = sumShape ? unitFor(features, shapeUnits) : undefined
    const name = `${features.name} within ${areas.name}`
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
