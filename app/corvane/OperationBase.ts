export interface OperationOptions {
  label?: string
}

/** An operation that can be undone and redone. Subclasses define how. */
export default class OperationBase {
  readonly declaredClass: string = 'corvane.OperationBase'
  type = 'not implemented'
  /** The operation's name for users. */
  label = 'not implemented'

  constructor({ label }: OperationOptions = {}) {
    if (label) this.label = label
  }

  performUndo(): void {
    console.log('performUndo has not been implemented')
  }

  performRedo(): void {
    console.log('performRedo has not been implemented')
  }
}
