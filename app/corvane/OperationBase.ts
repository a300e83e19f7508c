export interface OperationOptions {
  label?: string
}

/** Something that can be undone and redone; subclasses say how. */
export default class OperationBase {
  readonly declaredClass: string = 'corvane.OperationBase'
  type = 'not implemented'
  /** What it is called where people see it. */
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
