import type WMSLayer from 'corvane/layers/WMSLayer'
import type CorvaneMap from 'corvane/map'
import { after } from 'toolkit/aspect'
import topic from 'toolkit/topic'
import LayerInfo from './LayerInfo'
import { titleOf } from './LayerInfoWithLayers'
import type { LayerInfoOptions, LayerOptions, OperLayer } from './records'

export default class LayerInfoForWMS extends LayerInfo {
  _layerOptions: LayerOptions | null

  constructor(operLayer: OperLayer, map: CorvaneMap, options: LayerInfoOptions = {}) {
    super(operLayer, map, options)
    this._layerOptions = options.layerOptions ?? null
  }

  private get wms(): WMSLayer {
    return this.layerObject as WMSLayer
  }

  private idOf(name: string | undefined): string {
    return `${this.id}_${name || ' '}`
  }

  override obtainNewSubLayers(): LayerInfo[] {
    return (this.wms.layerInfos ?? []).map((description) =>
      this.makeChild({
        layerObject: this.wms,
        title: titleOf({ title: description.title, name: description.name }),
        id: this.idOf(description.name),
        wms: { layerInfo: this, subId: description.name, wmsLayerInfo: description },
        selfType: 'wms',
      }),
    )
  }

  override async getExtent() {
    const extent = this.wms.fullExtent ?? this.wms.initialExtent
    return extent && this.projectExtent(extent)
  }

  _resetLayerObjectVisiblityBeforeInit(): void {
    if (!this._layerOptions) return
    if (this._layerOption) this.wms.setVisibility(this._layerOption.visible)
    const saved = (this.wms.layerInfos ?? []).flatMap(({ name }) => {
      const option = this._layerOptions?.[this.idOf(name)]
      return option ? [{ name, visible: option.visible }] : []
    })
    if (!saved.length) return
    this.wms.setVisibleLayers(saved.filter(({ visible }) => visible).map(({ name }) => name))
    for (const child of this.newSubLayers) child.initVisible()
  }

  override applyOptions(options: LayerOptions): void {
    this._layerOptions = options
    super.applyOptions(options)
  }

  initVisible(): void {
    this._visible = this.wms.visible
  }

  _setTopLayerVisible(visible: boolean): void {
    this._visible = visible
    this.wms.setVisibility(visible)
  }

  setSubLayerVisible(changes: Record<string, boolean>): void {
    const names = new Set(this.wms.visibleLayers)
    for (const [name, visible] of Object.entries(changes)) {
      if (visible) names.add(name)
      else names.delete(name)
    }
    this.wms.setVisibleLayers([...names])
  }

  override _bindEvent(): void {
    if (!this.layer) return
    this._eventHandles.push(
      this.wms.on('visibility-change', ({ visible }) => {
        if (visible === this._visible) return
        this._visible = visible
        this.announce([this])
      }),
      after(this.wms, 'setVisibleLayers', () => {
        for (const info of this.subtree) info.initVisible()
        topic.publish('layerInfos/layerInfo/visibleChanged', this.subtree)
        topic.publish('layerInfos/layerInfo/isShowInMapChanged', this.subtree)
      }),
    )
  }
}
