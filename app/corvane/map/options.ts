import type Extent from '../geometry/Extent'
import type { ExtentJSON, PointJSON } from '../geometry/Geometry'
import type Point from '../geometry/Point'
import type InfoWindowBase from '../InfoWindowBase'
import type SpatialReference from '../SpatialReference'
import type { LevelOfDetail, ScaleLimits } from './Scales'
import type { Cover } from './ViewState'

/** What a map shows. In saved configurations, numbers may be strings. */
export interface View {
  extent?: Extent | ExtentJSON
  /** A point, or longitude and latitude. */
  center?: Point | PointJSON | [number, number]
  /** The level. `scale` is only used without it. */
  zoom?: number | string
  scale?: number | string
  /** Whether to show all of `extent`, instead of using the nearest level. */
  fitExtent?: boolean
  /** What covered the map when this view was set. If that is different now, the map shifts to show the same. */
  cover?: Cover
}

/** Options for a new map. The view among them is its home view. */
export interface MapOptions extends ScaleLimits, View {
  /** What the map shows at first instead of its home view, which fills in whatever is missing here. */
  firstView?: View
  /** Replaces the levels of the lowest layer. */
  lods?: LevelOfDetail[]
  spatialReference?: SpatialReference
  /** The name of the basemap, which `getBasemap` returns. */
  basemap?: string
  infoWindow?: InfoWindowBase
  showInfoWindowOnClick?: boolean
  /** Whether there are zoom buttons; `slider` is another name for it. */
  isZoomSlider?: boolean
  slider?: boolean
  showAttribution?: boolean
  /** Whether the map repeats the world beyond the date line. */
  wrapAround180?: boolean
  /** If this is false, the caller has to call `resize`. */
  autoResize?: boolean
}
