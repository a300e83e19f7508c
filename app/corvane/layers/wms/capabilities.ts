import Extent from '../../geometry/Extent'
import findExceptionText from '../../io/findExceptionText'
import WMSLayerInfo from '../WMSLayerInfo'
import { child, children, parseXmlRoot, textOf } from '../xml'

export interface WMSDescription {
  version: string
  title: string
  description: string
  copyright: string
  /** The URL for requesting images. */
  getMapURL: string
  getFeatureInfoURL: string
  imageFormats: string[]
  /** IDs of the coordinate systems that all layers can be drawn in. */
  spatialReferences: number[]
  /** In degrees. */
  extent: Extent | null
  /** The layers that can be requested, without the groups that contain them, bottom first. */
  layerInfos: WMSLayerInfo[]
  maxWidth: number
  maxHeight: number
}

/** Reads a WMS capabilities document of version 1.1 or 1.3. */
export function parseCapabilities(text: string): WMSDescription {
  const root = parseXmlRoot(text)
  const capability = child(root, 'Capability')
  const top = capability && child(capability, 'Layer')
  if (!root || !capability || !top)
    throw new Error(findExceptionText(text) ?? 'The service did not return WMS capabilities.')
  const service = child(root, 'Service')
  const request = child(capability, 'Request')
  const getMap = request && child(request, 'GetMap')
  const getFeatureInfo = request && child(request, 'GetFeatureInfo')
  return {
    version: root.getAttribute('version') ?? '1.3.0',
    title: textOf(service, 'Title'),
    description: textOf(service, 'Abstract'),
    copyright: textOf(service, 'AccessConstraints').replace(/^none$/i, ''),
    getMapURL: readLink(getMap),
    getFeatureInfoURL: readLink(getFeatureInfo),
    imageFormats: getMap ? children(getMap, 'Format').map((format) => format.textContent!.trim()) : [],
    spatialReferences: readWkids(top),
    extent: extentOf(top),
    layerInfos: readLayers(top, [], null),
    maxWidth: Number(textOf(service, 'MaxWidth')) || 4096,
    maxHeight: Number(textOf(service, 'MaxHeight')) || 4096,
  }
}

/** The layers without their groups. They inherit coordinate systems, and the extent if they have none. */
function readLayers(
  layer: Element,
  inheritedWkids: number[],
  parentExtent: Extent | null,
  groups: string[] = [],
): WMSLayerInfo[] {
  const spatialReferences = [...new Set([...inheritedWkids, ...readWkids(layer)])]
  const extent = extentOf(layer) ?? parentExtent
  const sublayers = children(layer, 'Layer')
  const name = textOf(layer, 'Name')
  if (sublayers.length)
    return sublayers.flatMap((sublayer) =>
      readLayers(sublayer, spatialReferences, extent, name ? [...groups, name] : groups),
    )
  if (!name) return []
  const legend = child(child(layer, 'Style'), 'LegendURL')
  return [
    new WMSLayerInfo({
      name,
      groups,
      title: textOf(layer, 'Title'),
      description: textOf(layer, 'Abstract'),
      legendURL: readLink(legend) || null,
      extent,
      spatialReferences,
      queryable: layer.getAttribute('queryable') === '1',
    }),
  ]
}

function readWkids(layer: Element): number[] {
  // Older services list several systems in one element.
  return [...children(layer, 'CRS'), ...children(layer, 'SRS')]
    .flatMap((element) => element.textContent!.trim().split(/\s+/))
    .map((name) => (name === 'CRS:84' ? 4326 : Number(/^EPSG:(\d+)$/i.exec(name)?.[1])))
    .filter(Boolean)
}

function extentOf(layer: Element): Extent | null {
  const geographicBox = child(layer, 'EX_GeographicBoundingBox')
  const latLonBox = child(layer, 'LatLonBoundingBox')
  const values = geographicBox
    ? ['westBoundLongitude', 'southBoundLatitude', 'eastBoundLongitude', 'northBoundLatitude'].map((name) =>
        Number(textOf(geographicBox, name)),
      )
    : latLonBox
      ? ['minx', 'miny', 'maxx', 'maxy'].map((name) => Number(latLonBox.getAttribute(name)))
      : []
  const [xmin, ymin, xmax, ymax] = values
  return values.length === 4 && values.every(Number.isFinite)
    ? new Extent(xmin!, ymin, xmax, ymax, 4326)
    : null
}

function readLink(element: Element | null): string {
  const link = element?.getElementsByTagNameNS('*', 'OnlineResource')[0]
  return link?.getAttributeNS('http://www.w3.org/1999/xlink', 'href') ?? ''
}
