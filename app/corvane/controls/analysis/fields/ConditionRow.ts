import Control from 'toolkit/Control'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import { readNumber } from 'toolkit/numbers'
import type FeatureLayer from '../../../layers/FeatureLayer'
import type Column from '../../../layers/Field'
import kindOf from '../../../layers/fieldKinds'
import analysis from '../../../nls/analysis'
import { titleOf } from '../layerText'
import clauseOf, { comparisonsFor, needsValue } from './clauseOf'
import { optionsOf, select } from './Field'

const texts = analysis.analysisTools.form
const { relations } = texts

/** One condition: a spatial relation to another layer, or a comparison with a value. */
export default class ConditionRow extends Control {
  #operator = select(Object.entries(texts.operators), texts.operator)
  #subject = select([], texts.condition)
  #object = select()
  #value: HTMLInputElement | HTMLSelectElement = make('input')
  /** The element in the row that contains the value's input. */
  #valueBox: HTMLElement = this.#value
  #unit = select(Object.entries(texts.units.lengths), texts.unit)

  #columns: Column[] = []
  #layers: FeatureLayer[] = []

  constructor(takesEither: boolean) {
    super({ template: '<div class="condition"></div>' })
    this.#operator.disabled = !takesEither
    this.domNode.append(this.#operator, this.#subject, this.#object, this.#valueBox, this.#unit)
    this.listen(this.#subject, 'change', () => this.#choose())
    this.listen(this.#object, 'change', () => this.#compare())
  }

  /** Sets the fields and layers to select from. A relation to a layer that is still among them is kept. */
  offer(columns: Column[], layers: FeatureLayer[]): void {
    const { layer } = this
    const relation = this.#subject.value
    this.#columns = columns
    this.#layers = layers
    const groups: [string, (readonly [string, string])[]][] = [
      [texts.places, layers.length ? Object.entries(relations) : []],
      [texts.values, columns.map(({ name, alias }) => [`field ${name}`, alias])],
    ]
    this.#subject.replaceChildren()
    for (const [label, entries] of groups) {
      const group = make('optgroup', '', { label })
      group.append(...optionsOf(entries))
      if (entries.length) this.#subject.append(group)
    }
    if (layer && layers.includes(layer)) {
      this.#subject.value = relation
      this.#listObjects()
      this.#object.value = String(layers.indexOf(layer))
    } else this.#choose()
  }

  /** The first condition has no "and" or "or" before it. */
  set isFirst(isFirst: boolean) {
    this.#operator.hidden = isFirst
  }

  get valueNode(): Element {
    return this.#value
  }

  get layer(): FeatureLayer | undefined {
    return this.#column ? undefined : this.#layers[Number(this.#object.value)]
  }

  get #column(): Column | undefined {
    return this.#columns.find(({ name }) => this.#subject.value === `field ${name}`)
  }

  /** Undefined if the condition is incomplete. The service gets the layer as an index of `layers`. */
  read(layers: FeatureLayer[]): object | undefined {
    const column = this.#column
    const operator = this.#operator.value
    if (column) {
      const where = clauseOf(column, this.#object.value, this.#value.value.trim())
      return where ? { operator, where } : undefined
    }
    const { layer } = this
    if (!layer) return
    const spatialRel = this.#subject.value
    const common = { operator, selectingLayer: layers.indexOf(layer), spatialRel }
    if (!isDistance(spatialRel)) return common
    const distance = readNumber(this.#value.value)
    return distance > 0 ? { ...common, distance, units: this.#unit.value } : undefined
  }

  #choose(): void {
    this.#listObjects()
    this.#takeValue(this.#column)
    this.#compare()
  }

  #listObjects(): void {
    const column = this.#column
    const entries = column
      ? Object.entries(comparisonsFor(column))
      : this.#layers.map((layer, index) => [String(index), titleOf(layer)] as const)
    this.#object.ariaLabel = column ? texts.comparison : texts.layer
    this.#object.replaceChildren(...optionsOf(entries))
  }

  #takeValue(column?: Column): void {
    const { codedValues } = column?.domain ?? {}
    const kind = column ? kindOf(column.type) : 'number'
    const number =
      !codedValues && kind === 'number' && this.own(new NumberBox({ min: column ? undefined : 0 }))
    const value = codedValues
      ? select(codedValues.map(({ code, name }) => [String(code), name]))
      : number
        ? number.inputNode
        : make('input', 'toolkit-input', { type: kind === 'date' ? 'date' : 'text' })
    value.ariaLabel = column ? texts.value : texts.distance
    const box = number ? number.domNode : value
    this.#valueBox.replaceWith(box)
    this.#value = value
    this.#valueBox = box
  }

  #compare(): void {
    const isDistant = !this.#column && isDistance(this.#subject.value)
    this.#unit.hidden = !isDistant
    this.#valueBox.hidden = this.#column ? !needsValue(this.#object.value) : !isDistant
  }
}

function isDistance(relation: string): boolean {
  return /withinDistance$/i.test(relation)
}
