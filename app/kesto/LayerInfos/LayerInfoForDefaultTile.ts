import LayerInfoForDefaultService from './LayerInfoForDefaultService'

/** Part of pictures drawn ahead: it shows when they do. */
export default class LayerInfoForDefaultTile extends LayerInfoForDefaultService {
  override noLegend = true

  override isShowInMap(): boolean {
    return this.mapService.layerInfo.service.visible
  }

  override async getExtent(): Promise<undefined> {}
  override initVisible(): void {}
  override _setTopLayerVisible(): void {}
  override setLayerVisiblefromTopLayer(): void {}
  override getOpacity(): undefined {}
  override setOpacity(): void {}
}
