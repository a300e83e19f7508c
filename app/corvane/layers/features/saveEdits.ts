import withTimeout from 'toolkit/withTimeout'
import isSameShape from '../../geometry/isSameShape'
import type Graphic from '../../graphic'
import { isSameUrl } from '../../urlUtils'
import type FeatureEditResult from '../FeatureEditResult'
import type FeatureLayer from '../FeatureLayer'
import deliverEdits from './deliverEdits'
import { type EditOptions, type EditResults, type Edits, readResults, toFailedResults } from './edits'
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
  const copyStates = () =>
    edits.updates.map(({ geometry, attributes }) => ({ geometry, attributes: { ...attributes } }))
  let sent = copyStates()
  const check =
    options?.check &&
    (async () => {
      const stored = await options.check!()
      sent = copyStates()
      return stored
    })
  let results: EditResults
  let failure: Error | undefined
  try {
    const needsService = layer.hasService && Object.values(edits).some((graphics) => graphics.length)
    if (needsService) await layer._identifyUser()
    const response = needsService
      ? await deliverEdits(layer, edits, { ...options, check })
      : saveInPage(layer, edits)
    results = readResults(response, edits, idField)
  } catch (error) {
    failure = error as Error
    results = toFailedResults(edits, idField, failure)
  }

  forEachSaved(edits.adds, results.adds, (graphic, { objectId, globalId }) => {
    // If an earlier response got lost, the layer may have loaded the saved feature as another graphic since.
    const existing = layer.hasService ? layer.getFeature(objectId) : null
    if (existing && existing !== graphic) {
      selection.forget(existing)
      layer.remove(existing)
    }
    graphic.attributes[idField] = objectId
    if (layer.globalIdField && globalId) graphic.attributes[layer.globalIdField] = globalId
    if (layer.hasService) loader.adopt(graphic)
    if (!layer._isSelOnly) layer.add(graphic)
  })
  // If the response got lost, the edits may have been saved.
  let isUnknown = !!failure
  edits.updates.forEach((graphic, index) => {
    const current = layer.getFeature(graphic.attributes[idField] as number) ?? graphic
    const { geometry, attributes } = sent[index]!
    if (results.updates[index]!.success) {
      const savedState = selection.getSaved(current)
      const isChanged = (name: string) =>
        !!savedState && current.attributes[name] !== savedState.attributes[name]
      const isReshaped = !!savedState && !isSameShape(current.geometry, savedState.geometry)
      // Keep values that were changed here: they are as new as those that were sent, or newer.
      const entriesToApply = Object.entries(attributes).filter(([name]) => !isChanged(name))
      current.setAttributes({ ...current.attributes, ...Object.fromEntries(entriesToApply) })
      if (geometry && !isReshaped) current.setGeometry(geometry)
      if (layer.hasService) loader.adopt(current)
      if (savedState) {
        const saved = { ...savedState.attributes, ...attributes }
        selection.setSaved(current, { geometry: geometry ?? savedState.geometry, attributes: saved })
      }
    } else isUnknown = !selection.restore(current) || isUnknown
  })
  forEachSaved(edits.deletes, results.deletes, (graphic) => {
    const id = graphic.attributes[idField] as number
    const current = layer.getFeature(id) ?? graphic
    selection.forget(current)
    if (layer.hasService) loader.forget(id)
    layer.remove(current)
  })
  // Only the service knows the current state of those features.
  if (isUnknown) layer.refresh()
  // Other layers of the map may show the same records.
  for (const other of (layer.hasService && layer.getMap()?.layers) || [])
    if (other !== layer && isSameUrl(other.url, layer.url)) other.refresh()
  for (const { error } of [...results.adds, ...results.updates, ...results.deletes])
    if (error && !failure) console.error(`An edit of "${layer.name}" was not saved: ${error.message}`)

  const storesLocation =
    layer.fields.some(({ type, editable }) => type === 'corvaneFieldTypeDouble' && !editable) &&
    [...edits.adds, ...edits.updates].some(({ geometry }) => geometry?.type === 'point')
  // Wait for the fields in which the service stores a point's location: an open form is updated at the end, and shows
  // them. The next edit waits for this, too.
  if (storesLocation) await withTimeout(3000, readServerValues(layer, results)).catch(() => {})
  layer.onEditsComplete(results.adds, results.updates, results.deletes)
  if (failure) {
    layer.onError(failure)
    throw failure
  }
  if (layer.editFieldsInfo && !storesLocation) void readServerValues(layer, results)
  return results
}

function forEachSaved(
  graphics: Graphic[],
  results: FeatureEditResult[],
  callback: (graphic: Graphic, result: FeatureEditResult) => void,
): void {
  graphics.forEach((graphic, index) => {
    if (results[index]!.success) callback(graphic, results[index]!)
  })
}

/** Edits a feature collection. It has no service, so every edit succeeds. */
function saveInPage(layer: FeatureLayer, { adds, updates, deletes }: Edits) {
  const ids = layer.graphics.map(({ attributes }) => Number(attributes[layer.objectIdField]) || 0)
  let lastId = ids.reduce((max, id) => Math.max(max, id), 0)
  const toResult = ({ attributes }: Graphic) => ({
    objectId: attributes[layer.objectIdField] as number,
    success: true,
  })
  return {
    addResults: adds.map(() => ({ objectId: ++lastId, success: true })),
    updateResults: updates.map(toResult),
    deleteResults: deletes.map(toResult),
  }
}

/**
 * Reads the values that the service sets: who edited a feature and when, and in some fields the location of a point.
 */
async function readServerValues(layer: FeatureLayer, results: EditResults): Promise<void> {
  const { objectIdField } = layer
  if (!layer.hasService) return
  const objectIds = [...results.adds, ...results.updates].flatMap((result) =>
    result.success ? result.objectId : [],
  )
  const fieldNames = layer.fields.filter(({ editable }) => !editable).map(({ name }) => name)
  if (!objectIds.length) return
  try {
    const { features } = await layer.queryFeatures({
      objectIds,
      outFields: fieldNames,
      returnGeometry: false,
    })
    for (const { attributes } of features) {
      const graphic = layer.getFeature(attributes[objectIdField] as number)
      if (graphic) Object.assign(graphic.attributes, attributes)
    }
  } catch (error) {
    console.error(`The values that the service has set in "${layer.name}" can't be loaded.`, error)
  }
}
