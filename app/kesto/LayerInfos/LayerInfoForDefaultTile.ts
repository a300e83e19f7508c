import LayerInfoForDefaultService from './LayerInfoForDefaultService'

/** A layer in a service with cached tiles. It is visible whenever the service is. */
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
