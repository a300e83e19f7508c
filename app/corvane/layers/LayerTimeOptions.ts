export interface LayerTimeOptionsJSON {
  useTime?: boolean
  timeDataCumulative?: boolean
  timeOffset?: number | null
  timeOffsetUnits?: string | null
}

/** How a layer of a map service follows the map's time. */
export default class LayerTimeOptions {
  readonly declaredClass = 'corvane.layers.LayerTimeOptions'
  useTime: boolean
  /** Shows all data up to the end of the map's time. */
  timeDataCumulative: boolean
  timeOffset: number | null
  timeOffsetUnits: string | null

  constructor(json: LayerTimeOptionsJSON = {}) {
    this.useTime = json.useTime ?? true
    this.timeDataCumulative = json.timeDataCumulative ?? false
    this.timeOffset = json.timeOffset ?? null
    this.timeOffsetUnits = json.timeOffsetUnits ?? null
  }

  toJson(): LayerTimeOptionsJSON {
    const { useTime, timeDataCumulative, timeOffset, timeOffsetUnits } = this
    return { useTime, timeDataCumulative, ...(timeOffset && { timeOffset, timeOffsetUnits }) }
  }
}
