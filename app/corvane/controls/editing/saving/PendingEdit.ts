import type Geometry from '../../../geometry/Geometry'
import type Graphic from '../../../graphic'
import FeatureLayer from '../../../layers/FeatureLayer'
import { isUnanswered } from '../../../layers/features/deliver'
import Add from '../Add'
import Cut from '../Cut'
import Delete from '../Delete'
import type FeatureOperation from '../history/FeatureOperation'
import Union from '../Union'
import Update from '../Update'
import type LayerEdit from './LayerEdit'
import PendingChange from './PendingChange'
import refusalIn from './refusalIn'

interface Outcome {
  /** What was saved, for the history. */
  operation?: FeatureOperation
  failure?: Error | null
}

/** What somebody did to the features of one layer, until the service has it. */
export default class PendingEdit {
  readonly layer: FeatureLayer
  adds: Graphic[]
  changes: PendingChange[]
  deletes: Graphic[]
  /** A try that wasn't answered may have arrived all the same. */
  isUnsure = false

  constructor(
    { layer, adds, updates, deletes, preUpdates }: LayerEdit & { layer: FeatureLayer },
    /** What all edits have that were made at once. */
    private step: object,
  ) {
    this.layer = layer
    this.adds = adds ?? []
    this.deletes = deletes ?? []
    this.changes = (updates ?? []).map(
      (graphic, index) => new PendingChange(layer, graphic, preUpdates?.[index]),
    )
  }

  /** The shapes that would be lost if it were given up. */
  get shapes(): Geometry[] {
    return [...this.adds, ...this.changes.map(({ after }) => after)].flatMap(({ geometry }) => geometry ?? [])
  }

  /** What the service doesn't take stays here, to be sent again. */
  async send(): Promise<Outcome> {
    const { layer } = this
    try {
      this.changes = this.changes.filter((change) => change.keepNews())
      const { adds, changes, deletes } = this
      if (!adds.length && !changes.length && !deletes.length) return {}
      const updates = changes.map(({ after }) => after)
      const results = await layer.applyEdits(adds, updates, deletes)
      this.isUnsure = false
      const isSaved = (list: { success: boolean }[]) => (_: unknown, index: number) => !!list[index]?.success
      const operation = this.#take(
        adds.filter(isSaved(results.adds)),
        changes.filter(isSaved(results.updates)),
        deletes.filter(isSaved(results.deletes)),
      )
      return { operation, failure: refusalIn(results) }
    } catch (error) {
      this.isUnsure = isUnanswered(error)
      return { failure: error as Error }
    }
  }

  /** After an edit was given up, what the service really has is shown. */
  async forget(): Promise<void> {
    const { layer } = this
    const selected = layer.getSelectedFeatures()
    const read = (features: Graphic[], method: number) => {
      const objectIds = features.map(({ attributes }) => attributes[layer.objectIdField] as number)
      return layer.selectFeatures({ objectIds }, method)
    }
    try {
      const found = selected.length ? await read(selected, FeatureLayer.SELECTION_ADD) : []
      // What somebody else has deleted goes.
      if (found.length && found.length < selected.length) await read(found, FeatureLayer.SELECTION_NEW)
      else if (found.length < selected.length) layer.clearSelection()
    } catch (error) {
      console.error(error)
    }
    layer.refresh()
  }

  /** Takes out what is saved, as an operation that can be undone. */
  #take(adds: Graphic[], changes: PendingChange[], deletes: Graphic[]): FeatureOperation | undefined {
    const rest = <T>(all: T[], gone: T[]) => all.filter((one) => !gone.includes(one))
    this.adds = rest(this.adds, adds)
    this.changes = rest(this.changes, changes)
    this.deletes = rest(this.deletes, deletes)
    const known = changes.filter(({ before }) => before)
    const states = known.map((change) => change.settle()!)
    const Operation = operationFor(known.length, adds.length, deletes.length)
    return (
      Operation &&
      new Operation({
        featureLayer: this.layer,
        addedGraphics: adds,
        deletedGraphics: deletes,
        preUpdatedGraphics: known.map(({ before }) => before!),
        postUpdatedGraphics: known.map(({ feature }) => feature),
        postUpdatedStates: states,
        step: this.step,
      })
    )
  }
}

function operationFor(changed: number, added: number, deleted: number) {
  if (changed && added) return Cut
  if (changed && deleted) return Union
  if (added) return Add
  if (deleted) return Delete
  return changed ? Update : undefined
}
