import type Graphic from 'corvane/graphic'
import findInPage from 'corvane/layers/features/findInPage'
import type CorvaneMap from 'corvane/map'
import QueryTask from 'corvane/tasks/QueryTask'
import Query from 'corvane/tasks/query'
import { conditionOf, type Source } from './findSource'

/** How many of a layer's features lie in what the map shows. */
export default async function countFeatures(
  source: Source,
  map: CorvaneMap,
  signal: AbortSignal,
): Promise<number> {
  const where = conditionOf(source)
  if ('url' in source) {
    const query = new Query({ where: where ?? '1=1', geometry: map.extent })
    const asked = new QueryTask(source.url).executeForCount(query)
    signal.addEventListener('abort', () => asked.cancel(), { once: true })
    return asked
  }
  const { layer } = source
  const graphics = source.type === 'StreamLayer' ? source.layer.getLatestObservations() : layer.graphics
  const found = new Set<Graphic>()
  for (const geometry of map.extent.normalize())
    for (const graphic of await findInPage(graphics, { where, geometry }, layer)) found.add(graphic)
  return found.size
}
