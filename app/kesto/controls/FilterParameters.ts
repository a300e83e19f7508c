import Control from 'toolkit/Control'
import { type FilteredLayer, filterFieldsOf } from '../filter/FilterFields'
import { comparisonsOf, type FilterObject, type FilterPart } from '../filter/FilterObject'
import FilterUtils from '../filterUtils'
import shared from '../shared/utils'
import { reCreateObject } from '../utils/values'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import _SingleFilterParameter from './_SingleFilterParameter'
import './css/filter.css'

/** Asks for the values that a stored filter leaves open, and returns the where clause with them. */
export default class FilterParameters extends Control {
  declaredClass = 'kesto.controls.FilterParameters'
  url: string | null = null
  layerInfo: FilteredLayer | null = null
  /** A copy, to which the user's values are added. */
  partsObj: FilterObject | null = null
  #utils = new FilterUtils()
  #parameters = new Map<FilterPart, _SingleFilterParameter>()

  constructor(options: WidgetOptions = {}, node?: HTMLElement | string | null) {
    super({ baseClass: 'kesto-filter-parameters' }, node)
    applyWidgetOptions(this, options)
  }

  build(url: string, layerInfo: FilteredLayer, partsObj?: FilterObject | null): void {
    this.clear()
    this.url = url
    this.layerInfo = layerInfo
    this.partsObj = reCreateObject(partsObj ?? null)
    const fields = filterFieldsOf(layerInfo)
    for (const part of comparisonsOf(this.partsObj ?? { parts: [] })) {
      if (!part?.interactiveObj) continue
      const fieldInfo = fields.find(({ name }) => name === part.fieldObj.name)
      const parameter = this.own(new _SingleFilterParameter({ part, fieldInfo, url })).placeAt(this)
      parameter.startup()
      this.#parameters.set(part, parameter)
    }
  }

  /** Returns null if a value is missing or invalid, and moves the focus to its field. */
  getFilterExpr(): string | null {
    if (!this.partsObj) return null
    for (const [part, parameter] of this.#parameters) {
      const valueObj = parameter.getValueObj()
      if (!valueObj) {
        parameter.domNode.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
        return null
      }
      part.valueObj = valueObj
    }
    this.#utils.isHosted = shared.isHostedService(this.url ?? '')
    return this.#utils.getExprByFilterObj(this.partsObj)
  }

  clear(): void {
    for (const parameter of this.#parameters.values()) parameter.destroy()
    this.#parameters.clear()
    this.url = this.layerInfo = this.partsObj = null
  }
}
