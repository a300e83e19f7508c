import type { LayerNames } from '../findStoredLayers'

export type DistanceUnit = 'miles' | 'kilometers' | 'feet' | 'meters' | 'yards' | 'nauticalMiles'

/** What a summary tells of the features in the buffer. */
export type Measure = 'count' | 'area' | 'length' | 'sum' | 'avg' | 'min' | 'max'

export interface ChosenField {
  value?: number
  /** The field's name. */
  expression: string
  label?: string
}

/** An analysis of one layer, or the weather with the layers that show it. */
export interface TabConfig {
  type: 'summary' | 'closest' | 'proximity' | 'weather'
  label?: string
  /** The title of a layer; of the weather, titles joined by commas. */
  layers?: string
  /** What each of them was called when it was chosen. */
  layerNames?: LayerNames[]
  /** The weather's service, or a picture of it. */
  url?: string
  /** What one of the two widgets shows, as a list; "out" are fields of single features. */
  advConfig?: { url?: string; fields?: (ChosenField & { type: Measure | 'out' })[] } | null
  /** The same of the other widget, by kind. */
  advStat?: { url?: string; stats?: Partial<Record<Measure | 'outFields', ChosenField[]>> } | null
}

/** What both widgets for incidents are set to. */
export default interface IncidentConfig extends Record<string, unknown> {
  distanceUnits: DistanceUnit
  /** The units' codes. */
  distanceSettings: Record<DistanceUnit, number>
  bufferLabel?: string
  bufferRange: { minimum: number; maximum: number }
  /** How far the closest features may be. */
  maxDistance: number
  enableRouting?: boolean
  tabs: TabConfig[]
  /** What a new tab for the weather begins with. */
  special_layer?: { value: string; label: string; url: string }
  geocodeService?: { url?: string }
  color?: string

  // Of the widget that saves its incidents

  geometryService?: { url?: string }
  saveEnabled?: boolean
  /** The id of a layer info. */
  editLayer?: string
  /** What it was called when it was chosen. */
  editLayerNames?: LayerNames
  editTemplate?: { prototype?: { attributes?: Record<string, unknown> } } | null
  selectedTemplateIndex?: number
  csvAllFields?: boolean | 'true' | 'false'
  summaryDisplayEnabled?: boolean
}
