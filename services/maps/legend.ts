import type MapServices from './MapServices'
import selectLayers, { drawingInfoOf, isDrawn } from './selectLayers'

/** In smaller images, symbols couldn't be told apart. */
const minSize = 8

/** The symbols of a service's layers with their labels. */
export default function registerLegend(services: MapServices) {
  services.registerOperation('/legend', async ({ service, parameters, reply }) => {
    const selected = parameters.dynamicLayers
      ? selectLayers(service, parameters, Number.NaN)
      : service.layers
          .filter(isDrawn)
          .map((layer) => ({ id: layer.id, layer, drawingInfo: drawingInfoOf(layer) }))
    const size = Math.min(200, Math.max(minSize, Math.round(Number(parameters.size?.split(',')[0]) || 20)))
    const layers = selected.map(({ id, layer, drawingInfo: { renderer, transparency } }) => ({
      layerId: id,
      layerName: layer.name,
      layerType: layer.type,
      minScale: layer.minScale ?? 0,
      maxScale: layer.maxScale ?? 0,
      drawingInfo: { renderer, transparency },
    }))
    reply.type('application/json; charset=utf-8')
    return services.images.legend(layers, size)
  })
}
