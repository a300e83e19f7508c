import type UndoManager from '../../../undoManager'
import type FeatureOperation from './FeatureOperation'

/**
 * Undoes or redoes what was saved at once, and waits until that is saved, too. What fails goes back to its place in
 * the history.
 */
export default async function stepHistory(manager: UndoManager, way: 'undo' | 'redo'): Promise<void> {
  const next = () =>
    (way === 'undo' ? manager.peekUndo() : manager.peekRedo()) as FeatureOperation | undefined
  let operation = next()
  const step = operation?.step
  while (operation) {
    manager[way]()
    try {
      await operation.outcome
    } catch (error) {
      manager[way === 'undo' ? 'redo' : 'undo']()
      throw error
    }
    operation = next()
    // Operations of others stand alone.
    if (!step || operation?.step !== step) return
  }
}
