import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import Popup, { okAndCancel } from 'kesto/controls/Popup'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import type texts from './nls/strings.json'
import SortFields, { readEntry } from './SortFields'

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
    private layerOf: () => LayerDefinitionJSON,
    node: HTMLElement,
  ) {
    super({ template, texts: nls }, node)
    this.listen(this.attached('btnSort'), 'click', () => this.openDialog())
  }

  getValue(): string[] {
    return canSort(this.layerOf()) ? this.orderByFields : []
  }

  setValue(entries: string[] = []): void {
    const sorted = entries.map(readEntry)
    this.orderByFields = sorted.map(({ name, direction }) => `${name} ${direction}`)
    this.domNode.hidden = !canSort(this.layerOf())
    const { unsorted, ascending, descending } = this.nls
    const shown = sorted.flatMap(({ name, direction }, index) => {
      const isRising = direction === 'ASC'
      const arrow = make('span', `sort-arrow ${isRising ? 'asc' : 'desc'}`, { role: 'img' })
      arrow.ariaLabel = isRising ? ascending : descending
      return [index ? ', ' : '', name, arrow]
    })
    this.attached('orderNode').replaceChildren(...(shown.length ? shown : [unsorted]))
  }

  private openDialog(): void {
    const { nls } = this
    const content = new SortFields(nls, this.layerOf().fields ?? [], this.orderByFields)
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
