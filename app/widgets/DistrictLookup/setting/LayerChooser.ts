import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import { undrawn } from 'kesto/places/layerDetails'
import RelatedLayerChooser from 'kesto/places/RelatedLayerChooser'
import relatedLayers from 'kesto/places/relatedLayers'
import type DistrictLookupConfig from '../DistrictLookupConfig'
import type { DistrictLayerInfo } from '../DistrictLookupConfig'

export type LayerPair = Required<Pick<DistrictLookupConfig, 'precinctLayerInfo' | 'pollingPlaceLayerInfo'>>

const point = 'corvaneGeometryPoint'

/** Selects a polygon layer of the map, and one of the point layers that are related to it. */
export default class LayerChooser extends RelatedLayerChooser<LayerPair> {
  override geometryType = 'polygon'

  protected override async findPairs(
    url: string,
    signal: AbortSignal,
    layer?: LayerInfo,
  ): Promise<LayerPair[]> {
    const { baseURL, related } = await relatedLayers(url, signal)
    const infoOf = (layerId: number | string, geometryType: string, names?: LayerInfo): DistrictLayerInfo => {
      const { id, title } = names ?? {}
      const info = { url: `${baseURL}${layerId}`, baseURL, layerId, geometryType, id, title }
      return undrawn(this.map, [info])[0]!
    }
    const precinctLayerInfo = infoOf(url.slice(baseURL.length), 'corvaneGeometryPolygon', layer)
    return related
      .filter(({ description }) => description.geometryType === point)
      .map(({ relationShipId, layerId }) => ({ ...infoOf(layerId, point), relationShipId }))
      .filter(({ title }) => title)
      .map((pollingPlaceLayerInfo) => ({ precinctLayerInfo, pollingPlaceLayerInfo }))
  }

  protected override titleOf({ pollingPlaceLayerInfo }: LayerPair): string | undefined {
    return pollingPlaceLayerInfo.title
  }
}
