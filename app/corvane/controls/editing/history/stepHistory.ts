import type UndoManager from '../../../undoManager'
import { getConflictText } from '../saving/PendingEdit'
import type FeatureOperation from './FeatureOperation'
import { ConcurrentChangeError } from './FeatureOperation'

/** Someone else has changed what an undo or redo would overwrite. */
export class ConflictError extends Error {}

/**
 * Undoes or redoes everything that was saved together, and waits until the result is saved, too. If that fails, the
 * operation returns to its position in the history, unless it can never succeed. Without `isConfirmed`, this doesn't
 * overwrite anything that someone else has changed since.
 */
export default async function stepHistory(
  manager: UndoManager,
  direction: 'undo' | 'redo',
  isConfirmed = false,
): Promise<void> {
  const peekNext = () =>
    (direction === 'undo' ? manager.peekUndo() : manager.peekRedo()) as FeatureOperation | undefined
  let operation = peekNext()
  const step = operation?.step
  if (!isConfirmed) {
    const names = await findConflicts(manager, direction, operation)
    if (names.length) throw new ConflictError(getConflictText(names, !!operation?.onlyDeletes?.(direction)))
  }
  while (operation) {
    manager[direction]()
    try {
      await operation.outcome
    } catch (error) {
      const hasNewConflict = error instanceof ConcurrentChangeError
      // Remove an operation that can never succeed, so that earlier steps can be undone.
      if (operation.isObsolete && !hasNewConflict)
        manager.remove(direction === 'undo' ? manager.position : manager.position - 1)
      else manager[direction === 'undo' ? 'redo' : 'undo']()
      if (hasNewConflict) return stepHistory(manager, direction)
      throw error
    }
    operation = peekNext()
    // Operations of other code have no `step`, so they are undone one at a time.
    if (!step || operation?.step !== step) return
  }
}

/** What others have changed in everything that is undone or redone together. */
async function findConflicts(
  manager: UndoManager,
  direction: 'undo' | 'redo',
  first?: FeatureOperation,
): Promise<string[]> {
  const { position, _historyStack: history } = manager
  const nextOperations = (
    direction === 'undo' ? history.slice(0, position).reverse() : history.slice(position)
  ) as FeatureOperation[]
  const end = nextOperations.findIndex(
    (operation) => operation !== first && (!first?.step || operation.step !== first.step),
  )
  const operations = end < 0 ? nextOperations : nextOperations.slice(0, end)
  // Operations of other code may not have this method.
  const conflicts = await Promise.all(
    operations.map((operation) => operation.findConflicts?.(direction) ?? []),
  )
  return [...new Set(conflicts.flat())]
}
