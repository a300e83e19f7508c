import Graphic, { type GraphicJSON } from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { mayHaveArrived, type Trace, traceOf } from '../../../layers/features/arrivals'
import type KeptFile from '../../../unsaved/KeptFile'
import type { LayerWork } from '../../../unsaved/keptLayer'
import { copyOf } from '../history/Change'
import PendingEdit from './PendingEdit'

/** An edit in the browser's storage, which another page can save. */
export interface KeptEdit extends LayerWork {
  kind: 'edit'
  adds: GraphicJSON[]
  changes: { before?: GraphicJSON; after: GraphicJSON }[]
  deletes: GraphicJSON[]
  /** The keys of the attachments for the first new feature. */
  files: string[]
  /** How to find new features that may have been saved already. Null for those that were never sent. */
  traces?: (Trace | null)[]
  /** The same trace for all new features, from an earlier version of the application. */
  lastId?: number
  isBatch?: boolean
  /** Whether the user hasn't submitted the edit yet. */
  isDraft?: boolean
}

/** Null for layers that exist only on this page. */
export function recordOf(edit: PendingEdit): Omit<KeptEdit, 'user' | 'address'> | null {
  const { layer, adds, changes, seenDeletes, files, isBatch } = edit
  if (!layer.isServed) return null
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
    traces: adds.map((graphic) => traceOf(layer, graphic) ?? null),
    isBatch,
  }
}

export function editOf(kept: KeptEdit, layer: FeatureLayer, files: KeptFile[]): PendingEdit {
  const { lastId = null, traces = kept.adds.map(() => lastId), isBatch } = kept
  const [adds, deletes] = [kept.adds, kept.deletes].map((list) => list.map((json) => new Graphic(json)))
  for (const graphic of deletes!) mayHaveArrived(graphic)
  for (const [index, trace] of traces.entries()) if (trace !== null) mayHaveArrived(adds![index]!, trace)
  return new PendingEdit({
    layer,
    adds,
    deletes,
    files,
    isBatch,
    updates: kept.changes.map(({ after }) => new Graphic(after)),
    preUpdates: kept.changes.map(({ before }) => (before ? new Graphic(before) : undefined)),
  })
}
