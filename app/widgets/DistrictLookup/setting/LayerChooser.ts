import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { updateWithoutRenderer } from 'kesto/places/layerDetails'
import loadRelatedLayers from 'kesto/places/loadRelatedLayers'
import RelatedLayerChooser from 'kesto/places/RelatedLayerChooser'
import type DistrictLookupConfig from '../DistrictLookupConfig'
import type { DistrictLayerInfo } from '../DistrictLookupConfig'

export type LayerPair = Required<Pick<DistrictLookupConfig, 'precinctLayerInfo' | 'pollingPlaceLayerInfo'>>

const pointType = 'corvaneGeometryPoint'

/** Selects a polygon layer of the map, and one of the point layers that are related to it. */
export default class LayerChooser extends RelatedLayerChooser<LayerPair> {
  override geometryType = 'polygon'

  protected override async findPairs(
    url: string,
    signal: AbortSignal,
    layer?: LayerInfo,
  ): Promise<LayerPair[]> {
    const { baseURL, related } = await loadRelatedLayers(url, signal)
    const createInfo = (
      layerId: number | string,
      geometryType: string,
      layerInfo?: LayerInfo,
    ): DistrictLayerInfo => {
      const { id, title } = layerInfo ?? {}
      const info = { url: `${baseURL}${layerId}`, baseURL, layerId, geometryType, id, title }
      return updateWithoutRenderer(this.map, [info])[0]!
    }
    const precinctLayerInfo = createInfo(url.slice(baseURL.length), 'corvaneGeometryPolygon', layer)
    return related
      .filter(({ description }) => description.geometryType === pointType)
      .map(({ relationShipId, layerId }) => ({ ...createInfo(layerId, pointType), relationShipId }))
      .filter(({ title }) => title)
      .map((pollingPlaceLayerInfo) => ({ precinctLayerInfo, pollingPlaceLayerInfo }))
  }

  protected override titleOf({ pollingPlaceLayerInfo }: LayerPair): string | undefined {
    return pollingPlaceLayerInfo.title
  }
}
