import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import analysis from '../../../nls/analysis'

let fieldCount = 0

const template = `
<div class="field">
  <div class="head" data-attach-point="head"><label data-attach-point="labelNode"></label></div>
  <div class="inputs" data-attach-point="inputs,containerNode"></div>
  <p class="problem" role="alert" data-attach-point="problemNode"></p>
</div>`

/** A field of a tool's form, which validates its own value. */
export default abstract class Field<Value = unknown> extends Control<{ change: object }> {
  /** Whether the field can be left empty. */
  isOptional = false
  /** The graphics that show the value on the map. */
  readonly graphics: Graphic[] = []
  /** An additional check by the tool, which returns an error message or an empty string. */
  rule: () => string = () => ''
  protected inputs = this.attached('inputs')
  #problemNode = this.attached('problemNode')
  #showsErrors = false

  constructor(readonly label: string) {
    super({ template })
    this.attached('labelNode').textContent = label
    this.#problemNode.id = `corvaneAnalysisProblem${fieldCount++}`
    for (const type of ['input', 'change'])
      this.listen(this.inputs, type, ({ target }) => {
        // Text counts while the user types, but a selection only when it is made.
        if (target instanceof HTMLSelectElement === (type === 'change')) this.reportChange()
      })
  }

  /** The value in the service's format. If it is undefined, the parameter isn't sent. */
  abstract read(): Value | undefined

  /** The parameters that the form sends for this field. */
  getParameters(name: string): Record<string, unknown> {
    return { [name]: this.read() }
  }

  /** The text that stands for this field in the result's name. */
  get title(): string {
    return ''
  }

  /** The error message for the current value, or an empty string. */
  protected getProblem(): string {
    return ''
  }

  /** Removes the value's graphics from the map. */
  clear(): void {}

  /** Puts a link to a topic of the tool's help page beside the label. */
  addHelpLink(topic: string): void {
    const label = substitute({ label: this.label }, analysis.analysisTools.form.help)
    const link = make('button', 'help', { type: 'button', title: label, ariaLabel: label, textContent: '?' })
    link.setAttribute('corvaneHelpTopic', topic)
    this.attached('head').append(link)
  }

  /** Hidden fields are neither checked nor sent. */
  get isShown(): boolean {
    return !this.domNode.hidden
  }

  set isShown(isShown: boolean) {
    this.domNode.hidden = !isShown
  }

  /** Shows an error beside the field until the user has corrected it. */
  reportValidity(): boolean {
    this.#showsErrors = true
    return this.#validate()
  }

  focus(): void {
    const find = (selector: string) => this.inputs.querySelector<HTMLElement>(selector)
    ;(find('[aria-invalid]') ?? find(':is(select, input, button):not(:disabled)'))?.focus()
  }

  protected reportChange(): void {
    if (this.#showsErrors) this.#validate()
    this.emit('change', {})
  }

  #validate(): boolean {
    const problem = this.isShown ? this.getProblem() || this.rule() : ''
    this.#problemNode.textContent = problem
    const invalidInputs = problem ? this.getInvalidInputs() : []
    for (const input of this.inputs.querySelectorAll('input, select'))
      input.ariaInvalid = invalidInputs.includes(input) ? 'true' : null
    return !problem
  }

  /** The inputs to mark as wrong. */
  protected getInvalidInputs(): Element[] {
    return [...this.inputs.querySelectorAll(':is(input, select):not(.unit *)')]
  }

  /** Connects an input with the field's label and error message. */
  protected connectInput<T extends HTMLInputElement | HTMLSelectElement>(input: T): T {
    input.id = `${this.#problemNode.id}Of`
    input.setAttribute('aria-describedby', this.#problemNode.id)
    ;(this.attached('labelNode') as HTMLLabelElement).htmlFor = input.id
    return input
  }

  /** For fields with several inputs, which have their own labels. */
  protected makeGroup(): void {
    this.domNode.role = 'group'
    this.domNode.ariaLabel = this.label
  }
}

export function createSelect(entries: Entries = [], label?: string): HTMLSelectElement {
  const node = make('select', 'toolkit-input')
  if (label) node.ariaLabel = label
  node.append(...createOptions(entries))
  return node
}

export type Entries = (readonly [value: string, label: string])[]

export function createOptions(entries: Entries): HTMLOptionElement[] {
  return entries.map(([value, textContent]) => make('option', '', { value, textContent }))
}
