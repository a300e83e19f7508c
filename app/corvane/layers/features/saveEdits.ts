import withTimeout from 'toolkit/withTimeout'
import isSameShape from '../../geometry/isSameShape'
import type Graphic from '../../graphic'
import { isSameAddress } from '../../urlUtils'
import type FeatureEditResult from '../FeatureEditResult'
import type FeatureLayer from '../FeatureLayer'
import deliver from './deliver'
import { allFailed, type EditOptions, type EditResults, type Edits, readResults } from './edits'
import type Selection from './Selection'
import type ViewLoader from './ViewLoader'

/** Saves edits, and updates the layer to show exactly what was saved. */
export default async function saveEdits(
  layer: FeatureLayer,
  edits: Edits,
  loader: ViewLoader,
  selection: Selection,
  options?: EditOptions,
): Promise<EditResults> {
  const idField = layer.objectIdField
  // The graphics may be edited or reloaded before the response arrives.
  const statesNow = () =>
    edits.updates.map(({ geometry, attributes }) => ({ geometry, attributes: { ...attributes } }))
  let sent = statesNow()
  const check =
    options?.check &&
    (async () => {
      const stored = await options.check!()
      sent = statesNow()
      return stored
    })
  let results: EditResults
  let failure: Error | undefined
  try {
    const isAsked = layer.isServed && Object.values(edits).some((graphics) => graphics.length)
    if (isAsked) await layer._introduceUser()
    const answer = isAsked ? await deliver(layer, edits, { ...options, check }) : inPage(layer, edits)
    results = readResults(answer, edits, idField)
  } catch (error) {
    failure = error as Error
    results = allFailed(edits, idField, failure)
  }

  each(edits.adds, results.adds, (graphic, { objectId, globalId }) => {
    // If an earlier response got lost, the layer may have loaded the saved feature as another graphic since.
    const other = layer.isServed ? layer.getFeature(objectId) : null
    if (other && other !== graphic) {
      selection.forget(other)
      layer.remove(other)
    }
    graphic.attributes[idField] = objectId
    if (layer.globalIdField && globalId) graphic.attributes[layer.globalIdField] = globalId
    if (layer.isServed) loader.adopt(graphic)
    if (!layer._isSelOnly) layer.add(graphic)
  })
  // If the response got lost, the edits may have been saved.
  let isUnknown = !!failure
  edits.updates.forEach((graphic, index) => {
    const own = layer.getFeature(graphic.attributes[idField] as number) ?? graphic
    const { geometry, attributes } = sent[index]!
    if (results.updates[index]!.success) {
      const before = selection.savedOf(own)
      const isChanged = (name: string) => !!before && own.attributes[name] !== before.attributes[name]
      const isReshaped = !!before && !isSameShape(own.geometry, before.geometry)
      // Keep values that were changed here: they are as new as those that were sent, or newer.
      const changed = Object.entries(attributes).filter(([name]) => !isChanged(name))
      own.setAttributes({ ...own.attributes, ...Object.fromEntries(changed) })
      if (geometry && !isReshaped) own.setGeometry(geometry)
      if (layer.isServed) loader.adopt(own)
      if (before) {
        const saved = { ...before.attributes, ...attributes }
        selection.remember(own, { geometry: geometry ?? before.geometry, attributes: saved })
      }
    } else isUnknown = !selection.restore(own) || isUnknown
  })
  each(edits.deletes, results.deletes, (graphic) => {
    const id = graphic.attributes[idField] as number
    const own = layer.getFeature(id) ?? graphic
    selection.forget(own)
    if (layer.isServed) loader.forget(id)
    layer.remove(own)
  })
  // Only the service knows the current state of those features.
  if (isUnknown) layer.refresh()
  // Other layers of the map may show the same records.
  for (const other of (layer.isServed && layer.getMap()?.layers) || [])
    if (other !== layer && isSameAddress(other.url, layer.url)) other.refresh()
  for (const { error } of [...results.adds, ...results.updates, ...results.deletes])
    if (error && !failure) console.error(`An edit of "${layer.name}" was not saved: ${error.message}`)

  const isPlaced =
    layer.fields.some(({ type, editable }) => type === 'corvaneFieldTypeDouble' && !editable) &&
    [...edits.adds, ...edits.updates].some(({ geometry }) => geometry?.type === 'point')
  // Wait for the fields in which the service stores a point's location: an open form is updated at the end, and shows
  // them. The next edit waits for this, too.
  if (isPlaced) await withTimeout(3000, readTracked(layer, results)).catch(() => {})
  layer.onEditsComplete(results.adds, results.updates, results.deletes)
  if (failure) {
    layer.onError(failure)
    throw failure
  }
  if (layer.editFieldsInfo && !isPlaced) void readTracked(layer, results)
  return results
}

function each(
  graphics: Graphic[],
  results: FeatureEditResult[],
  act: (graphic: Graphic, result: FeatureEditResult) => void,
): void {
  graphics.forEach((graphic, index) => {
    if (results[index]!.success) act(graphic, results[index]!)
  })
}

/** Edits a feature collection. It has no service, so every edit succeeds. */
function inPage(layer: FeatureLayer, { adds, updates, deletes }: Edits) {
  const ids = layer.graphics.map(({ attributes }) => Number(attributes[layer.objectIdField]) || 0)
  let last = ids.reduce((most, id) => Math.max(most, id), 0)
  const done = ({ attributes }: Graphic) => ({
    objectId: attributes[layer.objectIdField] as number,
    success: true,
  })
  return {
    addResults: adds.map(() => ({ objectId: ++last, success: true })),
    updateResults: updates.map(done),
    deleteResults: deletes.map(done),
  }
}

/**
 * Reads the values that the service sets: who edited a feature and when, and in some fields the location of a point.
 */
async function readTracked(layer: FeatureLayer, results: EditResults): Promise<void> {
  const { objectIdField } = layer
  if (!layer.isServed) return
  const objectIds = [...results.adds, ...results.updates].flatMap((result) =>
    result.success ? result.objectId : [],
  )
  const tracked = layer.fields.filter(({ editable }) => !editable).map(({ name }) => name)
  if (!objectIds.length) return
  try {
    const { features } = await layer.queryFeatures({
      objectIds,
      outFields: tracked,
      returnGeometry: false,
    })
    for (const { attributes } of features) {
      const own = layer.getFeature(attributes[objectIdField] as number)
      if (own) Object.assign(own.attributes, attributes)
    }
  } catch (error) {
    console.error(`The values that the service has set in "${layer.name}" can't be loaded.`, error)
  }
}
