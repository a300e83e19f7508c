import type { GeometryTypeName } from 'corvane/geometry/jsonUtils'
import type { RendererJSON } from 'corvane/renderers/Renderer'
import type { SpatialReferenceJSON } from 'corvane/SpatialReference'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { FieldJSON } from 'corvane/tasks/FeatureSet'

/** What is known of the service that has the task. */
export interface ServerInfo {
  /** 0 where the service doesn't tell. */
  currentVersion: number
  /** The service's address, with a slash at its end. */
  url: string
  /** The service can draw the results of its jobs. */
  hasResultMapServer: boolean
  supportsUpload: boolean
  /** Megabytes. */
  maxUploadFileSize?: number
}

/** How the user gives features: drawn, from a layer of the map, from a layer at an address, from a shapefile. */
export type FeatureSetMode = 'draw' | 'layers' | 'url' | 'file'

/** A field as a pop-up or a table shows it. */
export interface ShownField {
  name: string
  alias?: string
  type?: string
}

export interface PopupSetting {
  enablePopup: boolean
  /** With `${FIELD}` for values. */
  title: string
  /** In their order; without any, all. */
  fields: ShownField[]
}

/** What a service tells of a parameter that takes or gives features or records. */
export interface DescribedRecords {
  geometryType?: GeometryTypeName
  spatialReference?: SpatialReferenceJSON
  fields?: (FieldJSON & { visible?: boolean })[]
  /** The columns of a table that are shown. */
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
  /** Its form depends on `dataType`; features and records are described here as well. */
  defaultValue?: unknown
  choiceList?: string[] | null
  featureSetMode?: FeatureSetMode
  featureSetUrl?: string
  /** The features at the address can be looked at on the map. */
  showUrlContent?: boolean
  /** Of features that are drawn or shown as an input. */
  symbol?: SymbolJSON
  /** Of features that are a result; without it, plain symbols. */
  renderer?: RendererJSON | null
  popup?: PopupSetting
  /** An editor in the place of the one that fits `dataType`. */
  editorName?: string
  /** The input whose value this one's editor follows. */
  editorDependParamName?: string
  [key: string]: unknown
}

/** The widget runs one task; all that it shows follows from this. */
export default interface GPWidgetConfig extends Record<string, unknown> {
  taskUrl?: string
  /** Otherwise the task runs as a job. */
  isSynchronous?: boolean
  /** Milliseconds between two questions about a job. */
  updateDelay?: number
  helpUrl?: string
  serverInfo?: ServerInfo
  /** The service draws the results. */
  useResultMapServer?: boolean
  /** Results become layers and tables that other tools can use. */
  shareResults?: boolean
  showExportButton?: boolean
  /** Results may have other fields than the task describes. */
  useDynamicSchema?: boolean
  /** Names of parameters with features, the one that lies on top first. */
  layerOrder?: string[]
  inputParams?: GPParamConfig[]
  outputParams?: GPParamConfig[]
}
