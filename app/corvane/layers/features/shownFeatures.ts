import { withKey } from 'rules/records/keys'
import { abortable } from '../../deferredUtils'
import { narrowed } from '../../geometry/commonExtent'
import type Extent from '../../geometry/Extent'
import { load, project } from '../../geometry/projection'
import Graphic from '../../graphic'
import { graphicsExtent } from '../../graphicsUtils'
import SpatialReference from '../../SpatialReference'
import QueryTask from '../../tasks/QueryTask'
import type Query from '../../tasks/query'
import type FeatureLayer from '../FeatureLayer'
import type DescribedLayer from './DescribedLayer'
import findInPage from './findInPage'
import joinConditions from './joinConditions'
import Pages from './Pages'
import readPages, { type Reading } from './readPages'

/** The filter and the time with which the map shows a layer's features, as a text that can be compared. */
export function conditionOf(layer: DescribedLayer): string {
  return JSON.stringify([layer.getDefinitionExpression?.() || null, layer._time])
}

/** Reads all features of a layer that the map shows, or those of them that a query selects. */
export function readShown(
  layer: DescribedLayer,
  query: Partial<Query> = {},
  reading?: Reading,
): Pages<Graphic[]> {
  if (!isServed(layer)) return new Pages(readHeld(layer, query))
  const outFields = withKey(query.outFields, layer._ownKey)
  const asked = { timeExtent: layer._time, ...query, outFields }
  return readPages(layer.url!, layer._complete(asked), reading).as(({ features }) => features)
}

async function* readHeld(layer: DescribedLayer, query: Partial<Query>) {
  yield inSystem(await find(layer, query), query)
  return true
}

/** The number of features that `readShown` finds. */
export async function countShown(
  layer: DescribedLayer,
  query: Partial<Query> = {},
  signal?: AbortSignal,
): Promise<number> {
  if (isServed(layer)) return abortable(layer.queryCount({ timeExtent: layer._time, ...query }), signal)
  return (await find(layer, query)).length
}

/** The extent of the features that the map shows, which may cross the date line. Null if there are none. */
export async function extentShown(
  layer: DescribedLayer,
  outSpatialReference: SpatialReference,
  signal?: AbortSignal,
): Promise<Extent | null> {
  const query = { timeExtent: layer._time, outSpatialReference }
  if (isServed(layer) && layer.advancedQueryCapabilities['supportsReturningQueryExtent']) {
    const asked = new QueryTask(layer.url!).executeForExtent(layer._complete(query))
    const { extent } = await abortable(asked, signal)
    return extent && narrowed(extent, async (geometry) => (await countShown(layer, { geometry }, signal)) > 0)
  }
  const all: Graphic[] = []
  const wanted = { ...query, returnGeometry: true, outFields: [layer._ownKey || '*'] }
  for await (const features of readShown(layer, wanted, { signal })) all.push(...features)
  return graphicsExtent(all)
}

function isServed(layer: DescribedLayer): layer is FeatureLayer {
  return layer.isServed
}

function find(layer: DescribedLayer, query: Partial<Query>): Promise<Graphic[]> {
  const where = joinConditions(layer.getDefinitionExpression(), query.where)
  return findInPage(layer._held, { timeExtent: layer._time, ...query, where }, layer)
}

/** Converts features to the requested coordinate system, as a service does. The page's own graphics stay unchanged. */
async function inSystem(features: Graphic[], { outSpatialReference }: Partial<Query>): Promise<Graphic[]> {
  const own = features.find(({ geometry }) => geometry)?.geometry?.spatialReference
  const wanted = outSpatialReference && SpatialReference.from(outSpatialReference)
  if (!own || !wanted || own.equals(wanted)) return features
  await load(own, wanted)
  return features.map(
    ({ geometry, attributes }) => new Graphic(geometry && project(geometry, wanted), null, attributes),
  )
}
