/*
 * Lets the user build one condition of a query, either on a field's value or on the position
 * relative to another layer. The first choice decides which kind it is, and the other inputs are
 * rebuilt or hidden to match. The selects themselves hold the state, so `layer`, `#column` and
 * `read` derive their results from the current selection. `setChoices` has to supply the fields
 * and layers before there is anything to select.
 */
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import { readNumber } from 'toolkit/numbers'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type Column from '../../../layers/Field'
import kindOf from '../../../layers/fieldKinds'
import analysis from '../../../nls/analysis'
import { titleOf } from '../serializeLayer'
import { createOptions, createSelect } from './Field'
import toSqlCondition, { getComparisons, needsValue } from './toSqlCondition'

const texts = analysis.analysisTools.form
const { relations } = texts

/** One condition: a spatial relation to another layer, or a comparison with a value. */
export default class ConditionRow extends Control {
  #operatorSelect = createSelect(Object.entries(texts.operators), texts.operator)
  /**
   * Its value is either the name of a relation or `field ` followed by the name of a field.
   */
  #conditionSelect = createSelect([], texts.condition)
  /**
   * Lists comparisons for a field, but layers, by their index in `#layers`, for a relation.
   */
  #detailSelect = createSelect()
  #valueInput: HTMLInputElement | HTMLSelectElement = make('input')
  /** The element in the row that contains the value's input. */
  #valueContainer: HTMLElement = this.#valueInput
  #unitSelect = createSelect(Object.entries(texts.units.lengths), texts.unit)

  #columns: Column[] = []
  #layers: FeatureLayer[] = []

  constructor(allowsOr: boolean) {
    super({ template: '<div class="condition"></div>' })
    // A disabled select still has a value, so `read` then gives the first operator.
    this.#operatorSelect.disabled = !allowsOr
    this.domNode.append(
      this.#operatorSelect,
      this.#conditionSelect,
      this.#detailSelect,
      this.#valueContainer,
      this.#unitSelect,
    )
    this.listen(this.#conditionSelect, 'change', () => this.#handleConditionChange())
    this.listen(this.#detailSelect, 'change', () => this.#updateVisibility())
  }

  /** Sets the fields and layers to select from. A relation to a layer that is still among them is kept. */
  setChoices(columns: Column[], layers: FeatureLayer[]): void {
    // Must be read before `#layers` and the options are replaced, because the getter looks up the
    // selected index in the current list.
    const { layer } = this
    const relation = this.#conditionSelect.value
    this.#columns = columns
    this.#layers = layers
    const groups: [string, (readonly [string, string])[]][] = [
      [texts.places, layers.length ? Object.entries(relations) : []],
      [texts.values, columns.map(({ name, alias }) => [`field ${name}`, alias])],
    ]
    this.#conditionSelect.replaceChildren()
    for (const [label, entries] of groups) {
      const group = make('optgroup', '', { label })
      group.append(...createOptions(entries))
      // Leaves out a group without entries, so no empty heading appears.
      if (entries.length) this.#conditionSelect.append(group)
    }
    // The index is looked up again, as the layer may have moved: if B was second in A, B and is
    // first in B, C, its option changes from 1 to 0. The value input isn't rebuilt here, so a
    // distance already entered remains.
    if (layer && layers.includes(layer)) {
      this.#conditionSelect.value = relation
      this.#updateDetailOptions()
      this.#detailSelect.value = String(layers.indexOf(layer))
    } else this.#handleConditionChange()
  }

  /** The first condition has no "and" or "or" before it. */
  set isFirst(isFirst: boolean) {
    this.#operatorSelect.hidden = isFirst
  }

  get valueNode(): Element {
    return this.#valueInput
  }

  /**
   * Undefined for a condition on a field, and also while there are no layers.
   */
  get layer(): FeatureLayer | undefined {
    return this.#column ? undefined : this.#layers[Number(this.#detailSelect.value)]
  }

  get #column(): Column | undefined {
    return this.#columns.find(({ name }) => this.#conditionSelect.value === `field ${name}`)
  }

  /** Undefined if the condition is incomplete. The service gets the layer as an index of `layers`. */
  read(layers: FeatureLayer[]): object | undefined {
    const column = this.#column
    const operator = this.#operatorSelect.value
    if (column) {
      const where = toSqlCondition(column, this.#detailSelect.value, this.#valueInput.value.trim())
      return where ? { operator, where } : undefined
    }
    const { layer } = this
    if (!layer) return
    const spatialRel = this.#conditionSelect.value
    const common = { operator, selectingLayer: layers.indexOf(layer), spatialRel }
    if (!isDistanceRelation(spatialRel)) return common
    const distance = readNumber(this.#valueInput.value)
    // A distance of 0 makes the condition incomplete, and so does NaN, because comparing it with 0
    // is false.
    return distance > 0 ? { ...common, distance, units: this.#unitSelect.value } : undefined
  }

  /**
   * Runs in this order because the visibility depends on the comparison that is selected in the
   * new list, and applies to the new value input.
   */
  #handleConditionChange(): void {
    this.#updateDetailOptions()
    this.#createValueInput(this.#column)
    this.#updateVisibility()
  }

  #updateDetailOptions(): void {
    const column = this.#column
    const entries = column
      ? Object.entries(getComparisons(column))
      : this.#layers.map((layer, index) => [String(index), titleOf(layer)] as const)
    this.#detailSelect.ariaLabel = column ? texts.comparison : texts.layer
    this.#detailSelect.replaceChildren(...createOptions(entries))
  }

  /**
   * Chooses the input by the field: a list for coded values, a number box for numbers, and a date
   * or text input for the rest. Without a field it asks for a distance, so the number box gets a
   * minimum of 0.
   */
  #createValueInput(column?: Column): void {
    const { codedValues } = column?.domain ?? {}
    const kind = column ? kindOf(column.type) : 'number'
    const numberBox =
      !codedValues && kind === 'number' && this.own(new NumberBox({ min: column ? undefined : 0 }))
    const input = codedValues
      ? createSelect(codedValues.map(({ code, name }) => [String(code), name]))
      : numberBox
        ? numberBox.inputNode
        : make('input', 'toolkit-input', { type: kind === 'date' ? 'date' : 'text' })
    input.ariaLabel = column ? texts.value : texts.distance
    // A number box wraps its input in another element. The wrapper is what gets replaced and
    // hidden, while the value is read from the input inside.
    const container = numberBox ? numberBox.domNode : input
    this.#valueContainer.replaceWith(container)
    this.#valueInput = input
    this.#valueContainer = container
  }

  #updateVisibility(): void {
    const hasDistance = !this.#column && isDistanceRelation(this.#conditionSelect.value)
    this.#unitSelect.hidden = !hasDistance
    // For a field, the input is hidden if the comparison needs no value; for a relation, it is
    // shown only with a distance.
    this.#valueContainer.hidden = this.#column ? !needsValue(this.#detailSelect.value) : !hasDistance
  }
}

function isDistanceRelation(relation: string): boolean {
  // Looks only at the end of the name and ignores case, so both `withinDistance` and
  // `notWithinDistance` would match.
  return /withinDistance$/i.test(relation)
}
