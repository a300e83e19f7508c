import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import { isDrawn } from '../maps/selectLayers'
import boxesOf, { type Boxes } from './boxes'
import type WmsRequest from './WmsRequest'
import { maxImageSize, systems } from './WmsRequest'
import { escapeXml } from './xml'

const metersPerPixel = 0.00028

/** Describes what the service offers, in the format of the requested version. */
export default async function writeCapabilities(request: WmsRequest, database: Database): Promise<string> {
  const { service, url, version } = request
  const boxes = await boxesOf(database, service)
  const isVersion11 = version === '1.1.1'
  const link = `<OnlineResource xmlns:xlink="http://www.w3.org/1999/xlink" xlink:type="simple" xlink:href="${escapeXml(url)}?"/>`
  const operation = (name: string, formats: string[]) =>
    `<${name}>${formats.map((format) => `<Format>${format}</Format>`).join('')}<DCPType><HTTP><Get>${link}</Get></HTTP></DCPType></${name}>`
  const root = isVersion11
    ? '<WMT_MS_Capabilities version="1.1.1">'
    : '<WMS_Capabilities version="1.3.0" xmlns="http://www.opengis.net/wms" xmlns:xlink="http://www.w3.org/1999/xlink">'
  return `<?xml version="1.0" encoding="UTF-8"?>
${root}
<Service><Name>WMS</Name><Title>${escapeXml(service.name)}</Title><Abstract>${escapeXml(service.description)}</Abstract>
${link}<Fees>none</Fees><AccessConstraints>${escapeXml(service.copyright ?? 'none')}</AccessConstraints>
${isVersion11 ? '' : `<MaxWidth>${maxImageSize}</MaxWidth><MaxHeight>${maxImageSize}</MaxHeight>`}</Service>
<Capability><Request>
${operation('GetCapabilities', [isVersion11 ? 'application/vnd.ogc.wms_xml' : 'text/xml'])}
${operation('GetMap', ['image/png', 'image/jpeg'])}
${operation('GetFeatureInfo', ['text/html', 'text/plain', 'application/json'])}
${operation('GetLegendGraphic', ['image/png'])}
</Request><Exception><Format>${isVersion11 ? 'application/vnd.ogc.se_xml' : 'XML'}</Format></Exception>
<Layer><Title>${escapeXml(service.name)}</Title>${referenceTags(isVersion11)}${boxTags(boxes.service, isVersion11)}
${childrenOf(service, undefined)
  .map((layer) => describe(request, layer, boxes.layers, isVersion11))
  .join('\n')}
</Layer></Capability>
${root.replace(/^<(\w+).*$/, '</$1>')}`
}

/** The bottom layer first, because clients that request all layers list them in this order. */
function childrenOf(service: ServiceEntry, parent: number | undefined): LayerEntry[] {
  return service.layers
    .filter((layer) => layer.parent === parent && (layer.type === 'Group Layer' || isDrawn(layer)))
    .toReversed()
}

function describe(
  request: WmsRequest,
  layer: LayerEntry,
  boxes: ReadonlyMap<number, Boxes>,
  isVersion11: boolean,
): string {
  const { service, url, version } = request
  const children = childrenOf(service, layer.id).map((child) => describe(request, child, boxes, isVersion11))
  const legendUrl = `${url}?service=WMS&version=${version}&request=GetLegendGraphic&format=image/png&layer=${layer.id}`
  const style = children.length
    ? ''
    : `<Style><Name>default</Name><Title>default</Title><LegendURL width="200" height="20"><Format>image/png</Format>
<OnlineResource xmlns:xlink="http://www.w3.org/1999/xlink" xlink:type="simple" xlink:href="${escapeXml(legendUrl)}"/></LegendURL></Style>`
  return `<Layer queryable="${children.length ? 0 : 1}"><Name>${layer.id}</Name><Title>${escapeXml(layer.name)}</Title>
<Abstract>${escapeXml(layer.description ?? '')}</Abstract>${referenceTags(isVersion11)}${boxTags(boxes.get(layer.id), isVersion11)}${style}${scaleTags(layer, isVersion11)}${children.join('\n')}</Layer>`
}

function referenceTags(isVersion11: boolean): string {
  const tag = isVersion11 ? 'SRS' : 'CRS'
  return systems
    .filter((name) => !isVersion11 || name !== 'CRS:84')
    .map((name) => `<${tag}>${name}</${tag}>`)
    .join('')
}

/** A layer without its own extent has that of its group. */
function boxTags(boxes: Boxes | undefined, isVersion11: boolean): string {
  if (!boxes) return ''
  const [west, south, east, north] = boxes['EPSG:4326']
  const box = (start: string, [minx, miny, maxx, maxy]: number[]) =>
    `<${start} minx="${minx}" miny="${miny}" maxx="${maxx}" maxy="${maxy}"/>`
  if (isVersion11) {
    return `${box('LatLonBoundingBox', [west, south, east, north])}
${box('BoundingBox SRS="EPSG:4326"', [west, south, east, north])}
${box('BoundingBox SRS="EPSG:3857"', boxes['EPSG:3857'])}`
  }
  return `<EX_GeographicBoundingBox><westBoundLongitude>${west}</westBoundLongitude><eastBoundLongitude>${east}</eastBoundLongitude>
<southBoundLatitude>${south}</southBoundLatitude><northBoundLatitude>${north}</northBoundLatitude></EX_GeographicBoundingBox>
${box('BoundingBox CRS="EPSG:4326"', [south, west, north, east])}
${box('BoundingBox CRS="EPSG:3857"', boxes['EPSG:3857'])}`
}

/** Version 1.1.1 gives the diagonal of a pixel, and version 1.3.0 the scale. */
function scaleTags({ minScale, maxScale }: LayerEntry, isVersion11: boolean): string {
  if (!minScale && !maxScale) return ''
  const diagonal = (scale = 0) => scale * metersPerPixel * Math.SQRT2
  if (isVersion11)
    return `<ScaleHint min="${diagonal(maxScale)}" max="${minScale ? diagonal(minScale) : 1e9}"/>`
  const minScaleTag = maxScale ? `<MinScaleDenominator>${maxScale}</MinScaleDenominator>` : ''
  return minScaleTag + (minScale ? `<MaxScaleDenominator>${minScale}</MaxScaleDenominator>` : '')
}
