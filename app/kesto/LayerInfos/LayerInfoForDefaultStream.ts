import type Extent from 'corvane/geometry/Extent'
import type StreamLayer from 'corvane/layers/StreamLayer'
import { graphicsExtent } from '../utils/geometry'
import LayerInfoForDefault from './LayerInfoForDefault'
import type { SupportTableInfo } from './records'

export default class LayerInfoForDefaultStream extends LayerInfoForDefault {
  /** The extent of the latest observations, because a stream has no extent of its own. */
  override async getExtent(): Promise<Extent[] | null> {
    const extent = graphicsExtent((this.layerObject as StreamLayer).getLatestObservations())
    return extent && this.projectExtent(extent)
  }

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
      info.isSupportedLayer = !!this.layer?.hasRecords
      if ((layer as StreamLayer | null)?.getLatestObservations().length) info.otherReasonCanNotSupport = false
    } catch (error) {
      console.error(error)
    }
    return info
  }
}
