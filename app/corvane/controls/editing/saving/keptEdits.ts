import Graphic, { type GraphicJSON } from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { mayHaveArrived, type Trace, traceOf } from '../../../layers/features/arrivals'
import type KeptFile from '../../../unsaved/KeptFile'
import type { LayerWork } from '../../../unsaved/keptLayer'
import { copyOf } from '../history/Change'
import PendingEdit from './PendingEdit'

/** An edit that can be saved from another page. */
export interface KeptEdit extends LayerWork {
  kind: 'edit'
  adds: GraphicJSON[]
  changes: { before?: GraphicJSON; after: GraphicJSON }[]
  deletes: GraphicJSON[]
  /** The keys of what the first new feature gets. */
  files: string[]
  /** By what those are found that are to be added; null for what was never sent. */
  traces?: (Trace | null)[]
  /** The same for all, from an earlier version. */
  lastId?: number
  isBatch?: boolean
  /** Whoever made it wasn't done. */
  isDraft?: boolean
}

/** Null for what only this page has. */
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
