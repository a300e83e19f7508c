import { createHash } from 'node:crypto'
import chooseLayers, { drawingInfoOf, isDrawn } from './chooseLayers'
import type MapServices from './MapServices'
import { drawSwatch, swatchesOf } from './swatches'

/** Below that no symbol can be told from another. */
const smallest = 8

/** The symbols of a service's layers with their labels. */
export default function registerLegend(services: MapServices) {
  services.operation('/legend', async ({ service, parameters }) => {
    const layers = parameters.dynamicLayers
      ? chooseLayers(service, parameters, Number.NaN).map(({ id, layer, drawingInfo }) => ({
          id,
          layer,
          drawingInfo,
        }))
      : service.layers
          .filter(isDrawn)
          .map((layer) => ({ id: layer.id, layer, drawingInfo: drawingInfoOf(layer) }))
    const size = Math.min(200, Math.max(smallest, Math.round(Number(parameters.size?.split(',')[0]) || 20)))
    return {
      layers: await Promise.all(
        layers.map(async ({ id, layer, drawingInfo }) => ({
          layerId: id,
          layerName: layer.name,
          layerType: layer.type,
          minScale: layer.minScale ?? 0,
          maxScale: layer.maxScale ?? 0,
          legend: await Promise.all(
            swatchesOf(drawingInfo.renderer).map(async ({ symbol, ...swatch }) => {
              const data = await (await drawSwatch(symbol, drawingInfo, size)).encode('png')
              const url = createHash('md5').update(data).digest('hex')
              return {
                ...swatch,
                url,
                imageData: data.toString('base64'),
                contentType: 'image/png',
                width: size,
                height: size,
              }
            }),
          ),
        })),
      ),
    }
  })
}
