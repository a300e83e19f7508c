import Graphic, { type GraphicJSON } from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import { mayHaveArrived } from '../../../layers/features/deliver'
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
  lastId: number
  isBatch?: boolean
  /** Whoever made it wasn't done. */
  isDraft?: boolean
}

/** Null for what only this page has. */
export function recordOf(edit: PendingEdit): Omit<KeptEdit, 'user' | 'address'> | null {
  const { layer, adds, changes, seenDeletes, files, lastId, isBatch } = edit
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
    lastId,
    isBatch,
  }
}

export function editOf(kept: KeptEdit, layer: FeatureLayer, files: KeptFile[]): PendingEdit {
  const { lastId, isBatch } = kept
  const [adds, deletes] = [kept.adds, kept.deletes].map((list) => list.map((json) => new Graphic(json)))
  for (const graphic of [...adds!, ...deletes!]) mayHaveArrived(graphic, lastId)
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
