import Graphic, { type Attributes } from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import withOwnNames from 'corvane/layers/withOwnNames'
import type LayerSyncDetails from './layerSyncDetails'

/** Features in one request. */
const most = 300

export function requestsFor(count: number): number {
  return Math.ceil(count / most)
}

/**
 * Writes values to features of a layer, one request after the other, and tells of those that are saved. Only these
 * values are sent: what others have changed in the meantime stays. After a request without an answer none follows.
 */
export default async function saveValues(
  layer: FeatureLayer,
  features: Graphic[],
  values: Attributes,
  tracker: LayerSyncDetails,
  saved: (features: Graphic[]) => void,
): Promise<void> {
  const { objectIdField: idField, fields } = layer
  const { attributes: own } = withOwnNames({ attributes: values }, fields)
  for (let start = 0; start < features.length; start += most) {
    const chunk = features.slice(start, start + most)
    const updates = chunk.map(
      ({ attributes }) => new Graphic(null, null, { ...own, [idField]: attributes[idField] }),
    )
    const options = { rollbackOnFailure: false }
    const request = layer.applyEdits(null, updates, null, null, undefined, options)
    const results = request.then((answer) => {
      saved(chunk.filter((_, index) => answer.updates[index]!.success))
      return answer
    })
    tracker.addDeferred(results)
    try {
      await results
    } catch {
      return
    }
  }
}
