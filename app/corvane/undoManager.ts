import Evented from 'toolkit/Evented'
import type OperationBase from './OperationBase'

export interface UndoManagerOptions {
  /** The maximum number of operations to remember. 0 means the default of 10, and a negative number no limit. */
  maxOperations?: number
}

interface UndoEvents {
  add: object
  undo: object
  redo: object
  /** The operations that can be undone or redone may have changed. */
  change: object
}

/** Stores operations, the oldest first, and which of them were undone. */
export default class UndoManager extends Evented<UndoEvents> {
  readonly declaredClass = 'corvane.UndoManager'
  maxOperations = 10
  /** How many of the operations are done. Those after them were undone. */
  position = 0
  length = 0
  canUndo = false
  canRedo = false
  _historyStack: OperationBase[] = []

  onAdd = this.hook('add')
  onUndo = this.hook('undo')
  onRedo = this.hook('redo')
  onChange = this.hook('change')

  constructor({ maxOperations }: UndoManagerOptions = {}) {
    super()
    if (maxOperations) this.maxOperations = maxOperations
  }

  /** Adds an operation. Operations that were undone before can no longer be redone. */
  add(operation: OperationBase): void {
    const { _historyStack: stack, maxOperations } = this
    while (maxOperations > 0 && stack.length >= maxOperations) {
      stack.shift()
      if (this.position) this.position--
    }
    stack.splice(this.position++, 0, operation)
    this.clearRedo()
    this.onAdd()
    this.#refresh()
  }

  /** Returns null if there is nothing to undo. */
  undo(): null | undefined {
    const operation = this.peekUndo()
    if (!operation) return null
    this.position--
    operation.performUndo()
    this.onUndo()
    this.#refresh()
    return
  }

  /** Returns null if there is nothing to redo. */
  redo(): null | undefined {
    const operation = this.peekRedo()
    if (!operation) return null
    this.position++
    operation.performRedo()
    this.onRedo()
    this.#refresh()
    return
  }

  clearUndo(): void {
    this._historyStack.splice(0, this.position)
    this.position = 0
    this.#refresh()
  }

  clearRedo(): void {
    this._historyStack.splice(this.position)
    this.#refresh()
  }

  peekUndo(): OperationBase | undefined {
    return this._historyStack[this.position - 1]
  }

  peekRedo(): OperationBase | undefined {
    return this._historyStack[this.position]
  }

  get(index: number): OperationBase | undefined {
    return this._historyStack[index]
  }

  remove(index: number): void {
    if (!this._historyStack.length) return
    this._historyStack.splice(index, 1)
    if (index < this.position) this.position--
    this.#refresh()
  }

  destroy(): void {
    this._historyStack = []
  }

  #refresh(): void {
    this.length = this._historyStack.length
    this.canUndo = this.position > 0
    this.canRedo = this.position < this.length
    this.onChange()
  }
}
