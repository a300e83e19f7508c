import type Graphic from 'corvane/graphic'
import OperationBase from 'corvane/OperationBase'

/** Undoes and redoes adding or deleting graphics. */
export default class DrawOperation extends OperationBase {
  constructor(
    private put: (graphics: Graphic[], isThere: boolean) => void,
    private graphics: Graphic[],
    private isAdding: boolean,
  ) {
    super()
  }

  override performUndo(): void {
    this.put(this.graphics, !this.isAdding)
  }

  override performRedo(): void {
    this.put(this.graphics, this.isAdding)
  }
}
