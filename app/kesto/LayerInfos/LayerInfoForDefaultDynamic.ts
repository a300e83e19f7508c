import LayerInfoForDefaultService from './LayerInfoForDefaultService'

export default class LayerInfoForDefaultDynamic extends LayerInfoForDefaultService {
  override initVisible(): void {
    this._visible = !!this.mapService.layerInfo.subLayerVisible[this.mapService.subId]
  }

  override _setTopLayerVisible(visible: boolean): void {
    this.mapService.layerInfo.subLayerVisible[this.mapService.subId] = visible ? 1 : 0
    this._visible = visible
    this.visbleOrInvisilbe()
  }

  isVisbleOrInvisilbe(): boolean {
    return this.mapService.layerInfo.isDrawn(this.mapService.subId)
  }

  visbleOrInvisilbe(): void {
    this.mapService.layerInfo.setSubLayerVisible({ [this.mapService.subId]: this.isVisbleOrInvisilbe() })
  }

  override setLayerVisiblefromTopLayer(): void {}
}
