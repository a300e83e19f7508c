import TimeExtent from '../TimeExtent'
import LayerTimeOptions, { type LayerTimeOptionsJSON } from './LayerTimeOptions'

export interface TimeInfoJSON {
  startTimeField?: string | null
  endTimeField?: string | null
  trackIdField?: string | null
  timeExtent?: [number | null, number | null] | null
  timeReference?: { timeZone: string; respectsDaylightSaving: boolean } | null
  timeInterval?: number
  timeIntervalUnits?: string
  /** Whether the data go on growing or changing. */
  hasLiveData?: boolean
  exportOptions?: LayerTimeOptionsJSON | null
}

/** The time that a layer's or a service's data cover, and the fields that hold it. */
export default class TimeInfo {
  readonly declaredClass = 'corvane.layers.TimeInfo'
  static readonly UNIT_CENTURIES = 'corvaneTimeUnitsCenturies'
  static readonly UNIT_DAYS = 'corvaneTimeUnitsDays'
  static readonly UNIT_DECADES = 'corvaneTimeUnitsDecades'
  static readonly UNIT_HOURS = 'corvaneTimeUnitsHours'
  static readonly UNIT_MILLISECONDS = 'corvaneTimeUnitsMilliseconds'
  static readonly UNIT_MINUTES = 'corvaneTimeUnitsMinutes'
  static readonly UNIT_MONTHS = 'corvaneTimeUnitsMonths'
  static readonly UNIT_SECONDS = 'corvaneTimeUnitsSeconds'
  static readonly UNIT_UNKNOWN = 'corvaneTimeUnitsUnknown'
  static readonly UNIT_WEEKS = 'corvaneTimeUnitsWeeks'
  static readonly UNIT_YEARS = 'corvaneTimeUnitsYears'

  startTimeField: string | null
  endTimeField: string | null
  trackIdField: string | null
  timeExtent: TimeExtent | null
  timeReference: TimeInfoJSON['timeReference']
  timeInterval: number
  timeIntervalUnits: string
  hasLiveData: boolean
  exportOptions: LayerTimeOptions | null

  constructor(json: TimeInfoJSON) {
    this.startTimeField = json.startTimeField || null
    this.endTimeField = json.endTimeField || null
    this.trackIdField = json.trackIdField || null
    this.timeExtent = json.timeExtent ? new TimeExtent(json.timeExtent) : null
    this.timeReference = json.timeReference ?? null
    this.timeInterval = json.timeInterval ?? 0
    this.timeIntervalUnits = json.timeIntervalUnits ?? TimeInfo.UNIT_UNKNOWN
    this.hasLiveData = json.hasLiveData ?? false
    this.exportOptions = json.exportOptions ? new LayerTimeOptions(json.exportOptions) : null
  }
}
