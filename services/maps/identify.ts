import { readGeometry, readNumber } from '../geometry/Operation'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import hasMoreThan from '../hasMoreThan'
import { readOffset, readTime } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import identifyAt, { type FoundRecord } from './identifyAt'
import type MapServices from './MapServices'
import { type Box, readNumbers, viewOf } from './readMap'
import selectLayers, { isDrawn } from './selectLayers'

/** The maximum number of points, because it takes long to compute the area around many of them. */
const maxPoints = 2000

/** Finds what is at or near a geometry on the map that the user sees. */
export default function registerIdentify(services: MapServices) {
  services.registerOperation('/identify', async ({ service, parameters }) => {
    const { database } = services.context
    const reference = await readSpatialReference(database, parameters.sr || String(service.wkid ?? 102100))
    const box = readNumbers(parameters.mapExtent, 'mapExtent', 4) as Box
    const [width, height, dpi = 96] = (parameters.imageDisplay || '400,400,96').split(',').map(Number)
    if (!(width > 0 && height > 0 && dpi > 0))
      throw new ServiceFault(400, 'The parameter "imageDisplay" must contain three numbers.')
    const view = viewOf(box, reference, width, height, dpi)

    const [, option = 'top', list = ''] = /^\s*(\w+)\s*:?(.*)/s.exec(parameters.layers ?? '') ?? []
    if (!['top', 'visible', 'all'].includes(option))
      throw new ServiceFault(400, `The parameter "layers" can't begin with "${option}".`)
    const allIds = service.layers.filter(isDrawn).map(({ id }) => id)
    const layerList = list.trim() ? `show:${list}` : option === 'all' ? `show:${allIds}` : ''
    // "all" includes layers that aren't visible at this scale.
    const layers = selectLayers(
      service,
      { ...parameters, layers: layerList },
      option === 'all' ? Number.NaN : view.scale,
    )
    if (hasMoreThan(2 * maxPoints, ',', parameters.geometry ?? ''))
      throw new ServiceFault(400, `The parameter "geometry" can have up to ${maxPoints} points.`)
    const found = await identifyAt(database, layers, {
      geometry: readGeometry(parameters, 'geometry'),
      srid: reference.srid,
      distance: (readNumber(parameters, 'tolerance', 0) * (box[2] - box[0])) / width,
      outSrid: reference.srid,
      time: parameters.time?.trim() ? readTime(parameters.time) : undefined,
      topmost: option === 'top',
      offset: readOffset(parameters.maxAllowableOffset),
      precision: parameters.geometryPrecision ? Number(parameters.geometryPrecision) : undefined,
    })
    return {
      results: found.map((record) => resultOf(record, reference, parameters.returnGeometry !== 'false')),
    }
  })
}

/** A record as `identify` and `find` return it, with the value that users know it by. */
export function resultOf(
  { layer, attributes, geometry }: FoundRecord,
  reference: SpatialReference,
  withGeometry: boolean,
) {
  const displayFieldName =
    layer.displayField ?? layer.fields?.find(({ type }) => type === 'corvaneFieldTypeString')?.name ?? ''
  return {
    layerId: layer.id,
    layerName: layer.name,
    displayFieldName,
    value: String(attributes[displayFieldName] ?? ''),
    attributes,
    ...(withGeometry && geometry
      ? { geometryType: layer.geometryType, geometry: { ...geometry, spatialReference: reference.json } }
      : {}),
  }
}
