/** In what the two widgets for incidents differ. */
export default interface Twin {
  /** What the ids of its elements begin with. */
  ids: string
  /** What its style classes begin with. */
  classes: string
  /** How far above the least distance the slider begins. */
  start: number
  /** Whether features are looked for whenever their tab is shown, and not only around a new incident. */
  looksAgain: boolean
  /** Whether a way leads from the incident to a feature; else it leads to the incident. */
  leadsAway: boolean
  /** Whether lines and areas have no distances to tell. */
  measuresPointsOnly: boolean
  /** Whether dates are written as in the layer's pop-up. */
  datesOfPopup: boolean
  /** Whether the layer of a summary is left as it is. */
  leavesSummaryLayers: boolean
  /** Whether areas and lengths have decimals, and nothing else; otherwise all small numbers have. */
  tellsDecimals: boolean
  /** Whether an empty list can be downloaded. */
  offersEmptyList: boolean
  /** Whether a download is called by the id of its layer; else by the title. */
  namesFilesById: boolean
  /** Whether the map ends above the widget; else the widget lies on it. */
  takesRoom: boolean
  /** Whether the weather's service hears which element asks. */
  namesElement: boolean
  /** Whether a weather tab with a label of its own shows a picture. */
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
