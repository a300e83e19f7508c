/** The differences between the two incident widgets. */
export default interface Twin {
  /** The prefix of its elements' IDs. */
  ids: string
  /** The prefix of its class names. */
  classes: string
  /** How far above the minimum distance the slider starts. */
  start: number
  /** Whether features are searched for each time their tab opens, and not only for a new incident. */
  looksAgain: boolean
  /** Whether directions lead from the incident to a feature, instead of the other way around. */
  leadsAway: boolean
  /** Whether distances are only shown for incidents that are points. */
  measuresPointsOnly: boolean
  /** Whether dates have the format of the layer's pop-up. */
  datesOfPopup: boolean
  /** Whether opening a summary doesn't show its layer on the map. */
  leavesSummaryLayers: boolean
  /** Whether only areas and lengths have decimals. Otherwise, all small numbers have them. */
  tellsDecimals: boolean
  /** Whether an empty list can be downloaded. */
  offersEmptyList: boolean
  /** Whether a download is named after the ID of its layer instead of the title. */
  namesFilesById: boolean
  /** Whether the map ends above the widget. Otherwise, the widget covers the map. */
  takesRoom: boolean
  /** Whether requests to the weather service include the ID of the widget's element. */
  namesElement: boolean
  /** Whether a weather tab with its own label shows an image. */
  hasWeatherPictures: boolean
}

export const analysis: Twin = {
  ids: '',
  classes: 'IMT',
  start: 10,
  looksAgain: true,
  leadsAway: false,
  measuresPointsOnly: false,
  datesOfPopup: false,
  leavesSummaryLayers: false,
  tellsDecimals: false,
  offersEmptyList: false,
  namesFilesById: false,
  takesRoom: false,
  namesElement: true,
  hasWeatherPictures: false,
}

export const awareness: Twin = {
  ids: 'SA_',
  classes: 'SAT',
  start: 0,
  looksAgain: false,
  leadsAway: true,
  measuresPointsOnly: true,
  datesOfPopup: true,
  leavesSummaryLayers: true,
  tellsDecimals: true,
  offersEmptyList: true,
  namesFilesById: true,
  takesRoom: true,
  namesElement: false,
  hasWeatherPictures: true,
}
