import { tableTypes } from './LayerInfo'
import LayerInfoForDefault from './LayerInfoForDefault'
import type { SupportTableInfo } from './records'

export default class LayerInfoForDefaultStream extends LayerInfoForDefault {
  /** A stream has nothing to show in a table until it has delivered something. */
  override async getSupportTableInfo(): Promise<SupportTableInfo> {
    const info = {
      isSupportedLayer: false,
      isSupportQuery: true,
      layerType: null as string | null,
      otherReasonCanNotSupport: true,
    }
    try {
      const [type, layer] = await Promise.all([this.getLayerType(), this.getLayerObject()])
      info.layerType = type
      info.isSupportedLayer = tableTypes.includes(type ?? '')
      const stream = layer as { getLatestObservations?(): unknown[] } | null
      if (stream?.getLatestObservations?.()?.length) info.otherReasonCanNotSupport = false
    } catch (error) {
      console.error(error)
    }
    return info
  }
}
