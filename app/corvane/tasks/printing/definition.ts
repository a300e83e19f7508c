import type { ExtentJSON } from '../../geometry/Geometry'
import type { GeometryTypeName } from '../../geometry/jsonUtils'
import type { GraphicJSON } from '../../graphic'
import type { FeatureTypeJSON } from '../../layers/FeatureType'
import type { FieldJSON } from '../../layers/Field'
import type LabelClassJSON from '../../layers/labels/LabelClassJSON'
import type { RendererJSON } from '../../renderers/Renderer'
import type { SpatialReferenceJSON } from '../../SpatialReference'

/** A map in the format of print services, which is sent as the parameter "Web_Map_as_JSON". */
export interface PrintDefinition {
  mapOptions: {
    showAttribution: boolean
    extent: ExtentJSON
    spatialReference: SpatialReferenceJSON
    /** The scale as the map measures it. Without it, the paper shows the whole extent. */
    scale?: number
    /** In milliseconds. */
    time?: [start: number | null, end: number | null]
    /** The settings of the person who prints. Print services that don't support them use their own. */
    reader?: {
      language: string
      timeZone: string
      /** The texts on the page around the map. */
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
 * A layer of the printed map, in the format of web maps. The print service either reads it from the layer's server, by
 * `url` and `layerType` or `type`, or gets its content with the map.
 */
export interface PrintedLayer {
  id: string
  title?: string
  opacity: number
  minScale: number
  maxScale: number
  /** The source of its data. */
  copyright?: string
  /** What its classes show, for the legend. */
  subject?: string
  /** Whether the user has drawn it over the map, so that no labels may cover it. */
  isSketch?: boolean
  /** The part of the map where it's visible, if not everywhere, such as on one side of a swipe. */
  clip?: Partial<Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>>
  url?: string
  token?: string
  layerType?: string
  type?: string
  /** False if the layer doesn't follow the map's time. */
  timeAnimation?: boolean
  /** Sublayer IDs, or the names of WMS layers, the bottom one first. */
  visibleLayers?: (number | string)[]
  featureCollection?: { layers: PrintedCollection[] }
  /** The part of the map whose content was sent in full. The paper may show more. */
  covered?: ExtentJSON
  /** Whether some content is missing even in the page. */
  isIncomplete?: boolean
  /** The service that has the full content, for print services that can draw it like the page. */
  service?: Partial<PrintedLayer>
  [member: string]: unknown
}

/** Features with the same type of geometry, and how to draw them. */
export interface PrintedCollection {
  layerDefinition: {
    name: string
    geometryType: GeometryTypeName
    drawingInfo?: { renderer?: RendererJSON | null; labelingInfo?: LabelClassJSON[] | null }
    fields?: FieldJSON[]
    /** With these, labels can show names instead of codes. */
    typeIdField?: string
    types?: FeatureTypeJSON[]
  }
  featureSet: { geometryType: GeometryTypeName; features: GraphicJSON[] }
}
