import type CorvaneMap from 'corvane/map'
import readDescription from 'corvane/readDescription'
import LayerInfo from './LayerInfo'
import { isPlaceholder, type LayerInfoOptions, type LayerObject, type OperLayer } from './records'

/** A group in a map service. */
export default class LayerInfoForGroup extends LayerInfo {
  constructor(operLayer: OperLayer, map: CorvaneMap, options?: LayerInfoOptions, noLegend = false) {
    super(operLayer, map, options)
    this.noLegend = noLegend
  }

  private get mapService() {
    return this.originOperLayer.mapService!
  }

  override obtainNewSubLayers(): LayerInfo[] {
    return (this.originOperLayer.subLayers ?? []).map((record) => this.makeChild(record))
  }

  override async getLayerType(): Promise<string> {
    return 'GroupLayer'
  }

  override async getLayerObject(): Promise<LayerObject> {
    if (!isPlaceholder(this.layerObject)) return this.layerObject
    const { url } = this.layerObject
    const description = await readDescription<Record<string, unknown>>(url!, { timeout: 100000 })
    this.layerObject = { ...description, url, id: this.id } as unknown as LayerObject
    return this.layerObject
  }

  override async getExtent(): Promise<undefined> {}
  override getOpacity(): undefined {}
  override setOpacity(): void {}
  override drawLegends(node: HTMLElement): void {
    node.replaceChildren()
  }

  override _getShowLegendOfWebmap(): boolean {
    return this.mapService.layerInfo._getSublayerShowLegendOfWebmap(this.mapService.subId)
  }

  override _resetLayerObjectVisiblityBeforeInit(): void {}
  override _initControlPopup(): void {}

  initVisible(): void {
    this._visible = !!this.mapService.layerInfo.subLayerVisible[this.mapService.subId]
  }

  _setTopLayerVisible(visible: boolean): void {
    if (!this.newSubLayers.length) return
    const { layerInfo, subId } = this.mapService
    layerInfo.subLayerVisible[subId] = visible ? 1 : 0
    this._visible = visible
    const leaves = this.subtree.filter((info) => info.isLeaf())
    layerInfo.drawCheckedSublayers(leaves.map((info) => info.originOperLayer.mapService!.subId))
  }
}
