import type { ExtentJSON } from '../../geometry/Geometry'
import type { GeometryTypeName } from '../../geometry/jsonUtils'
import type { GraphicJSON } from '../../graphic'
import type { FeatureTypeJSON } from '../../layers/FeatureType'
import type { FieldJSON } from '../../layers/Field'
import type LabelClassJSON from '../../layers/labels/LabelClassJSON'
import type { RendererJSON } from '../../renderers/Renderer'
import type { SpatialReferenceJSON } from '../../SpatialReference'

/** A map as a print service takes it, in the parameter "Web_Map_as_JSON". */
export interface PrintDefinition {
  mapOptions: {
    showAttribution: boolean
    extent: ExtentJSON
    spatialReference: SpatialReferenceJSON
    /** In the map's own measure, as on the screen. Without one the paper shows the whole extent. */
    scale?: number
    /** Milliseconds. */
    time?: [start: number | null, end: number | null]
    /** For whom it is printed. Print services that don't know of it write in their own way. */
    reader?: {
      language: string
      timeZone: string
      /** The sheet's own words. */
      texts: Record<string, string>
      /** Names of layers that couldn't be sent. */
      missing: string[]
    }
  }
  /** The bottom one first. */
  operationalLayers: PrintedLayer[]
  exportOptions?: { outputSize: [width: number, height: number]; dpi: number }
  layoutOptions?: {
    titleText?: string
    authorText?: string
    copyrightText?: string
    customTextElements?: Record<string, string>[]
    scaleBarOptions: {
      metricUnit?: string
      metricLabel?: string
      nonMetricUnit?: string
      nonMetricLabel?: string
    }
    legendOptions: { operationalLayers: LegendEntry[] }
  }
}

/** A layer that the legend lists, or some of its sublayers. */
export interface LegendEntry {
  id: string
  subLayerIds?: number[]
}

/**
 * A layer of the printed map, in the words of web maps: one that the print service reads from its own server, by
 * `url` and `layerType` or `type`, or one that travels with the map.
 */
export interface PrintedLayer {
  id: string
  title?: string
  opacity: number
  minScale: number
  maxScale: number
  /** Whose data it shows. */
  copyright?: string
  /** What its classes are about, for the legend. */
  subject?: string
  /** Whether somebody has drawn it over the map, so that no texts stand on it. */
  isSketch?: boolean
  /** The part of the map where it shows, if not everywhere, such as on one side of a swipe. */
  clip?: Partial<Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>>
  url?: string
  token?: string
  layerType?: string
  type?: string
  /** False for one that doesn't follow the map's time. */
  timeAnimation?: boolean
  /** Ids, or the names of a WMS, the bottom one first. */
  visibleLayers?: (number | string)[]
  featureCollection?: { layers: PrintedCollection[] }
  /** The part of the map for which all was sent; paper may show more. */
  covered?: ExtentJSON
  /** Whether the page itself lacks some of it. */
  isIncomplete?: boolean
  /** Who has all that was sent in part, for print services that can draw it as the page does. */
  service?: Partial<PrintedLayer>
  [member: string]: unknown
}

/** Features of one kind of shape, with how they are drawn. */
export interface PrintedCollection {
  layerDefinition: {
    name: string
    geometryType: GeometryTypeName
    drawingInfo?: { renderer?: RendererJSON | null; labelingInfo?: LabelClassJSON[] | null }
    fields?: FieldJSON[]
    /** With these, labels have the names of codes. */
    typeIdField?: string
    types?: FeatureTypeJSON[]
  }
  featureSet: { geometryType: GeometryTypeName; features: GraphicJSON[] }
}
