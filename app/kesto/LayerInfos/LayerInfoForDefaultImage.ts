import type Layer from 'corvane/layers/layer'
import type CorvaneMap from 'corvane/map'
import request from 'corvane/request'
import { tableTypes } from './LayerInfo'
import LayerInfoForDefault from './LayerInfoForDefault'
import { legendImage, type ServiceLegend } from './legend'
import type { LayerOptions, OperLayer, SupportTableInfo } from './records'

interface ImageLayer extends Layer {
  type?: string
  version?: number
  serviceDataType?: string
  capabilities?: string
  _params?: { bandIds?: unknown; renderingRule?: unknown }
}

const vectorTypes = ['corvaneImageServiceDataTypeVector-UV', 'corvaneImageServiceDataTypeVector-MagDir']

export default class LayerInfoForDefaultImage extends LayerInfoForDefault {
  constructor(operLayer: OperLayer, map: CorvaneMap, options?: { layerOptions?: LayerOptions | null }) {
    super(operLayer, map, options)
    const isVector = vectorTypes.includes(this.image.serviceDataType ?? '')
    this.image.type = isVector ? 'OrluneImageServiceVectorLayer' : 'OrluneImageServiceLayer'
  }

  private get image(): ImageLayer {
    return this.layerObject as ImageLayer
  }

  override async getLayerType(): Promise<string> {
    return this.image.type!
  }

  override async _initLegendsNode(node: HTMLElement): Promise<void> {
    if ((this.image.version ?? 0) < 10.2) {
      node.replaceChildren()
      return
    }
    try {
      const { bandIds, renderingRule } = this.image._params ?? {}
      const { layers } = await request<{ layers: ServiceLegend[] }>({
        url: `${this.image.url}/legend`,
        content: { f: 'json', bandIds, renderingRule },
        handleAs: 'json',
        callbackParamName: 'callback',
      })
      const entries = layers
        .flatMap(({ legend }) => legend)
        .filter(({ label }) => label !== '<all other values>')
      node.replaceChildren(
        ...entries.map((entry) => {
          const row = make('legend-div')
          const symbol = make('legend-symbol kesto-float-leading')
          symbol.append(legendImage(entry))
          const label = make('legend-label kesto-float-leading')
          label.textContent = entry.label || ' '
          row.append(symbol, label)
          return row
        }),
      )
    } catch (error) {
      console.error(error)
      node.replaceChildren()
    }
  }

  override async getSupportTableInfo(): Promise<SupportTableInfo> {
    const info: SupportTableInfo = { isSupportedLayer: false, isSupportQuery: false, layerType: null }
    const [type, layer] = await Promise.all([this.getLayerType(), this.getLayerObject()])
    info.layerType = type
    const hasCatalog = !!layer && (this.image.capabilities ?? '').includes('Catalog')
    info.isSupportQuery = hasCatalog
    info.isSupportedLayer = hasCatalog && tableTypes.includes(type)
    return info
  }
}

function make(className: string): HTMLElement {
  return Object.assign(document.createElement('div'), { className })
}
