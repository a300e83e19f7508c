import commonExtent from '../../geometry/commonExtent'
import Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import type { ExtentJSON, PointJSON } from '../../geometry/Geometry'
import Point from '../../geometry/Point'
import { isLoaded, project } from '../../geometry/projection'
import { getExtentForScale } from '../../geometry/scaleUtils'
import { joinAtDateLine } from '../../geometry/worlds'
import Graphic, { type Attributes } from '../../graphic'
import type InfoTemplate from '../../InfoTemplate'
import type CorvaneMap from '../../map'
import SpatialReference from '../../SpatialReference'
import type MapSymbol from '../../symbols/MapSymbol'
import type { Suggestion } from '../../tasks/locator'
import { getPlaceName, getRecordName } from './resultNames'
import type { AnySuggestion, SearchResult, SearchSource } from './types'

/** A record of a layer, or a place that a geocoding service found. */
interface RecordOrPlace {
  geometry?: Geometry | null
  attributes?: Attributes | null
  symbol?: MapSymbol | null
  infoTemplate?: InfoTemplate | null
  location?: Point | PointJSON
  score?: number
  extent?: ExtentJSON | null
  address?: string | Record<string, unknown>
  name?: string
}

export type ResponseItem = Suggestion | RecordOrPlace

export interface Context {
  map?: CorvaneMap | null
  /** The source of the response, if known. */
  source?: SearchSource
  /** The scale for showing a single point. */
  zoomScale: number
  isSuggestion?: boolean
}

/** The coordinate system of results: that of the map, or else WGS 84. */
export function getReference(map?: CorvaneMap | null): SpatialReference {
  return map?.spatialReference ?? new SpatialReference(4326)
}

/** Converts an item in a source's response to a result. Suggestions of geocoding services are returned unchanged. */
export default function toResult(
  item: ResponseItem,
  context: Context & { isSuggestion?: false },
): SearchResult
export default function toResult(item: ResponseItem, context: Context): AnySuggestion
export default function toResult(item: ResponseItem, context: Context): AnySuggestion {
  if ('magicKey' in item) return item
  const { map, source, isSuggestion = false } = context
  const reference = getReference(map)
  const feature = createFeature(item, reference)
  const { geometry = null, attributes = {} } = feature ?? {}
  const name = source?.featureLayer
    ? getRecordName(attributes, source, isSuggestion)
    : getPlaceName(item, attributes, geometry, source)
  const givenExtent = readExtent(item.extent, reference)
  if (givenExtent || !(geometry instanceof Point))
    return { feature, extent: givenExtent ?? commonExtent([geometry]), name }
  const scale = source?.zoomScale || context.zoomScale
  return { feature, extent: getExtentAround(geometry, scale, map), name, scale }
}

function createFeature(
  { geometry, location, attributes, score, symbol, infoTemplate }: RecordOrPlace,
  reference: SpatialReference,
): Graphic | null {
  if (location) {
    const withScore = score == null ? { ...attributes } : { ...attributes, score }
    return new Graphic(convertGeometry(new Point(location as PointJSON), reference), null, withScore)
  }
  if (geometry === undefined) return null
  return new Graphic(
    geometry && convertGeometry(geometry, reference),
    symbol,
    { ...attributes },
    infoTemplate,
  )
}

/** Services return the requested coordinate system, but records that are stored in the page keep their own. */
function convertGeometry<T extends Geometry>(geometry: T, reference: SpatialReference): T {
  const { spatialReference: source } = geometry
  return source.equals(reference) || !isLoaded(source) || !isLoaded(reference)
    ? geometry
    : project(geometry, reference)
}

/** The extent in a response. Null if it has no size, because some services return such an extent for a single point. */
function readExtent(json: ExtentJSON | null | undefined, reference: SpatialReference): Extent | null {
  if (!json) return null
  const extent = joinAtDateLine(
    new Extent({ ...json, spatialReference: json.spatialReference ?? reference.toJson() }),
  )
  return extent.getWidth() > 0 && extent.getHeight() > 0 ? convertGeometry(extent, reference) : null
}

/** The map's extent around a point, zoomed in at least to `scale`. */
function getExtentAround(point: Point, scale: number, map?: CorvaneMap | null): Extent {
  if (!map) {
    const { x, y, spatialReference } = point
    return new Extent(x - 0.25, y - 0.25, x + 0.25, y + 0.25, spatialReference)
  }
  return (map.getScale() > scale ? getExtentForScale(map, scale) : map.extent).centerAt(point)
}
