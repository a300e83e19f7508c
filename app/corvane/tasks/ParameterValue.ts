/** A result of a tool. */
export default class ParameterValue<Value = unknown> {
  readonly declaredClass = 'corvane.tasks.ParameterValue'
  paramName = ''
  /** The service's name for the value's type, such as "GPString". */
  dataType = ''
  value!: Value

  constructor(json?: { paramName?: string; dataType?: string; value?: Value } | null) {
    Object.assign(this, json)
  }
}
