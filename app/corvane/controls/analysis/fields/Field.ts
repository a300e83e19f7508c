import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import analysis from '../../../nls/analysis'

let count = 0

const template = `
<div class="field">
  <div class="head" data-attach-point="head"><label data-attach-point="labelNode"></label></div>
  <div class="inputs" data-attach-point="inputs,containerNode"></div>
  <p class="problem" role="alert" data-attach-point="problemNode"></p>
</div>`

/** A question of a tool's form: it says itself what is wrong with its answer. */
export default abstract class Field<Sent = unknown> extends Control<{ change: object }> {
  /** The tool can do without an answer. */
  isOptional = false
  /** What the map shows of the answer. */
  readonly marks: Graphic[] = []
  /** What else a tool has to say against an answer. */
  rule: () => string = () => ''
  protected inputs = this.attached('inputs')
  #problemNode = this.attached('problemNode')
  #insists = false

  constructor(readonly label: string) {
    super({ template })
    this.attached('labelNode').textContent = label
    this.#problemNode.id = `corvaneAnalysisProblem${count++}`
    for (const type of ['input', 'change'])
      this.listen(this.inputs, type, ({ target }) => {
        // What is typed counts at once, a choice when it is made.
        if (target instanceof HTMLSelectElement === (type === 'change')) this.changed()
      })
  }

  /** As the service takes it; nothing is left out. */
  abstract read(): Sent | undefined

  /** What the form sends for it. */
  parameters(name: string): Record<string, unknown> {
    return { [name]: this.read() }
  }

  /** What the result's name says of it. */
  get title(): string {
    return ''
  }

  /** Why the answer won't do, in a sentence. */
  protected problem(): string {
    return ''
  }

  /** Takes off the map what belongs to the answer. */
  clear(): void {}

  /** Puts a link to a topic of the tool's help page beside the label. */
  offerHelp(topic: string): void {
    const label = substitute({ label: this.label }, analysis.analysisTools.form.help)
    const link = make('button', 'help', { type: 'button', title: label, ariaLabel: label, textContent: '?' })
    link.setAttribute('corvaneHelpTopic', topic)
    this.attached('head').append(link)
  }

  /** Only what plays a part is shown, checked and sent. */
  get isShown(): boolean {
    return !this.domNode.hidden
  }

  set isShown(isShown: boolean) {
    this.domNode.hidden = !isShown
  }

  /** What is wrong stands beside the field until it is put right. */
  reportValidity(): boolean {
    this.#insists = true
    return this.#check()
  }

  focus(): void {
    const first = (selector: string) => this.inputs.querySelector<HTMLElement>(selector)
    ;(first('[aria-invalid]') ?? first(':is(select, input, button):not(:disabled)'))?.focus()
  }

  protected changed(): void {
    if (this.#insists) this.#check()
    this.emit('change', {})
  }

  #check(): boolean {
    const problem = this.isShown ? this.problem() || this.rule() : ''
    this.#problemNode.textContent = problem
    const wrong = problem ? this.wrongInputs() : []
    for (const input of this.inputs.querySelectorAll('input, select'))
      input.ariaInvalid = wrong.includes(input) ? 'true' : null
    return !problem
  }

  /** What is to be put right. */
  protected wrongInputs(): Element[] {
    return [...this.inputs.querySelectorAll(':is(input, select):not(.unit *)')]
  }

  /** The label and what is wrong are told with this input. */
  protected labelled<T extends HTMLInputElement | HTMLSelectElement>(input: T): T {
    input.id = `${this.#problemNode.id}Of`
    input.setAttribute('aria-describedby', this.#problemNode.id)
    ;(this.attached('labelNode') as HTMLLabelElement).htmlFor = input.id
    return input
  }

  /** For several inputs, which have names of their own. */
  protected group(): void {
    this.domNode.role = 'group'
    this.domNode.ariaLabel = this.label
  }
}

export function select(entries: Entries = [], label?: string): HTMLSelectElement {
  const node = make('select', 'toolkit-input')
  if (label) node.ariaLabel = label
  node.append(...optionsOf(entries))
  return node
}

export type Entries = (readonly [value: string, label: string])[]

export function optionsOf(entries: Entries): HTMLOptionElement[] {
  return entries.map(([value, textContent]) => make('option', '', { value, textContent }))
}
