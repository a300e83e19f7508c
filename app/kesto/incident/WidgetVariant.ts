/** The differences between the two incident widgets. */
export default interface WidgetVariant {
  /** The prefix of its elements' IDs. */
  idPrefix: string
  /** The prefix of its class names. */
  classPrefix: string
  /** How far above the minimum distance the slider starts. */
  startOffset: number
  /** Whether features are searched for each time their tab opens, and not only for a new incident. */
  searchesOnOpen: boolean
  /** Whether directions lead from the incident to a feature, instead of the other way around. */
  startsAtIncident: boolean
  /** Whether distances are only shown for incidents that are points. */
  measuresPointsOnly: boolean
  /** Whether dates have the format of the layer's pop-up. */
  usesPopupDates: boolean
  /** Whether opening a summary doesn't show its layer on the map. */
  keepsSummaryLayersHidden: boolean
  /** Whether only areas and lengths have decimals. Otherwise, all small numbers have them. */
  hasOnlyMeasureDecimals: boolean
  /** Whether an empty list can be downloaded. */
  canDownloadEmptyList: boolean
  /** Whether a download is named after the ID of its layer instead of the title. */
  namesFilesById: boolean
  /** Whether the map ends above the widget. Otherwise, the widget covers the map. */
  reservesSpace: boolean
  /** Whether requests to the weather service include the ID of the widget's element. */
  sendsElementId: boolean
  /** Whether a weather tab with its own label shows an image. */
  hasWeatherImages: boolean
}

export const analysis: WidgetVariant = {
  idPrefix: '',
  classPrefix: 'IMT',
  startOffset: 10,
  searchesOnOpen: true,
  startsAtIncident: false,
  measuresPointsOnly: false,
  usesPopupDates: false,
  keepsSummaryLayersHidden: false,
  hasOnlyMeasureDecimals: false,
  canDownloadEmptyList: false,
  namesFilesById: false,
  reservesSpace: false,
  sendsElementId: true,
  hasWeatherImages: false,
}

export const awareness: WidgetVariant = {
  idPrefix: 'SA_',
  classPrefix: 'SAT',
  startOffset: 0,
  searchesOnOpen: false,
  startsAtIncident: true,
  measuresPointsOnly: true,
  usesPopupDates: true,
  keepsSummaryLayersHidden: true,
  hasOnlyMeasureDecimals: true,
  canDownloadEmptyList: true,
  namesFilesById: true,
  reservesSpace: true,
  sendsElementId: false,
  hasWeatherImages: true,
}
