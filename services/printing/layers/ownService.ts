import paintGround from '../../maps/basemap/paintGround'
import chooseLayers, { type ChosenLayer } from '../../maps/chooseLayers'
import paintMap from '../../maps/paintMap'
import createReader from '../../maps/readRecords'
import { swatchesOf } from '../../maps/swatches'
import ServiceFault from '../../ServiceFault'
import type { LayerJson } from '../definition'
import drawnByPage from './drawnByPage'
import exportParameters, { type ServiceDescription } from './exportParameters'
import { legendOf as serviceLegend } from './mapService'
import type { Kind, LegendGroup } from './Printable'

/** Draws this server's map and feature services directly from their data, so that lines on paper stay vectors. */
const ownService: Kind = async (layer, { database, reader, view, time, localeOptions, ...help }) => {
  const path = layer.url && reader.ownPath(layer.url)
  const [, hosted, name, id] =
    /^(\/demo)?\/server\/rest\/services\/(.+)\/(?:Map|Feature)Server(?:\/(\d+))?\/?$/i.exec(
      decodeURI(path ?? ''),
    ) ?? []
  const service = name && (await help.service(name, !!hosted))
  if (!service) return
  // This request fails if the user may not see the service.
  const description = await reader.json<ServiceDescription>(layer.url!, { token: layer.token })
  const source = service.copyright
  if (service.tiled) {
    if (!view.reference.webMercator)
      throw new ServiceFault(400, 'Its tiles are only available in Web Mercator.')
    return {
      source,
      paint: (context) => paintGround(context, view, service.tiled!),
      legend: () => serviceLegend(layer, reader, localeOptions),
    }
  }
  const parameters = id ? asDynamicLayer(Number(id), layer) : exportParameters(layer, description)
  const layers = chooseLayers(service, parameters, view.scale)
  const picture = { view, layers, time: time ?? undefined, localeOptions }
  const read = createReader(database)
  return {
    source,
    ...(id ? drawnByPage(picture, read) : { paint: (context) => paintMap(context, picture, read) }),
    legend: () => layers.map(legendOf),
  }
}
export default ownService

function asDynamicLayer(id: number, { layerDefinition = {} }: LayerJson) {
  const { definitionExpression, drawingInfo } = layerDefinition
  const source = { type: 'mapLayer', mapLayerId: id }
  return { dynamicLayers: JSON.stringify([{ id, source, definitionExpression, drawingInfo }]) }
}

function legendOf({ id, layer: { name, fields }, drawingInfo }: ChosenLayer): LegendGroup {
  const items = swatchesOf(drawingInfo.renderer, fields).map((swatch) => ({ ...swatch, drawingInfo }))
  return { id, name, items }
}
