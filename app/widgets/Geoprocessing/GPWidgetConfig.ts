import type { GeometryTypeName } from 'corvane/geometry/jsonUtils'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'

/** Information about the service that runs the task. */
export interface ServerInfo {
  /** 0 if the service doesn't report it. */
  currentVersion: number
  /** The service's URL, with a slash at the end. */
  url: string
  /** Whether the service can draw the results of its jobs. */
  hasResultMapServer: boolean
  supportsUpload: boolean
  /** Megabytes. */
  maxUploadFileSize?: number
}

/** How the user provides features: by drawing, from a layer of the map, from a layer's URL, or from a shapefile. */
export type FeatureSetMode = 'draw' | 'layers' | 'url' | 'file'

/** A field in a pop-up or a table. */
export interface ShownField {
  name: string
  alias?: string
  type?: string
}

export interface PopupSetting {
  enablePopup: boolean
  /** Can contain `${FIELD}` placeholders. */
  title: string
  /** The fields to show, in this order. If empty, all fields are shown. */
  fields: ShownField[]
}

/** A service's description of a parameter that consists of features or records. */
export interface RecordSetDescription {
  geometryType?: GeometryTypeName
  spatialReference?: SpatialReferenceJSON
  fields?: (FieldJSON & { visible?: boolean })[]
  /** The table columns to show. */
  output?: { title: string; fields: ShownField[] }
  [key: string]: unknown
}

/** One input or output of the task. */
export interface GPParamConfig {
  name: string
  /** The service's name for the kind of value, such as "GPString" or "GPMultiValue:GPLong". */
  dataType: string
  label?: string
  tooltip?: string
  /** An input is shown unless this is false, an output only if it is true. */
  visible?: boolean
  required?: boolean
  /** Its form depends on `dataType`. For features and records, it is a `RecordSetDescription`. */
  defaultValue?: unknown
  choiceList?: string[] | null
  featureSetMode?: FeatureSetMode
  featureSetUrl?: string
  /** Whether the user can show the features from the URL on the map. */
  showUrlContent?: boolean
  /** The symbol for input features that are drawn or shown. */
  symbol?: SymbolJSON
  /** The renderer for result features. If missing, they get simple symbols. */
  renderer?: RendererJSON | null
  popup?: PopupSetting
  /** The editor to use instead of the default one for `dataType`. */
  editorName?: string
  /** The input whose value this parameter's editor follows. */
  editorDependParamName?: string
  [key: string]: unknown
}

/** The widget runs one task. These settings determine everything that it shows. */
export default interface GPWidgetConfig extends Record<string, unknown> {
  taskUrl?: string
  /** If false, the task runs as a job. */
  isSynchronous?: boolean
  /** Milliseconds between status requests for a job. */
  updateDelay?: number
  helpUrl?: string
  serverInfo?: ServerInfo
  /** Whether the service draws the results. */
  useResultMapServer?: boolean
  /** Whether results become layers and tables that other tools can use. */
  shareResults?: boolean
  showExportButton?: boolean
  /** Whether results can have other fields than the task describes. */
  useDynamicSchema?: boolean
  /** The names of parameters with features, in the order of their layers from top to bottom. */
  layerOrder?: string[]
  inputParams?: GPParamConfig[]
  outputParams?: GPParamConfig[]
}
