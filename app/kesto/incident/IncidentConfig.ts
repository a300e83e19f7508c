import type { LayerNames } from '../findStoredLayers'

export type DistanceUnit = 'miles' | 'kilometers' | 'feet' | 'meters' | 'yards' | 'nauticalMiles'

/** What a summary calculates for the features in the buffer. */
export type Measure = 'count' | 'area' | 'length' | 'sum' | 'avg' | 'min' | 'max'

export interface SelectedField {
  value?: number
  /** The field's name. */
  expression: string
  label?: string
}

/** An analysis of one layer, or the weather with the layers that show it. */
export interface TabConfig {
  type: 'summary' | 'closest' | 'proximity' | 'weather'
  label?: string
  /** The title of a layer. For the weather, several titles separated by commas. */
  layers?: string
  /** The names that each of these layers had when it was selected. */
  layerNames?: LayerNames[]
  /** The weather service, or an image of the weather. */
  url?: string
  /** What the tab shows in `IncidentAnalysis`, as a list. "out" stands for fields of single features. */
  advConfig?: { url?: string; fields?: (SelectedField & { type: Measure | 'out' })[] } | null
  /** What the tab shows in `SituationAwareness`, by type of statistic. */
  advStat?: { url?: string; stats?: Partial<Record<Measure | 'outFields', SelectedField[]>> } | null
}

/** The settings of both incident widgets. */
export default interface IncidentConfig extends Record<string, unknown> {
  distanceUnits: DistanceUnit
  /** The units' codes. */
  distanceSettings: Record<DistanceUnit, number>
  bufferLabel?: string
  bufferRange: { minimum: number; maximum: number }
  /** The maximum distance of the closest features. */
  maxDistance: number
  enableRouting?: boolean
  tabs: TabConfig[]
  /** The initial settings of a new weather tab. */
  special_layer?: { value: string; label: string; url: string }
  geocodeService?: { url?: string }
  color?: string

  // Only for `SituationAwareness`, which can save its incidents

  geometryService?: { url?: string }
  saveEnabled?: boolean
  /** The id of a layer info. */
  editLayer?: string
  /** The names that this layer had when it was selected. */
  editLayerNames?: LayerNames
  editTemplate?: { prototype?: { attributes?: Record<string, unknown> } } | null
  selectedTemplateIndex?: number
  csvAllFields?: boolean | 'true' | 'false'
  summaryDisplayEnabled?: boolean
}
