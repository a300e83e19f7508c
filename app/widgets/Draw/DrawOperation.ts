import type Graphic from 'corvane/graphic'
import OperationBase from 'corvane/OperationBase'

/** Graphics that came to the drawing together, or left it. */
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
