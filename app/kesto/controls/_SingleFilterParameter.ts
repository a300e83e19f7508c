import Control from 'toolkit/Control'
import { hasValue } from '../filter/boxFactories'
import type { FilterFieldInfo } from '../filter/FilterFields'
import type { FilterPart, FilterValue } from '../filter/FilterObject'
import ValueInput from '../filter/ValueInput'

export interface SingleFilterParameterOptions {
  /** The expression whose value is asked for. */
  part: FilterPart
  /** Missing if the layer no longer has the field. */
  fieldInfo?: FilterFieldInfo | null
  /** The URL of the layer, which provides the values of its fields. */
  url: string
}

const template = `
<div class="kesto-single-filter-parameter" role="group" aria-label="\${prompt}">
  <div class="prompt">\${prompt}</div>
  <div class="hint" data-attach-point="hintNode">\${hint}</div>
  <div data-attach-point="inputNode"></div>
</div>`

/** Asks for one value of a filter. The default is the stored value. */
export default class _SingleFilterParameter extends Control {
  declaredClass = 'kesto.controls._SingleFilterParameter'
  #part: FilterPart
  #input?: ValueInput

  constructor({ part, fieldInfo, url }: SingleFilterParameterOptions, node?: HTMLElement | null) {
    const { prompt = '', hint = '' } = part.interactiveObj || {}
    super({ template, texts: { prompt, hint } }, node)
    this.#part = part
    this.attached('hintNode').hidden = !hint
    if (fieldInfo) this.showInput(fieldInfo, url)
    else this.showMissingField()
  }

  /** Returns null if there is no valid value, and shows what is wrong. */
  getValueObj(): FilterValue | null {
    if (!this.#input?.validate()) return null
    const { isValid: _, ...values } = this.#input.getValue()
    return { ...values, type: this.#part.valueObj.type, isValid: true }
  }

  private showInput(field: FilterFieldInfo, url: string): void {
    const { operator, valueObj } = this.#part
    const label = this.domNode.ariaLabel || field.alias
    const source = valueObj.type ?? 'value'
    this.#input = this.own(new ValueInput({ field, fields: [], url, label, operator, source }, 'asking'))
    this.#input.placeAt(this.attached('inputNode'))
    const storedValues = [valueObj.value, valueObj.value1, valueObj.value2]
    // Without a stored value, a list starts with its first entry.
    if (storedValues.some(hasValue)) this.#input.setValue(valueObj)
  }

  private showMissingField(): void {
    const { gone } = kestoNls.filterBuilder
    const container = this.attached('inputNode')
    container.className = 'gone'
    container.role = 'alert'
    container.textContent = gone.replace('${field}', () => this.#part.fieldObj.name)
  }
}
