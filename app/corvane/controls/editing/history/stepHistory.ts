import type UndoManager from '../../../undoManager'
import { changedText } from '../saving/PendingEdit'
import type FeatureOperation from './FeatureOperation'
import { ChangedMeanwhile } from './FeatureOperation'

/** Someone else has changed what an undo or redo would overwrite. */
export class ChangedByOthers extends Error {}

/**
 * Undoes or redoes everything that was saved together, and waits until the result is saved, too. If that fails, the
 * operation returns to its place in the history, unless it can never succeed. Without `isSure`, this doesn't overwrite
 * anything that someone else has changed since.
 */
export default async function stepHistory(
  manager: UndoManager,
  way: 'undo' | 'redo',
  isSure = false,
): Promise<void> {
  const next = () =>
    (way === 'undo' ? manager.peekUndo() : manager.peekRedo()) as FeatureOperation | undefined
  let operation = next()
  const step = operation?.step
  if (!isSure) {
    const names = await findOthers(manager, way, operation)
    if (names.length) throw new ChangedByOthers(changedText(names, !!operation?.onlyDeletes?.(way)))
  }
  while (operation) {
    manager[way]()
    try {
      await operation.outcome
    } catch (error) {
      const isAskedAgain = error instanceof ChangedMeanwhile
      // Remove an operation that can never succeed, so that earlier steps can be undone.
      if (operation.isLost && !isAskedAgain)
        manager.remove(way === 'undo' ? manager.position : manager.position - 1)
      else manager[way === 'undo' ? 'redo' : 'undo']()
      if (isAskedAgain) return stepHistory(manager, way)
      throw error
    }
    operation = next()
    // Operations of other code have no `step`, so they are undone one at a time.
    if (!step || operation?.step !== step) return
  }
}

/** What others have changed in everything that is undone or redone together. */
async function findOthers(
  manager: UndoManager,
  way: 'undo' | 'redo',
  first?: FeatureOperation,
): Promise<string[]> {
  const { position, _historyStack: all } = manager
  const next = (way === 'undo' ? all.slice(0, position).reverse() : all.slice(position)) as FeatureOperation[]
  const end = next.findIndex(
    (operation) => operation !== first && (!first?.step || operation.step !== first.step),
  )
  const together = end < 0 ? next : next.slice(0, end)
  // Operations of other code may not have this method.
  const found = await Promise.all(together.map((operation) => operation.findOthers?.(way) ?? []))
  return [...new Set(found.flat())]
}
