import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { ReadValues } from '../filter/boxFactories'
import {
  type FilteredLayer,
  type FilterFieldInfo,
  filterFieldsOf,
  listsValues,
  missingField,
} from '../filter/FilterFields'
import type { FilterPart, FilterValue } from '../filter/FilterObject'
import { getOperandKind, type Operator, operatorsByKind } from '../filter/operators'
import ValueInput from '../filter/ValueInput'
import { getRandomString } from '../utils/texts'
import CheckBox from './CheckBox'
import FilteringSelect from './FilteringSelect'

/** The options for every expression and set in a filter. */
export interface FilterEntryOptions {
  /** The URL of the layer, which provides the values of its fields. */
  url: string
  layerInfo: FilteredLayer
  /** Whether values can be left open, to ask the user of the filter for them. */
  enableAskForValues?: boolean
  isHosted?: boolean
  /** Reads the values of a field, instead of requesting them from `url`. */
  readValues?: ReadValues
}

export interface SingleFilterOptions extends FilterEntryOptions {
  part?: FilterPart
}

type Source = NonNullable<FilterValue['type']>

const template = `
<div class="kesto-single-filter" role="group" tabindex="-1" aria-label="\${expression}">
  <div class="field" data-attach-point="fieldNode"></div>
  <select class="kesto-input operator" required aria-label="\${operator}" data-attach-point="operatorsSelect"></select>
  <div class="value" data-attach-point="attributeValueContainer"></div>
  <button type="button" class="tool kesto-icon-delete" title="\${remove}" aria-label="\${remove}" data-attach-point="deleteNode"></button>
  <div class="more">
    <fieldset class="sources" data-attach-point="sourcesNode">
      <legend>\${compareWith}</legend>
      <label><input type="radio" value="value" checked data-attach-point="valueRadio">\${value}</label>
      <label><input type="radio" value="field" data-attach-point="fieldRadio">\${field}</label>
      <label><input type="radio" value="unique" data-attach-point="uniqueRadio">\${unique}</label>
    </fieldset>
    <div data-attach-point="caseNode"></div>
    <div data-attach-point="askNode"></div>
  </div>
  <div class="prompt" data-attach-point="promptSection" hidden>
    <div class="line"><span>\${prompt}</span><div data-attach-point="promptNode"></div></div>
    <div class="line"><span>\${hint}</span><div data-attach-point="hintNode"></div></div>
  </div>
</div>`

/** One expression of a filter, which reads like a sentence: a field, an operator, and a value. */
export default class _SingleFilter extends Control {
  declaredClass = 'kesto.controls._SingleFilter'
  fieldsSelect: FilteringSelect<string>
  operatorsSelect = this.attached<HTMLSelectElement>('operatorsSelect')
  attributeValueContainer = this.attached('attributeValueContainer')
  valueRadio = this.attached<HTMLInputElement>('valueRadio')
  fieldRadio = this.attached<HTMLInputElement>('fieldRadio')
  uniqueRadio = this.attached<HTMLInputElement>('uniqueRadio')
  cbxCaseSensitive: CheckBox
  cbxAskValues: CheckBox
  promptSection = this.attached('promptSection')
  promptTB: ValidationTextBox
  hintTB: ValidationTextBox
  protected options: FilterEntryOptions
  protected fields: FilterFieldInfo[]
  #texts = kestoNls.filterBuilder
  #field: FilterFieldInfo | undefined
  #input?: ValueInput

  constructor(options: SingleFilterOptions, node?: HTMLElement | null) {
    super({ template, texts: kestoNls.filterBuilder }, node)
    this.options = options
    this.fields = filterFieldsOf(options.layerInfo)
    const texts = this.#texts
    this.fieldsSelect = this.own(
      new FilteringSelect<string>(
        {
          label: texts.fieldToCompare,
          entries: this.#fieldEntries,
          required: true,
        },
        this.attached('fieldNode'),
      ),
    )
    const { isHosted, enableAskForValues = false } = options
    this.cbxCaseSensitive = this.own(
      new CheckBox({ text: texts.caseSensitive, status: !isHosted }, this.attached('caseNode')),
    )
    if (isHosted) this.cbxCaseSensitive.domNode.title = texts.notSupportCaseSensitiveTip
    this.cbxAskValues = this.own(new CheckBox({ text: texts.askForValues }, this.attached('askNode')))
    this.cbxAskValues.domNode.hidden = !enableAskForValues
    const makeTextBox = (name: 'prompt' | 'hint') => {
      const boxOptions = { label: texts[name], invalidMessage: texts.needPrompt }
      return this.own(new ValidationTextBox(boxOptions, this.attached(`${name}Node`)))
    }
    this.promptTB = makeTextBox('prompt')
    this.hintTB = makeTextBox('hint')

    const name = `radio_${getRandomString()}`
    for (const radio of this.radios) {
      radio.name = name
      this.listen(radio, 'change', () => this._resetByFieldAndOperation())
    }
    this.own(this.fieldsSelect.on('change', () => this._onFieldsSelectChange()))
    this.listen(this.operatorsSelect, 'change', () => this._resetByFieldAndOperation())
    this.listen(this.attached('deleteNode'), 'click', (event) => isSecondClick(event) || this._destroySelf())
    this.cbxAskValues.onChange = () => this._updatePrompt()
    this.own({ remove: () => this.#input?.destroy() })

    const { part } = options
    if (part?.fieldObj && part.operator && part.valueObj) this._showPart(part)
    else this.startOver()
  }

  /** Starts again with another layer. */
  protected setLayer(options: FilterEntryOptions): void {
    this.options = options
    this.fields = filterFieldsOf(options.layerInfo)
    this.fieldsSelect.entries = this.#fieldEntries
    this.startOver()
  }

  private startOver(): void {
    this.fieldsSelect.setValue(this.fields[0]?.name)
    this._onFieldsSelectChange()
  }

  get #fieldEntries() {
    return this.fields.map(({ name, displayName }) => ({ value: name, label: displayName }))
  }

  /** The expression as a filter stores it, or null if it isn't complete. The page then shows what is missing. */
  toJson(): FilterPart | null {
    if (!this.fieldsSelect.reportValidity() || !this.#field) return null
    if (this.isAsking && !this.promptTB.reportValidity()) return null
    if (!this.operatorsSelect.reportValidity() || !this.#input?.validate()) return null
    const { name, shortType, type } = this.#field
    const { operator } = this
    return {
      fieldObj: { name, label: name, shortType, type },
      operator,
      valueObj: this.getValue(),
      interactiveObj: this.isAsking ? { prompt: this.promptTB.value, hint: this.hintTB.value } : '',
      caseSensitive: getOperandKind(operator) === 'pattern' && this.cbxCaseSensitive.getValue(),
    }
  }

  /** The value or field to compare with. */
  getValue(): FilterValue {
    const { source, isAsking } = this
    const { isValid, ...values } = this.#input?.getValue() ?? {}
    return {
      // If the user will be asked for the value, it can be empty.
      isValid: !!isValid && (isAsking || values.value !== ''),
      type: source,
      ...values,
      ...(source === 'field' && { label: String(values.value) }),
    }
  }

  /** Owners can attach to this. */
  onValueChange(): void {}

  showDelteIcon(): void {
    this.attached('deleteNode').hidden = false
  }

  hideDeleteIcon(): void {
    this.attached('deleteNode').hidden = true
  }

  /** Called when the user deletes the expression. Owners can attach to it. */
  _destroySelf(): void {
    this.destroy()
  }

  /** Fields of different types have different operators. */
  _onFieldsSelectChange(): void {
    const name = this.fieldsSelect.getValue()
    this.selectField(this.fields.find((field) => field.name === name))
    this.valueRadio.checked = true
    this._resetByFieldAndOperation()
  }

  /** Updates the value and the question after the field, the operator, or the source of the value has changed. */
  _resetByFieldAndOperation(part?: FilterPart): void {
    const { operator } = this
    const sources = this.getPossibleSources()
    const requestedSource = part ? (part.valueObj.type ?? 'value') : this.source
    for (const radio of this.radios) {
      const value = radio.value as Source
      radio.disabled = !sources.includes(value)
      radio.checked = value === (sources.includes(requestedSource) ? requestedSource : 'value')
    }
    this.attached('sourcesNode').hidden = sources.length < 2
    this.operatorsSelect.title = this.operatorsSelect.selectedOptions[0]?.text ?? ''
    this.cbxCaseSensitive.domNode.hidden = getOperandKind(operator) !== 'pattern'
    if (part) this.cbxCaseSensitive.setValue(!!part.caseSensitive)

    const previous = this.#input
    this.#input = this.#field && operator ? this.makeInput(this.#field) : undefined
    if (part) this.#input?.setValue(part.valueObj)
    else if (previous) this.#input?.copyValue(previous)
    previous?.destroy()
    this._updatePrompt()
  }

  /** By default, the question is the beginning of the sentence. The user can change it. */
  _updatePrompt(): void {
    const { operator, source } = this
    this.cbxAskValues.setStatus(!!this.#field && source !== 'field' && getOperandKind(operator) !== 'blank')
    const { isAsking } = this
    this.promptSection.hidden = !isAsking
    this.promptTB.required = isAsking
    this.promptTB.value = isAsking ? this.sentenceStart : ''
    this.hintTB.value = ''
    // A date always needs a default value.
    if (this.#input) this.#input.required = !isAsking || this.#field?.shortType === 'date'
  }

  /** Shows a stored expression. A field or code that no longer exists is shown, too, but has to be replaced. */
  _showPart(part: FilterPart): void {
    const { name } = part.fieldObj
    this.fieldsSelect.setValue(name)
    this.selectField(this.fields.find((field) => field.name === name) ?? missingField(part.fieldObj))
    this.operatorsSelect.value = part.operator
    this._resetByFieldAndOperation(part)
    if (part.interactiveObj) {
      const { prompt = '', hint = '' } = part.interactiveObj
      this.cbxAskValues.check()
      this.promptTB.value = prompt
      this.hintTB.value = hint
    }
    if (this.fieldsSelect.reportValidity()) this.#input?.validate()
  }

  private get radios(): HTMLInputElement[] {
    return [this.valueRadio, this.fieldRadio, this.uniqueRadio]
  }

  private get source(): Source {
    return (this.radios.find((radio) => radio.checked)?.value ?? 'value') as Source
  }

  /** Empty if the stored operator doesn't suit the field. */
  private get operator(): Operator | '' {
    return this.#field ? (this.operatorsSelect.value as Operator | '') : ''
  }

  /** The sentence without the value. */
  private get sentenceStart(): string {
    const { operator } = this
    return `${this.#field?.alias} ${operator && this.#texts[operator]}`
  }

  private get isAsking(): boolean {
    const { status, checked } = this.cbxAskValues
    return !!this.options.enableAskForValues && status && checked
  }

  private getPossibleSources(): Source[] {
    const { url, layerInfo } = this.options
    const field = this.#field
    if (!field || !this.fields.includes(field) || getOperandKind(this.operator) !== 'value') return ['value']
    const isListed = field.shortType !== 'date' && listsValues(url, layerInfo)
    return isListed ? ['value', 'field', 'unique'] : ['value', 'field']
  }

  /** Keeps the operator if the new field has it, too. */
  private selectField(field: FilterFieldInfo | undefined): void {
    const { operatorsSelect } = this
    const previous = operatorsSelect.value
    this.#field = field
    const operators = field ? (operatorsByKind[field.shortType] ?? []) : (['none'] as const)
    operatorsSelect.replaceChildren(...operators.map((name) => new Option(this.#texts[name], name)))
    if (operators.some((name) => name === previous)) operatorsSelect.value = previous
  }

  private makeInput(field: FilterFieldInfo): ValueInput {
    const { operator, source, sentenceStart: label } = this
    const { url, readValues } = this.options
    const comparison = { field, fields: this.fields, url, readValues, label, operator, source }
    const input = new ValueInput(comparison, 'building').placeAt(this.attributeValueContainer, 'only')
    input.on('change', () => this.onValueChange())
    return input
  }
}
