/** A message from a network service about a request. */
export default class NAMessage {
  static readonly TYPE_INFORMATIVE = 0
  static readonly TYPE_PROCESS_DEFINITION = 1
  static readonly TYPE_PROCESS_START = 2
  static readonly TYPE_PROCESS_STOP = 3
  static readonly TYPE_WARNING = 50
  static readonly TYPE_ERROR = 100
  static readonly TYPE_EMPTY = 101
  static readonly TYPE_ABORT = 200

  readonly declaredClass = 'corvane.tasks.NAMessage'
  type: number | null = null
  description: string | null = null

  constructor(json?: { type?: number; description?: string } | null) {
    Object.assign(this, json)
  }
}
