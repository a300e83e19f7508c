import type BaseWidget from 'kesto/BaseWidget'
import CheckBox from 'kesto/controls/CheckBox'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { isPlaceholder } from 'kesto/LayerInfos/records'
import Control from 'toolkit/Control'
import { toElement } from 'toolkit/template'
import type { LayerListConfig } from './LayerListConfig'
import type texts from './nls/strings.json'
import PopupMenu from './PopupMenu'

const template = `
<tr class="kesto-widget-row layer-row" role="treeitem" tabindex="-1">
  <td class="col col1" role="none">
    <div class="showLegend-div"><i class="showLegend-image"></i></div>
    <div class="div-select" data-attach-point="select"></div>
    <div class="noLegend-div"><i class="noLegend-image"></i></div>
  </td>
  <td class="col col2" role="none">
    <div class="div-content" data-attach-point="content"></div>
    <small class="not-drawn" data-attach-point="failure" hidden></small>
  </td>
  <td class="col col3" role="none"><div class="layers-list-popupMenu-div" data-attach-point="menu"></div></td>
</tr>`

const contentTemplate =
  '<tr role="none"><td colspan="3" role="none"><table class="layer-sub-node" role="group"></table></td></tr>'

export interface RowOptions {
  layerInfo: LayerInfo
  /** 0 for top-level layers. */
  depth: number
  layerListWidget: BaseWidget<typeof texts>
  config: LayerListConfig
}

/** A layer in the list: its own row, and one below it for its sublayers or legend. */
export default class LayerRow extends Control {
  readonly layerInfo: LayerInfo
  readonly menu: PopupMenu
  readonly contentNode = toElement(contentTemplate)
  readonly subNode = this.contentNode.querySelector('table')!
  private checkBox?: CheckBox

  constructor({ layerInfo, depth, layerListWidget, config }: RowOptions) {
    super({ template })
    this.layerInfo = layerInfo
    const { domNode, contentNode } = this
    const { id, title = '' } = layerInfo
    domNode.setAttribute('layerTrNodeId', id)
    contentNode.setAttribute('layerContentTrNodeId', id)
    for (const node of [domNode, contentNode]) node.style.setProperty('--depth', String(depth))
    domNode.ariaLevel = String(depth + 1)
    const content = this.attached('content')
    content.textContent = content.title = domNode.ariaLabel = title

    if (layerInfo.isTable || layerInfo.noLegend) {
      domNode.classList.add(layerInfo.isTable ? 'table-row' : 'picture-row')
    } else {
      this.checkBox = this.own(new CheckBox().placeAt(this.attached('select')))
      this.checkBox.boxNode.tabIndex = -1
      this.checkBox.boxNode.ariaLabel = title
      this.updateVisibility()
    }
    this.watchDrawingErrors(layerListWidget.nls.notDrawn)
    const box = layerListWidget.domNode.parentElement
    this.menu = this.own(new PopupMenu({ _layerInfo: layerInfo, box, layerListWidget, _config: config }))
    this.menu.placeAt(this.attached('menu'))
    this.menu.btnNode.tabIndex = -1
  }

  /** The checkbox shows the layer's own state. The row is dimmed if a layer above it is off. */
  updateVisibility(): void {
    const { layerInfo, checkBox, domNode } = this
    if (!checkBox) return
    checkBox.setValue(layerInfo.isVisible())
    domNode.ariaChecked = String(checkBox.checked)
    domNode.classList.toggle('parent-hidden', layerInfo.parentLayerInfo?.isShowInMap() === false)
  }

  /** Shows why the layer can't be drawn, until it can. */
  private watchDrawingErrors(messageTemplate: string): void {
    const { layerObject, originOperLayer } = this.layerInfo
    // If layers share an image, only the service's row shows the error. Some groups have no object that fires events.
    if (isPlaceholder(layerObject) || originOperLayer.wms || !('on' in layerObject)) return
    const update = () => {
      const { drawingError, isIncomplete, visible } = layerObject
      const message = isIncomplete
        ? drawingError
        : drawingError && messageTemplate.replace('${reason}', () => drawingError)
      const text = visible ? message : null
      const failure = this.attached('failure')
      failure.textContent = this.domNode.ariaDescription = text
      failure.hidden = !text
    }
    this.own(layerObject.on('drawing-error-change', update))
    this.own(layerObject.on('visibility-change', update))
    update()
  }

  get isChecked(): boolean {
    return !!this.checkBox?.checked
  }

  toggleCheckBox(): void {
    this.checkBox?.boxNode.click()
  }

  /** Whether the row is expanded, or null if it has nothing to expand. */
  get isExpanded(): boolean | null {
    const { ariaExpanded } = this.domNode
    return ariaExpanded === null ? null : ariaExpanded === 'true'
  }

  set isExpanded(isExpanded: boolean) {
    this.domNode.ariaExpanded = String(isExpanded)
  }

  /** The current row handles the keyboard, and the Tab key moves to it. */
  set isCurrent(isCurrent: boolean) {
    this.domNode.tabIndex = this.menu.btnNode.tabIndex = isCurrent ? 0 : -1
  }
}
