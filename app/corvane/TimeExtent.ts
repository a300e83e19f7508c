export default class TimeExtent {
  readonly declaredClass = 'corvane.TimeExtent'
  startTime: Date | null
  endTime: Date | null

  /** Accepts nothing, a start and an end, or a service's pair of timestamps in milliseconds. */
  constructor(start?: Date | number | null | [number | null, number | null], end?: Date | number | null) {
    const [first, last] = Array.isArray(start) ? start : [start, end]
    this.startTime = first == null ? null : new Date(first)
    this.endTime = last == null ? null : new Date(last)
  }

  toJson(): [number | null, number | null] {
    return [this.startTime?.getTime() ?? null, this.endTime?.getTime() ?? null]
  }
}
