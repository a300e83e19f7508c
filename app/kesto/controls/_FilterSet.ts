import { after } from 'toolkit/aspect'
import Control, { controlOf } from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import type { FilterPart, FilterSet } from '../filter/FilterObject'
import fillMatchLine from '../filter/fillMatchLine'
import _SingleFilter, { type FilterEntryOptions } from './_SingleFilter'

export interface FilterSetOptions extends FilterEntryOptions {
  partsObj?: FilterSet
}

const template = `
<div class="kesto-filter-set" role="group" tabindex="-1" aria-label="\${set}">
  <div class="head">
    <div class="match" data-attach-point="matchMsg"></div>
    <button type="button" class="tool kesto-icon-plus" title="\${addToSet}" aria-label="\${addToSet}" data-attach-point="btnAdd"></button>
    <button type="button" class="tool kesto-icon-delete" title="\${removeSet}" aria-label="\${removeSet}" data-attach-point="btnDelete"></button>
  </div>
  <div class="allExpsBox" data-attach-point="allExpsBox"></div>
</div>`

const minExpressions = 2

/** A group of expressions in a filter, with its own choice of "all" or "any". */
export default class _FilterSet extends Control {
  declaredClass = 'kesto.controls._FilterSet'
  allExpsBox = this.attached('allExpsBox')
  allAnySelect = fillMatchLine(this.attached('matchMsg'), kestoNls.filterBuilder.matchMsgSet)
  #options: FilterSetOptions

  constructor(options: FilterSetOptions, node?: HTMLElement | null) {
    super({ template, texts: kestoNls.filterBuilder }, node)
    this.#options = options
    this.listen(this.attached('btnAdd'), 'click', () => this.add().domNode.focus())
    this.listen(this.attached('btnDelete'), 'click', (event) => isSecondClick(event) || this._destroySelf())
    const { partsObj } = options
    if (partsObj) this.allAnySelect.value = partsObj.logicalOperator
    const parts = partsObj?.parts ?? []
    for (let index = 0; index < Math.max(minExpressions, parts.length); index++) this.add(parts[index])
  }

  toJson(): FilterSet | null {
    const parts = this.expressions.map((expression) => expression.toJson())
    if (!parts.length || !parts.every((part) => part !== null)) return null
    return { logicalOperator: this.allAnySelect.value as FilterSet['logicalOperator'], parts }
  }

  showDelteIcon(): void {
    this.attached('btnDelete').hidden = false
  }

  hideDeleteIcon(): void {
    this.attached('btnDelete').hidden = true
  }

  /** Called when the user deletes the set. Owners can attach to it. */
  _destroySelf(): void {
    this.destroy()
  }

  private get expressions(): _SingleFilter[] {
    return [...this.allExpsBox.children].map((node) => controlOf(node) as _SingleFilter)
  }

  private add(part?: FilterPart): _SingleFilter {
    const { partsObj, ...options } = this.#options
    const expression = this.own(new _SingleFilter({ ...options, part })).placeAt(this.allExpsBox)
    expression.startup()
    after(expression, '_destroySelf', () => {
      this.updateDeleteIcons()
      // The button that had the focus is gone.
      if (document.activeElement === document.body) this.attached('btnAdd').focus()
    })
    this.updateDeleteIcons()
    return expression
  }

  private updateDeleteIcons(): void {
    const { expressions } = this
    for (const expression of expressions)
      if (expressions.length > minExpressions) expression.showDelteIcon()
      else expression.hideDeleteIcon()
  }
}
