import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import Popup, { okAndCancel } from 'kesto/controls/Popup'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type texts from './nls/strings.json'
import SortFields, { parseSortEntry } from './SortFields'

const template = `
<div class="line">
  <span>\${resultItemSorting}</span>
  <div class="order" data-attach-point="orderNode"></div>
  <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="btnSort">\${setSortingFields}</button>
</div>`

/**
 * The sort order of the results, with a dialog to change it. Hidden unless the layer supports both sorting and paging.
 */
export default class SortOrder extends Control {
  private orderByFields: string[] = []

  constructor(
    private nls: typeof texts,
    private getLayer: () => LayerDefinitionJSON,
    node: HTMLElement,
  ) {
    super({ template, texts: nls }, node)
    this.listen(this.attached('btnSort'), 'click', () => this.openDialog())
  }

  getValue(): string[] {
    return canSort(this.getLayer()) ? this.orderByFields : []
  }

  setValue(entries: string[] = []): void {
    const parsed = entries.map(parseSortEntry)
    this.orderByFields = parsed.map(({ name, direction }) => `${name} ${direction}`)
    this.domNode.hidden = !canSort(this.getLayer())
    const { unsorted, ascending, descending } = this.nls
    const parts = parsed.flatMap(({ name, direction }, index) => {
      const isAscending = direction === 'ASC'
      const arrow = make('span', `sort-arrow ${isAscending ? 'asc' : 'desc'}`, { role: 'img' })
      arrow.ariaLabel = isAscending ? ascending : descending
      return [index ? ', ' : '', name, arrow]
    })
    this.attached('orderNode').replaceChildren(...(parts.length ? parts : [unsorted]))
  }

  private openDialog(): void {
    const { nls } = this
    const content = new SortFields(nls, this.getLayer().fields ?? [], this.orderByFields)
    const popup = new Popup({
      title: nls.setSortingFields,
      width: 640,
      height: 380,
      content,
      buttons: okAndCancel(nls, () => {
        this.setValue(content.getOrderByFields())
        popup.close()
      }),
    })
    popup.own(content)
  }
}

function canSort({ advancedQueryCapabilities }: LayerDefinitionJSON): boolean {
  return !!advancedQueryCapabilities?.['supportsPagination'] && !!advancedQueryCapabilities['supportsOrderBy']
}
