import paintBasemap from '../../maps/basemap/paintBasemap'
import paintMap from '../../maps/paintMap'
import createReader from '../../maps/readRecords'
import selectLayers, { type SelectedLayer } from '../../maps/selectLayers'
import { swatchesOf } from '../../maps/swatches'
import ServiceFault from '../../ServiceFault'
import type { LayerJson } from '../definition'
import createPagePainter from './createPagePainter'
import exportParameters, { type ServiceDescription } from './exportParameters'
import { legendOf as serviceLegend } from './mapService'
import type { LegendGroup, PrepareLayer } from './Printable'

/** Draws this server's map and feature services directly from their data, so that lines on paper stay vectors. */
const ownService: PrepareLayer = async (
  layer,
  { database, reader, view, time, localeOptions, findService },
) => {
  const path = layer.url && reader.localPath(layer.url)
  const [, hosted, name, id] =
    /^(\/demo)?\/server\/rest\/services\/(.+)\/(?:Map|Feature)Server(?:\/(\d+))?\/?$/i.exec(
      decodeURI(path ?? ''),
    ) ?? []
  const service = name && (await findService(name, !!hosted))
  if (!service) return
  // This request fails if the user may not see the service.
  const description = await reader.json<ServiceDescription>(layer.url!, { token: layer.token })
  const source = service.copyright
  if (service.tileStyle) {
    if (!view.reference.webMercator)
      throw new ServiceFault(400, 'Its tiles are only available in Web Mercator.')
    return {
      source,
      paint: (context) => paintBasemap(context, view, service.tileStyle!),
      legend: () => serviceLegend(layer, reader, localeOptions),
    }
  }
  const parameters = id ? asDynamicLayer(Number(id), layer) : exportParameters(layer, description)
  const layers = selectLayers(service, parameters, view.scale)
  const request = { view, layers, time: time ?? undefined, localeOptions }
  const read = createReader(database)
  return {
    source,
    ...(id ? createPagePainter(request, read) : { paint: (context) => paintMap(context, request, read) }),
    legend: () => layers.map(legendOf),
  }
}
export default ownService

function asDynamicLayer(id: number, { layerDefinition = {} }: LayerJson) {
  const { definitionExpression, drawingInfo } = layerDefinition
  const source = { type: 'mapLayer', mapLayerId: id }
  return { dynamicLayers: JSON.stringify([{ id, source, definitionExpression, drawingInfo }]) }
}

function legendOf({ id, layer: { name, fields }, drawingInfo }: SelectedLayer): LegendGroup {
  const items = swatchesOf(drawingInfo.renderer, fields).map((swatch) => ({ ...swatch, drawingInfo }))
  return { id, name, items }
}
