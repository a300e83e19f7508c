import addToken from 'corvane/io/addToken'
import type WMSLayer from 'corvane/layers/WMSLayer'
import LayerInfoForDefault from './LayerInfoForDefault'

/** One layer of a WMS, which draws all its layers in one image. */
export default class LayerInfoForDefaultWMS extends LayerInfoForDefault {
  private get wms() {
    return this.originOperLayer.wms!
  }

  override async getExtent(): Promise<undefined> {}

  override _resetLayerObjectVisiblityBeforeInit(): void {}

  override initVisible(): void {
    this._visible = ((this.layerObject as WMSLayer).visibleLayers ?? []).includes(this.wms.subId)
  }

  override _setTopLayerVisible(visible: boolean): void {
    this._visible = visible
    this.wms.layerInfo.setSubLayerVisible({ [this.wms.subId]: visible })
  }

  override setLayerVisiblefromTopLayer(): void {}
  override _bindEvent(): void {}
  override _initControlPopup(): void {}
  override enablePopup(): void {}
  override disablePopup(): void {}

  override getOpacity(): undefined {}
  override setOpacity(): void {}

  override drawLegends(node: HTMLElement): void {
    const { legendURL } = this.wms.wmsLayerInfo
    if (!legendURL) {
      node.replaceChildren()
      return
    }
    const image = Object.assign(new Image(), { className: 'legend-div-image', alt: '' })
    image.addEventListener('load', () => {
      const box = document.createElement('div')
      box.className = 'legend-div'
      box.append(image)
      node.replaceChildren(box)
    })
    image.addEventListener('error', () => node.replaceChildren())
    image.src = addToken(legendURL)
  }
}
