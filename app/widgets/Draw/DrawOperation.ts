import type Graphic from 'corvane/graphic'
import OperationBase from 'corvane/OperationBase'

/** Undoes and redoes adding or deleting graphics. */
export default class DrawOperation extends OperationBase {
  constructor(
    private toggleGraphics: (graphics: Graphic[], isAdded: boolean) => void,
    private graphics: Graphic[],
    private isAdding: boolean,
  ) {
    super()
  }

  override performUndo(): void {
    this.toggleGraphics(this.graphics, !this.isAdding)
  }

  override performRedo(): void {
    this.toggleGraphics(this.graphics, this.isAdding)
  }
}
