import commonExtent from '../../geometry/commonExtent'
import Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import type { ExtentJSON, PointJSON } from '../../geometry/Geometry'
import Point from '../../geometry/Point'
import { isLoaded, project } from '../../geometry/projection'
import { getExtentForScale } from '../../geometry/scaleUtils'
import { joined } from '../../geometry/worlds'
import Graphic, { type Attributes } from '../../graphic'
import type InfoTemplate from '../../InfoTemplate'
import type CorvaneMap from '../../map'
import SpatialReference from '../../SpatialReference'
import type MapSymbol from '../../symbols/MapSymbol'
import type { Suggestion } from '../../tasks/locator'
import { nameOfPlace, nameOfRecord } from './nameOf'
import type { AnySuggestion, SearchResult, SearchSource } from './types'

/** A record of a layer, or a place that a geocoding service found. */
interface Found {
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

export type Answer = Suggestion | Found

export interface Context {
  map?: CorvaneMap | null
  /** The source of the response, if known. */
  source?: SearchSource
  /** The scale for showing a single point. */
  zoomScale: number
  isSuggestion?: boolean
}

/** The coordinate system of results: that of the map, or else WGS 84. */
export function referenceOf(map?: CorvaneMap | null): SpatialReference {
  return map?.spatialReference ?? new SpatialReference(4326)
}

/** Converts an item in a source's response to a result. Suggestions of geocoding services are returned unchanged. */
export default function toResult(answer: Answer, context: Context & { isSuggestion?: false }): SearchResult
export default function toResult(answer: Answer, context: Context): AnySuggestion
export default function toResult(answer: Answer, context: Context): AnySuggestion {
  if ('magicKey' in answer) return answer
  const { map, source, isSuggestion = false } = context
  const reference = referenceOf(map)
  const feature = featureOf(answer, reference)
  const { geometry = null, attributes = {} } = feature ?? {}
  const name = source?.featureLayer
    ? nameOfRecord(attributes, source, isSuggestion)
    : nameOfPlace(answer, attributes, geometry, source)
  const own = ownExtent(answer.extent, reference)
  if (own || !(geometry instanceof Point)) return { feature, extent: own ?? commonExtent([geometry]), name }
  const scale = source?.zoomScale || context.zoomScale
  return { feature, extent: extentAround(geometry, scale, map), name, scale }
}

function featureOf(
  { geometry, location, attributes, score, symbol, infoTemplate }: Found,
  reference: SpatialReference,
): Graphic | null {
  if (location) {
    const known = score == null ? { ...attributes } : { ...attributes, score }
    return new Graphic(inReference(new Point(location as PointJSON), reference), null, known)
  }
  if (geometry === undefined) return null
  return new Graphic(geometry && inReference(geometry, reference), symbol, { ...attributes }, infoTemplate)
}

/** Services return the requested coordinate system, but records that are stored in the page keep their own. */
function inReference<T extends Geometry>(geometry: T, reference: SpatialReference): T {
  const { spatialReference: own } = geometry
  return own.equals(reference) || !isLoaded(own) || !isLoaded(reference)
    ? geometry
    : project(geometry, reference)
}

/**
 * The extent that the response contains. For a single point, some services return one without any size: then it's null.
 */
function ownExtent(json: ExtentJSON | null | undefined, reference: SpatialReference): Extent | null {
  if (!json) return null
  const extent = joined(
    new Extent({ ...json, spatialReference: json.spatialReference ?? reference.toJson() }),
  )
  return extent.getWidth() > 0 && extent.getHeight() > 0 ? inReference(extent, reference) : null
}

/** The map's extent around a point, zoomed in at least to `scale`. */
function extentAround(place: Point, scale: number, map?: CorvaneMap | null): Extent {
  if (!map) {
    const { x, y, spatialReference } = place
    return new Extent(x - 0.25, y - 0.25, x + 0.25, y + 0.25, spatialReference)
  }
  return (map.getScale() > scale ? getExtentForScale(map, scale) : map.extent).centerAt(place)
}
