import Graphic, { type GraphicJSON } from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import {
  getSubmissionKey,
  markUnconfirmed,
  type SubmissionKey,
} from '../../../layers/features/submissionKeys'
import type { LayerWork } from '../../../unsaved/layerWork'
import type StoredFile from '../../../unsaved/StoredFile'
import { copyOf } from '../history/Change'
import PendingEdit from './PendingEdit'

/** An edit in the browser's storage, which another page can save. */
export interface UnsavedEdit extends LayerWork {
  kind: 'edit'
  adds: GraphicJSON[]
  changes: { before?: GraphicJSON; after: GraphicJSON }[]
  deletes: GraphicJSON[]
  /** The keys of the attachments for the first new feature. */
  files: string[]
  /** How to find new features that may have been saved already. Null for those that were never sent. */
  traces?: (SubmissionKey | null)[]
  /** One key for all new features, as stored by an earlier version of the application. */
  lastId?: number
  isBatch?: boolean
  /** Whether the user hasn't submitted the edit yet. */
  isDraft?: boolean
}

/** Null for layers that exist only on this page. */
export function toUnsavedEdit(edit: PendingEdit): Omit<UnsavedEdit, 'user' | 'address'> | null {
  const { layer, adds, changes, seenDeletes, files, isBatch } = edit
  if (!layer.hasService) return null
  return {
    kind: 'edit',
    layer: { id: layer.id },
    adds: adds.map((graphic) => copyOf(graphic).toJson()),
    changes: changes.map(({ expectation, update }) => ({
      before: expectation?.before.toJson(),
      after: update.toJson(),
    })),
    deletes: seenDeletes.map((graphic) => graphic.toJson()),
    files: files.map(({ key }) => key),
    traces: adds.map((graphic) => getSubmissionKey(layer, graphic) ?? null),
    isBatch,
  }
}

export function restoreEdit(unsaved: UnsavedEdit, layer: FeatureLayer, files: StoredFile[]): PendingEdit {
  const { lastId = null, traces = unsaved.adds.map(() => lastId), isBatch } = unsaved
  const [adds, deletes] = [unsaved.adds, unsaved.deletes].map((list) => list.map((json) => new Graphic(json)))
  for (const graphic of deletes!) markUnconfirmed(graphic)
  for (const [index, key] of traces.entries()) if (key !== null) markUnconfirmed(adds![index]!, key)
  return new PendingEdit({
    layer,
    adds,
    deletes,
    files,
    isBatch,
    updates: unsaved.changes.map(({ after }) => new Graphic(after)),
    preUpdates: unsaved.changes.map(({ before }) => (before ? new Graphic(before) : undefined)),
  })
}
