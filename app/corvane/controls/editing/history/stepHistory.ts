import type UndoManager from '../../../undoManager'
import { changedText } from '../saving/PendingEdit'
import type FeatureOperation from './FeatureOperation'
import { ChangedMeanwhile } from './FeatureOperation'

/** Somebody else has changed what would be replaced. */
export class ChangedByOthers extends Error {}

/**
 * Undoes or redoes what was saved at once, and waits until that is saved, too. What fails goes back to its place in
 * the history, unless it can't be done any more. Unless the user is sure, what somebody else has changed since isn't
 * replaced.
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
      // Earlier steps don't wait for it.
      if (operation.isLost && !isAskedAgain)
        manager.remove(way === 'undo' ? manager.position : manager.position - 1)
      else manager[way === 'undo' ? 'redo' : 'undo']()
      if (isAskedAgain) return stepHistory(manager, way)
      throw error
    }
    operation = next()
    // Operations of others stand alone.
    if (!step || operation?.step !== step) return
  }
}

/** In all that goes in one step. */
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
  // Operations of others don't tell.
  const found = await Promise.all(together.map((operation) => operation.findOthers?.(way) ?? []))
  return [...new Set(found.flat())]
}
