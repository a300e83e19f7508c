import { summaryFields } from '../fields'
import { requireAreas, requirePoints } from '../places'
import summarize from '../summarize'
import tool, { layer } from '../tool'

export default tool({
  label: 'Aggregate Points',
  description: 'Counts the points in each area and summarizes their values.',
  inputs: {
    pointLayer: layer('Points'),
    polygonLayer: layer('Areas'),
    keepBoundariesWithNoPoints: { label: 'Keep areas without points', dataType: 'GPBoolean', value: true },
    summaryFields,
  },
  outputs: { aggregatedLayer: 'Areas with point counts' },
  async run({ pointLayer, polygonLayer, keepBoundariesWithNoPoints: keepsEmpty, summaryFields }, workspace) {
    const [points, areas] = [
      await workspace.read(pointLayer, 'pointLayer'),
      await workspace.read(polygonLayer, 'polygonLayer'),
    ]
    requirePoints(points)
    requireAreas(areas)
    const name = `${points.name} in ${areas.name}`
    return { aggregatedLayer: await summarize(workspace, areas, points, { name, summaryFields, keepsEmpty }) }
  },
})
