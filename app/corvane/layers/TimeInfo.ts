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
  /** Whether the data keeps growing or changing. */
  hasLiveData?: boolean
  exportOptions?: LayerTimeOptionsJSON | null
}

/** The time that a layer's or a service's data covers, and the fields that contain it. */
export default class TimeInfo {
  readonly declaredClass = 'corvane.layers.TimeInfo'
  static readonly UNIT_UNKNOWN = 'corvaneTimeUnitsUnknown'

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
