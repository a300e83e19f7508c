import readDescription from 'corvane/readDescription'
import { after } from 'toolkit/aspect'
import Control, { controlOf } from 'toolkit/Control'
import showMarkup from 'toolkit/showMarkup'
import type { FilteredLayer } from '../filter/FilterFields'
import { type FilterObject, isFilterSet } from '../filter/FilterObject'
import fillMatchLine from '../filter/fillMatchLine'
import { FilterUtilsMixin } from '../filterUtils'
import shared from '../shared/utils'
import { reCreateObject } from '../utils/values'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import _FilterSet from './_FilterSet'
import _SingleFilter from './_SingleFilter'
import './css/filter.css'

export interface FilterOptions extends WidgetOptions {
  /** HTML to show while there is no expression; it is sanitized. */
  noFilterTip?: string
  /** Whether values can be left open, to ask the user of the filter for them. */
  enableAskForValues?: boolean
}

type Entry = _SingleFilter | _FilterSet

const template = `
<div>
  <div data-attach-point="contentSection">
    <div class="match" data-attach-point="matchMsg"></div>
    <div class="allExpsBox" data-attach-point="allExpsBox"></div>
    <p class="no-filter" data-attach-point="noFilterTipSection">\${noFilterTip}</p>
    <div class="adding">
      <button type="button" class="kesto-state-disabled" disabled data-attach-point="btnAddExp"><span class="kesto-icon kesto-icon-plus kesto-state-disabled" data-attach-point="iconAddExp"></span>\${addExpression}</button>
      <button type="button" class="kesto-state-disabled" disabled data-attach-point="btnAddSet"><span class="kesto-icon kesto-icon-plus kesto-state-disabled" data-attach-point="iconAddSet"></span>\${addSet}</button>
    </div>
  </div>
  <div class="error" role="alert" hidden data-attach-point="errorSection">
    <span class="kesto-icon kesto-icon-error"></span><span data-attach-point="errorTip"></span>
    <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="anewNode">\${anew}</button>
  </div>
</div>`

/** Milliseconds between showing a filter and reporting that it is built. */
const reportDelay = 1500

/**
 * Builds a layer's filter without SQL, from expressions and sets of expressions. Either all or any of them have to be
 * true. The control also has the methods of `FilterUtils`, for the layer that it shows.
 */
export default class Filter extends FilterUtilsMixin(Control) {
  declaredClass = 'kesto.controls.Filter'
  nls = kestoNls.filterBuilder
  url: string | null = null
  expr: string | null = null
  partsObj: FilterObject | null = null
  contentSection = this.attached('contentSection')
  matchMsg = this.attached('matchMsg')
  allAnySelect = fillMatchLine(this.matchMsg, this.nls.matchMsg)
  allExpsBox = this.attached('allExpsBox')
  btnAddExp = this.attached<HTMLButtonElement>('btnAddExp')
  btnAddSet = this.attached<HTMLButtonElement>('btnAddSet')
  noFilterTipSection = this.attached('noFilterTipSection')
  errorSection = this.attached('errorSection')
  errorTip = this.attached('errorTip')
  #options: FilterOptions
  #layerInfo: FilteredLayer | null = null
  #isBuilding = false
  /** Whether the editor shows the whole filter that it was given. */
  #isShown = true

  constructor(options: FilterOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: kestoNls.filterBuilder, baseClass: 'kesto-filter' }, node)
    applyWidgetOptions(this, options)
    this.#options = options
    if (options.noFilterTip) showMarkup(this.noFilterTipSection, options.noFilterTip)
    this.listen(this.btnAddExp, 'click', () => this._onBtnAddExpClick())
    this.listen(this.btnAddSet, 'click', () => this._onBtnAddSetClick())
    this.listen(this.attached('anewNode'), 'click', () => this.startOver())
    this.updateEntries()
  }

  /**
   * Shows a where clause, or an empty filter without one. Requests the layer's description if `layerInfo` is missing.
   */
  buildByExpr(url: string, expr?: string | null, layerInfo?: FilteredLayer | null): Promise<void> {
    return this.build(url, layerInfo, () => {
      this.expr = expr || '1=1'
      return () => this.showClause(this.expr)
    })
  }

  /** Shows a stored filter. */
  buildByFilterObj(url: string, partsObj: FilterObject, layerInfo?: FilteredLayer | null): Promise<void> {
    return this.build(url, layerInfo, () => {
      this.partsObj = partsObj
      return () => {
        if (this._validatePartsObj(partsObj)) return this.showFilter(partsObj)
        return this.fail('cantParseSQL')
      }
    })
  }

  isBuilding(): boolean {
    return this.#isBuilding
  }

  reset(): void {
    if (this.#isBuilding) return
    this.removeAllFilters()
    this.url = this.expr = this.partsObj = this.#layerInfo = null
    this.isHosted = false
    this.#isShown = true
  }

  removeAllFilters(): void {
    for (const entry of this.entries) entry.destroy()
    this.updateEntries()
  }

  /**
   * Returns the filter as configurations store it, or null if something is missing, which is then marked. A filter that
   * isn't shown yet, or can't be, is returned as it was given.
   */
  toJson(): FilterObject | null {
    if (!this.#isShown && !matchesAll(this.expr)) return reCreateObject(this.partsObj)
    const parts = this.entries.map((entry) => entry.toJson())
    if (!parts.every((part) => part !== null)) {
      this.domNode.querySelector<HTMLElement>('[aria-invalid="true"]')?.focus()
      return null
    }
    const logicalOperator = this.allAnySelect.value as FilterObject['logicalOperator']
    const filter: FilterObject = { logicalOperator, parts, expr: '1=1' }
    if (parts.length) filter.expr = this.getExprByFilterObj(filter)
    return filter
  }

  _onBtnAddExpClick(): void {
    this.add(_SingleFilter, {})?.domNode.focus()
  }

  _onBtnAddSetClick(): void {
    this.add(_FilterSet, {})?.domNode.focus()
  }

  /** The expressions and sets in page order. */
  private get entries(): Entry[] {
    const nodes = this.allExpsBox.querySelectorAll(':scope > :is(.kesto-single-filter, .kesto-filter-set)')
    return [...nodes].map((node) => controlOf(node) as Entry)
  }

  /** The promise reports only the first attempt. After a failure, the user can try again. */
  private build(
    url: string,
    layerInfo: FilteredLayer | null | undefined,
    prepare: () => () => boolean,
  ): Promise<void> {
    if (this.#isBuilding) return Promise.reject('Filter is already building.')
    this.reset()
    this.#isBuilding = true
    this.url = url
    this.isHosted = shared.isHostedService(String(url))
    const show = prepare()
    this.#isShown = false
    this.contentSection.hidden = this.errorSection.hidden = true
    const built = new Promise<void>((resolve, reject) => {
      let finish = (isBuilt: boolean) => {
        finish = () => {}
        if (isBuilt) setTimeout(resolve, reportDelay)
        else reject()
      }
      if (!this._isString(url) || this.destroyed) return finish(false)
      const loadLayerInfo = async (signal: AbortSignal) => {
        signal.addEventListener('abort', () => this.destroyed && finish(false))
        if (this._isObject(layerInfo)) return layerInfo
        return readDescription<FilteredLayer>(url, { signal }).catch((error) => {
          // An aborted request isn't a failure: the user is already trying again.
          if (!signal.aborted) finish(false)
          throw error
        })
      }
      const showLayer = (loadedInfo: FilteredLayer) => {
        try {
          this.#isShown = this.openLayer(loadedInfo) && show()
          finish(this.#isShown)
        } catch (error) {
          finish(false)
          throw error
        }
      }
      void this.load(loadLayerInfo, showLayer, this.domNode)
    }).finally(() => (this.#isBuilding = false))
    // The page already shows the error, so don't report an unhandled rejection.
    built.catch(() => {})
    return built
  }

  private openLayer(layerInfo: FilteredLayer): boolean {
    this.removeAllFilters()
    if (!this.setFieldsStoreByFieldInfos([...(layerInfo.fields ?? [])] as never))
      return this.fail('noFilterFields')
    this.#layerInfo = layerInfo
    this.contentSection.hidden = false
    this.errorSection.hidden = true
    for (const button of [this.btnAddExp, this.btnAddSet]) {
      button.disabled = false
      for (const node of [button, ...button.children]) node.classList.remove('kesto-state-disabled')
    }
    return true
  }

  private showClause(clause: unknown): boolean {
    if (!this._isString(clause)) return this.fail('invalidSQL')
    if (matchesAll(clause)) return true
    const filter = this.parseClause(clause)
    return filter ? this.showFilter(filter) : this.fail('cantParseSQL')
  }

  private parseClause(clause: string): FilterObject | null | undefined {
    try {
      return this.getFilterObjByExpr(clause)
    } catch (error) {
      console.error(error)
      return null
    }
  }

  private showFilter({ logicalOperator, parts }: FilterObject): boolean {
    this.allAnySelect.value = logicalOperator
    for (const part of parts) {
      if (!part) continue
      if (isFilterSet(part)) this.add(_FilterSet, { partsObj: part })
      else if (part.fieldObj && part.operator && part.valueObj) this.add(_SingleFilter, { part })
    }
    return true
  }

  private add<E extends Entry, Options>(
    Class: new (options: Options) => E,
    content: Partial<Options>,
  ): E | undefined {
    if (!this.#layerInfo || this.btnAddExp.disabled) return undefined
    const { url, isHosted } = this
    const { enableAskForValues } = this.#options
    const options = { url, layerInfo: this.#layerInfo, enableAskForValues, isHosted, ...content } as Options
    const entry = this.own(new Class(options))
    entry.placeAt(this.allExpsBox)
    entry.startup()
    after(entry as Entry, '_destroySelf', () => {
      this.updateEntries()
      // The button that had the focus is gone.
      if (document.activeElement === document.body) this.btnAddExp.focus()
    })
    this.updateEntries()
    return entry
  }

  /** Updates what depends on the number of entries. "All" or "any" only appears for two or more. */
  private updateEntries(): void {
    const { entries } = this
    this.matchMsg.hidden = entries.length < 2
    this.noFilterTipSection.hidden = entries.length > 0
    for (const [index, { domNode }] of entries.entries()) {
      domNode.classList.toggle('odd-filter', index % 2 === 0)
      domNode.classList.toggle('even-filter', index % 2 === 1)
    }
  }

  /** Replaces a filter that can't be shown with an empty one. Only the user can decide to do that. */
  private startOver(): void {
    this.expr = '1=1'
    this.partsObj = null
    this.#isShown = true
    this.contentSection.hidden = false
    this.errorSection.hidden = true
    this.btnAddExp.focus()
  }

  private fail(key: keyof typeof this.nls.error): false {
    const message = this.nls.error[key]
    this.attached('anewNode').hidden = key === 'noFilterFields'
    console.error(message)
    this.contentSection.hidden = true
    this.errorSection.hidden = false
    this.errorTip.textContent = message
    return false
  }
}

/** Whether a clause matches everything. */
function matchesAll(clause: string | null): boolean {
  return clause?.replace(/\s/g, '') === '1=1'
}
