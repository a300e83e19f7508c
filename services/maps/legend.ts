import chooseLayers, { drawingInfoOf, isDrawn } from './chooseLayers'
import type MapServices from './MapServices'

/** In smaller images, symbols couldn't be told apart. */
const smallest = 8

/** The symbols of a service's layers with their labels. */
export default function registerLegend(services: MapServices) {
  services.operation('/legend', async ({ service, parameters, reply }) => {
    const chosen = parameters.dynamicLayers
      ? chooseLayers(service, parameters, Number.NaN)
      : service.layers
          .filter(isDrawn)
          .map((layer) => ({ id: layer.id, layer, drawingInfo: drawingInfoOf(layer) }))
    const size = Math.min(200, Math.max(smallest, Math.round(Number(parameters.size?.split(',')[0]) || 20)))
    const layers = chosen.map(({ id, layer, drawingInfo: { renderer, transparency } }) => ({
      layerId: id,
      layerName: layer.name,
      layerType: layer.type,
      minScale: layer.minScale ?? 0,
      maxScale: layer.maxScale ?? 0,
      drawingInfo: { renderer, transparency },
    }))
    reply.type('application/json; charset=utf-8')
    return services.pictures.legend(layers, size)
  })
}
