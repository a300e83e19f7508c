import { withKey } from 'rules/records/keys'
import { abortable } from '../../deferredUtils'
import { narrowExtent } from '../../geometry/commonExtent'
import type Extent from '../../geometry/Extent'
import { load, project } from '../../geometry/projection'
import Graphic from '../../graphic'
import { graphicsExtent } from '../../graphicsUtils'
import SpatialReference from '../../SpatialReference'
import QueryTask from '../../tasks/QueryTask'
import type Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import type DescribedLayer from './DescribedLayer'
import joinConditions from './joinConditions'
import Pages from './Pages'
import queryGraphics from './queryGraphics'
import readPages, { type ReadOptions } from './readPages'

/** The filter and the time with which the map shows a layer's features, as a text that can be compared. */
export function getFilterKey(layer: DescribedLayer): string {
  return JSON.stringify([layer.getDefinitionExpression?.() || null, layer._time])
}

/** Reads all features of a layer that the map shows, or those of them that a query selects. */
export function readShownFeatures(
  layer: DescribedLayer,
  query: Partial<Query> = {},
  options?: ReadOptions,
): Pages<Graphic[]> {
  if (!hasService(layer)) return new Pages(readLocal(layer, query))
  const outFields = withKey(query.outFields, layer._idField)
  const shownQuery = { timeExtent: layer._time, ...query, outFields }
  return readPages(layer.url!, layer._completeQuery(shownQuery), options).map(({ features }) => features)
}

async function* readLocal(layer: DescribedLayer, query: Partial<Query>) {
  yield projectFeatures(await queryLocal(layer, query), query)
  return true
}

/** The number of features that `readShownFeatures` finds. */
export async function countShownFeatures(
  layer: DescribedLayer,
  query: Partial<Query> = {},
  signal?: AbortSignal,
): Promise<number> {
  if (hasService(layer)) return abortable(layer.queryCount({ timeExtent: layer._time, ...query }), signal)
  return (await queryLocal(layer, query)).length
}

/** The extent of the features that the map shows, which may cross the date line. Null if there are none. */
export async function getShownExtent(
  layer: DescribedLayer,
  outSpatialReference: SpatialReference,
  signal?: AbortSignal,
): Promise<Extent | null> {
  const query = { timeExtent: layer._time, outSpatialReference }
  if (hasService(layer) && layer.advancedQueryCapabilities['supportsReturningQueryExtent']) {
    const response = new QueryTask(layer.url!).executeForExtent(layer._completeQuery(query))
    const { extent } = await abortable(response, signal)
    return (
      extent &&
      narrowExtent(extent, async (geometry) => (await countShownFeatures(layer, { geometry }, signal)) > 0)
    )
  }
  const allFeatures: Graphic[] = []
  const fullQuery = { ...query, returnGeometry: true, outFields: [layer._idField || '*'] }
  for await (const features of readShownFeatures(layer, fullQuery, { signal })) allFeatures.push(...features)
  return graphicsExtent(allFeatures)
}

function hasService(layer: DescribedLayer): layer is FeatureLayer {
  return layer.hasService
}

function queryLocal(layer: DescribedLayer, query: Partial<Query>): Promise<Graphic[]> {
  const where = joinConditions(layer.getDefinitionExpression(), query.where)
  return queryGraphics(layer._localFeatures, { timeExtent: layer._time, ...query, where }, layer)
}

/** Converts features to the requested coordinate system, as a service does. The page's own graphics stay unchanged. */
async function projectFeatures(
  features: Graphic[],
  { outSpatialReference }: Partial<Query>,
): Promise<Graphic[]> {
  const source = features.find(({ geometry }) => geometry)?.geometry?.spatialReference
  const target = outSpatialReference && SpatialReference.from(outSpatialReference)
  if (!source || !target || source.equals(target)) return features
  await load(source, target)
  return features.map(
    ({ geometry, attributes }) => new Graphic(geometry && project(geometry, target), null, attributes),
  )
}
