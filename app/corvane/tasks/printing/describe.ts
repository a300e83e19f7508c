import FeatureLayer from '../../layers/FeatureLayer'
import type ImageServiceLayerMixin from '../../layers/ImageServiceLayerMixin'
import type Layer from '../../layers/layer'
import type OrluneDynamicMapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import type TiledMapServiceLayer from '../../layers/TiledMapServiceLayer'
import type VectorTileLayer from '../../layers/VectorTileLayer'
import type WMSLayer from '../../layers/WMSLayer'
import { isDrawnByValues } from './collectionOf'
import type { PrintedLayer } from './definition'
import plainSymbols from './plainSymbols'

/** Where a layer's data are, and what a print service has to know to draw them as the map does. */
export interface Source {
  address: string
  description: Partial<PrintedLayer>
}

/** None for layers that only this page can draw. */
export default function describe(layer: Layer, showLabels: boolean): Source | null {
  const { url } = layer
  const of = (description: Partial<PrintedLayer>) => (url ? { address: url, description } : null)
  switch (layer.declaredClass.replace('corvane.layers.', '')) {
    case 'FeatureLayer':
      return isDrawnAlike(layer as FeatureLayer) ? of(featureLayer(layer as FeatureLayer, showLabels)) : null
    case 'OrluneDynamicMapServiceLayer':
      return of(dynamicLayer(layer as OrluneDynamicMapServiceLayer, showLabels))
    case 'OrluneTiledMapServiceLayer':
      return of({ layerType: 'OrluneTiledMapServiceLayer' })
    case 'OrluneImageServiceLayer':
    case 'RasterLayer': {
      const { format, bandIds, mosaicRule, renderingRule } = layer as ImageServiceLayerMixin
      // Paper needs a picture, whatever the page makes of the values.
      const isPicture = format && !/^(lerc|bsq|bip)$/i.test(format)
      return of({
        layerType: 'OrluneImageServiceLayer',
        ...(isPicture && { format }),
        ...(bandIds && { bandIds }),
        ...(mosaicRule && { mosaicRule: mosaicRule.toJson() }),
        ...(renderingRule && { renderingRule: renderingRule.toJson() }),
      })
    }
    case 'VectorTileLayer': {
      const { styleUrl } = layer as VectorTileLayer
      // Nobody else can read a document that the page itself holds.
      const isRemote = styleUrl && /^https?:/i.test(styleUrl)
      return isRemote ? { address: styleUrl, description: { type: 'VectorTileLayer' } } : null
    }
    case 'WMSLayer': {
      const { getMapURL, version, imageFormat, imageTransparency, visibleLayers } = layer as WMSLayer
      const description = {
        type: 'WMS',
        version,
        format: imageFormat,
        transparent: imageTransparency,
        visibleLayers,
      }
      return { address: getMapURL, description }
    }
  }
  const { tileTemplate, tileInfo, fullExtent } = layer as TiledMapServiceLayer
  if (!tileTemplate || !tileInfo) return null
  const tiles = { tileInfo: tileInfo.toJson(), ...(fullExtent && { fullExtent: fullExtent.toJson() }) }
  return { address: tileTemplate, description: { type: 'WebTiledLayer', ...tiles } }
}

/** Whether the service's features with one condition and one renderer are what the map shows. */
function isDrawnAlike(layer: FeatureLayer): boolean {
  return (
    layer.mode !== FeatureLayer.MODE_SELECTION &&
    !layer.getTimeDefinition() &&
    !isDrawnByValues(layer._shownRenderer) &&
    layer.graphics.every(({ symbol, visible }) => !symbol && visible)
  )
}

function featureLayer(layer: FeatureLayer, showLabels: boolean): Partial<PrintedLayer> {
  const definitionExpression = layer.getDefinitionExpression()
  const { _shownRenderer: renderer, gdbVersion, labelingInfo } = layer
  const drawingInfo = {
    ...(renderer && { renderer: plainSymbols(renderer.toJson()) }),
    ...(showLabels && labelingInfo?.length ? { labelingInfo } : { showLabels: false }),
  }
  return {
    layerType: 'OrluneFeatureLayer',
    layerDefinition: { ...(definitionExpression && { definitionExpression }), drawingInfo },
    ...(gdbVersion && { gdbVersion }),
  }
}

function dynamicLayer(layer: OrluneDynamicMapServiceLayer, showLabels: boolean): Partial<PrintedLayer> {
  const { dynamicLayerInfos, layerDrawingOptions, layerTimeOptions, gdbVersion } = layer
  const definitions = layer.layerDefinitions as Record<number, string> | null
  const visibleLayers = layer.visibleLayers.filter((id) => id >= 0)
  const ids =
    dynamicLayerInfos?.map(({ id }) => id).filter((id) => visibleLayers.includes(id)) ?? visibleLayers
  const layers = ids.flatMap((id) => {
    const source = dynamicLayerInfos?.find((info) => info.id === id)?.source.toJson()
    const drawingInfo = { ...layerDrawingOptions?.[id]?.toJson(), ...(!showLabels && { showLabels }) }
    const layerDefinition = {
      ...(source && { source }),
      ...(definitions?.[id] && { definitionExpression: definitions[id] }),
      ...(Object.keys(drawingInfo).length && { drawingInfo }),
      ...(layerTimeOptions?.[id] && { layerTimeOptions: layerTimeOptions[id].toJson() }),
    }
    return Object.keys(layerDefinition).length ? { id, layerDefinition } : []
  })
  return {
    layerType: 'OrluneMapServiceLayer',
    visibleLayers,
    ...(layers.length && { layers }),
    ...(gdbVersion && { gdbVersion }),
  }
}
