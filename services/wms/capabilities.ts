import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { isDrawn } from '../maps/chooseLayers'
import type WmsRequest from './WmsRequest'
import { largest, systems } from './WmsRequest'
import { escapeXml } from './xml'

const metresOfPixel = 0.00028

/** What the service offers, in the form of the version asked for. */
export default function capabilities(request: WmsRequest): string {
  const { service, address, version } = request
  const old = version === '1.1.1'
  const link = `<OnlineResource xmlns:xlink="http://www.w3.org/1999/xlink" xlink:type="simple" xlink:href="${escapeXml(address)}?"/>`
  const operation = (name: string, formats: string[]) =>
    `<${name}>${formats.map((format) => `<Format>${format}</Format>`).join('')}<DCPType><HTTP><Get>${link}</Get></HTTP></DCPType></${name}>`
  const root = old
    ? '<WMT_MS_Capabilities version="1.1.1">'
    : '<WMS_Capabilities version="1.3.0" xmlns="http://www.opengis.net/wms" xmlns:xlink="http://www.w3.org/1999/xlink">'
  return `<?xml version="1.0" encoding="UTF-8"?>
${root}
<Service><Name>WMS</Name><Title>${escapeXml(service.name)}</Title><Abstract>${escapeXml(service.description)}</Abstract>
${link}<Fees>none</Fees><AccessConstraints>${escapeXml(service.copyright ?? 'none')}</AccessConstraints>
${old ? '' : `<MaxWidth>${largest}</MaxWidth><MaxHeight>${largest}</MaxHeight>`}</Service>
<Capability><Request>
${operation('GetCapabilities', [old ? 'application/vnd.ogc.wms_xml' : 'text/xml'])}
${operation('GetMap', ['image/png', 'image/jpeg'])}
${operation('GetFeatureInfo', ['text/html', 'text/plain', 'application/json'])}
${operation('GetLegendGraphic', ['image/png'])}
</Request><Exception><Format>${old ? 'application/vnd.ogc.se_xml' : 'XML'}</Format></Exception>
<Layer><Title>${escapeXml(service.name)}</Title>${references(old)}${worldBox(old)}
${childrenOf(service, undefined)
  .map((layer) => describe(request, layer, old))
  .join('\n')}
</Layer></Capability>
${root.replace(/^<(\w+).*$/, '</$1>')}`
}

function childrenOf(service: ServiceEntry, parent: number | undefined): LayerEntry[] {
  return service.layers.filter(
    (layer) => layer.parent === parent && (layer.type === 'Group Layer' || isDrawn(layer)),
  )
}

function describe(request: WmsRequest, layer: LayerEntry, old: boolean): string {
  const { service, address, version } = request
  const inner = childrenOf(service, layer.id).map((child) => describe(request, child, old))
  const legend = `${address}?service=WMS&version=${version}&request=GetLegendGraphic&format=image/png&layer=${layer.id}`
  const style = inner.length
    ? ''
    : `<Style><Name>default</Name><Title>default</Title><LegendURL width="200" height="20"><Format>image/png</Format>
<OnlineResource xmlns:xlink="http://www.w3.org/1999/xlink" xlink:type="simple" xlink:href="${escapeXml(legend)}"/></LegendURL></Style>`
  return `<Layer queryable="${inner.length ? 0 : 1}"><Name>${layer.id}</Name><Title>${escapeXml(layer.name)}</Title>
<Abstract>${escapeXml(layer.description ?? '')}</Abstract>${references(old)}${worldBox(old)}${style}${scales(layer, old)}${inner.join('\n')}</Layer>`
}

function references(old: boolean): string {
  const tag = old ? 'SRS' : 'CRS'
  return systems
    .filter((name) => !old || name !== 'CRS:84')
    .map((name) => `<${tag}>${name}</${tag}>`)
    .join('')
}

function worldBox(old: boolean): string {
  if (old) return '<LatLonBoundingBox minx="-180" miny="-85" maxx="180" maxy="85"/>'
  return `<EX_GeographicBoundingBox><westBoundLongitude>-180</westBoundLongitude><eastBoundLongitude>180</eastBoundLongitude>
<southBoundLatitude>-85</southBoundLatitude><northBoundLatitude>85</northBoundLatitude></EX_GeographicBoundingBox>
<BoundingBox CRS="EPSG:4326" minx="-85" miny="-180" maxx="85" maxy="180"/>
<BoundingBox CRS="EPSG:3857" minx="-20037508.34" miny="-19971868.88" maxx="20037508.34" maxy="19971868.88"/>`
}

/** The older version measures a pixel's diagonal, the newer one counts scales. */
function scales({ minScale, maxScale }: LayerEntry, old: boolean): string {
  if (!minScale && !maxScale) return ''
  const diagonal = (scale = 0) => scale * metresOfPixel * Math.SQRT2
  if (old) return `<ScaleHint min="${diagonal(maxScale)}" max="${minScale ? diagonal(minScale) : 1e9}"/>`
  const smallest = maxScale ? `<MinScaleDenominator>${maxScale}</MinScaleDenominator>` : ''
  return smallest + (minScale ? `<MaxScaleDenominator>${minScale}</MaxScaleDenominator>` : '')
}
