import addToken from 'corvane/io/addToken'
import type ImageServiceLayerMixin from 'corvane/layers/ImageServiceLayerMixin'
import type Layer from 'corvane/layers/layer'
import { getLegendImageUrl, readServiceLegend } from 'corvane/layers/serviceLegend'
import type CorvaneMap from 'corvane/map'
import make from 'toolkit/make'
import LayerInfoForDefault from './LayerInfoForDefault'
import type { LayerDescription } from './popups'
import type { LayerInfoOptions, OperLayer, SupportTableInfo } from './records'

interface ImageLayer extends Layer {
  type?: string
  serviceDataType?: string
  capabilities?: string
  getCustomRasterFields?: ImageServiceLayerMixin['getCustomRasterFields']
}

const vectorTypes = ['corvaneImageServiceDataTypeVector-UV', 'corvaneImageServiceDataTypeVector-MagDir']

export default class LayerInfoForDefaultImage extends LayerInfoForDefault {
  constructor(operLayer: OperLayer, map: CorvaneMap, options?: LayerInfoOptions) {
    super(operLayer, map, options)
    const isRaster = this.image.declaredClass === 'corvane.layers.RasterLayer'
    const isVector = vectorTypes.includes(this.image.serviceDataType ?? '')
    this.image.type = isRaster
      ? 'RasterLayer'
      : isVector
        ? 'OrluneImageServiceVectorLayer'
        : 'OrluneImageServiceLayer'
  }

  private get image(): ImageLayer {
    return this.layerObject as ImageLayer
  }

  override async getLayerType(): Promise<string> {
    return this.image.type!
  }

  /** If the web map doesn't configure a pop-up, it shows the pixel's values and the fields of its image. */
  protected override getPopupFields(): LayerDescription {
    const fields = this.image.getCustomRasterFields?.()
    // Results of raster functions are shown only if a web map selects them.
    return { name: this.image.name, fields: fields?.filter(({ name }) => !name.includes('PixelValue.')) }
  }

  override async _initLegendsNode(node: HTMLElement): Promise<void> {
    // If the page draws the layer itself, its legend shows the renderer, not the service's symbols.
    if ('renderer' in this.image) return super._initLegendsNode(node)
    if (!this.image.hasLegend) {
      node.replaceChildren()
      return
    }
    const legends = await readServiceLegend(this.image)
    const entries = legends.flatMap(({ layerId, legend = [] }) =>
      legend
        .filter(({ label }) => label !== '<all other values>')
        .map((entry) => ({
          label: entry.label,
          src: addToken(getLegendImageUrl(entry, this.image, layerId)),
        })),
    )
    node.replaceChildren(
      ...entries.map(({ label: text, src }) => {
        const row = make('div', 'legend-div')
        const symbol = make('div', 'legend-symbol kesto-float-leading')
        symbol.append(make('img', '', { src, alt: '' }))
        row.append(symbol, make('div', 'legend-label kesto-float-leading', { textContent: text || ' ' }))
        return row
      }),
    )
  }

  override async getSupportTableInfo(): Promise<SupportTableInfo> {
    const info: SupportTableInfo = { isSupportedLayer: false, isSupportQuery: false, layerType: null }
    const [type, layer] = await Promise.all([this.getLayerType(), this.getLayerObject()])
    info.layerType = type
    const hasCatalog = !!layer && (this.image.capabilities ?? '').includes('Catalog')
    info.isSupportQuery = hasCatalog
    info.isSupportedLayer = hasCatalog && this.image.hasRecords
    return info
  }
}
