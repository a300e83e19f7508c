import type Layer from 'corvane/layers/layer'
import type { WebMapResponse } from 'corvane/orlune/utils'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { titleOf } from 'kesto/LayerInfos/LayerInfoWithLayers'
import make from 'toolkit/make'
import type { LayerListConfig } from './LayerListConfig'
import LayerListView from './LayerListView'
import type texts from './nls/strings.json'

/** Lists the map's layers and tables, to turn them on and off, expand them, change their order, and more. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-layerList'

  declare config: LayerListConfig
  operLayerInfos: LayerInfos | null = null
  layerListView: LayerListView | null = null
  #pendingFrame = 0

  override startup(): void {
    super.startup()
    this.loadLayers()
  }

  /** Shows changes that happened while the widget was closed. */
  override onOpen(): void {
    if (!this.layerListView) this.showLayers()
  }

  override destroy(): void {
    this._clearLayers()
    super.destroy()
  }

  private loadLayers(): void {
    const { map } = this
    const itemInfo = map.itemId ? map.itemInfo : this._obtainMapLayers()
    void this.load(
      () => LayerInfos.getInstance(map, itemInfo),
      (model) => {
        this.operLayerInfos = model
        this._refresh()
        this.bindEvents(model)
      },
    )
  }

  /** Creates the web map's record for a map that was created without one. */
  _obtainMapLayers() {
    const layersOf = (ids: string[]) => ids.map((id) => this.map.getLayer(id)!)
    const [graphicsLayers, others] = [layersOf(this.map.graphicsLayerIds), layersOf(this.map.layerIds)]
    const isOperational = (layer: Layer) => !!layer.isOperationalLayer
    const operationalLayers = [...graphicsLayers, ...others]
      .filter(isOperational)
      .map((layer) => ({ layerObject: layer, title: titleOf(layer), id: layer.id || ' ' }))
    const baseMapLayers = others
      .filter((layer) => !isOperational(layer))
      .map((layer) => ({ layerObject: layer, id: layer.id }))
    return { itemData: { baseMap: { baseMapLayers }, operationalLayers } }
  }

  private bindEvents(model: LayerInfos): void {
    for (const type of ['layerInfosChanged', 'tableInfosChanged', 'updated'] as const)
      this.own(model.on(type, () => this.refreshSoon()))
    for (const type of ['layerInfosIsVisibleChanged', 'layerInfosIsShowInMapChanged'] as const) {
      this.own(model.on(type, (layerInfos) => this.layerListView?.updateVisibility(layerInfos)))
    }
  }

  showLayers(): void {
    const { operLayerInfos, config } = this
    if (!operLayerInfos) return
    const view = new LayerListView({ operLayerInfos, layerListWidget: this, config })
    this.layerListView = view.placeAt(this.attached('layerListBody'))
    const missing = this.missingLayerItems
    this.attached('missingNode').replaceChildren(...missing)
    this.attached('emptyNode').hidden = view.rows.length + missing.length > 0
  }

  /** List items for layers of the web map whose services haven't responded, at least not yet. */
  private get missingLayerItems(): HTMLElement[] {
    const { map, operLayerInfos, nls } = this
    const { errors = [] } = (map.webMapResponse ?? {}) as Partial<WebMapResponse>
    const titles = new Map(errors.map(({ id = '', title }) => [id, title || id]))
    // Sort the layers as on the map, because they can fail in any order.
    const order = (map.itemInfo?.itemData?.operationalLayers ?? []).map(({ id }) => id)
    return [...titles]
      .filter(([id]) => !map.getLayer(id) && !operLayerInfos!.getLayerInfoById(id))
      .sort(([a], [b]) => order.indexOf(b) - order.indexOf(a))
      .map(([, title]) => {
        const item = make('li')
        item.append(make('span', '', { textContent: title }), make('small', '', { textContent: nls.missing }))
        return item
      })
  }

  _clearLayers(): void {
    this.layerListView?.destroy()
    this.layerListView = null
  }

  /**
   * Layers are often added in quick succession. Updates the list once for all of them, and not while a menu is open.
   */
  private refreshSoon(): void {
    this.#pendingFrame ||= requestAnimationFrame(() => {
      this.#pendingFrame = 0
      if (this.destroyed) return
      const menu = this.layerListView?.currentPopupMenu
      if (menu?.state === 'opened') menu.once('onCloseMenu', () => this.refreshSoon())
      else this._refresh()
    })
  }

  _refresh(): void {
    const hadFocus = !!this.layerListView?.domNode.contains(document.activeElement)
    const layer = this.layerListView?.currentLayer
    this._clearLayers()
    if (this.state === 'closed') return
    this.showLayers()
    // Keep the user's position in a long list.
    if (hadFocus) this.layerListView?.focus(layer)
  }
}
