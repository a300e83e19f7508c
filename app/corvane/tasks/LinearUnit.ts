/** A distance as a tool's input or output. */
export default class LinearUnit {
  readonly declaredClass = 'corvane.tasks.LinearUnit'
  distance = 0
  /** The service's name for the unit, one of `corvane/units`. */
  units: string | null = null

  constructor(json?: { distance?: number; units?: string | null } | null) {
    Object.assign(this, json)
  }

  toJson(): { distance?: number; units?: string } {
    const { distance, units } = this
    return { ...(distance && { distance }), ...(units && { units }) }
  }
}
