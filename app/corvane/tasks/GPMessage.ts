export interface MessageJSON {
  type: string
  description: string
}

/** A message from a tool about its work. */
export default class GPMessage {
  static readonly TYPE_INFORMATIVE = 'corvaneJobMessageTypeInformative'
  static readonly TYPE_PROCESS_DEFINITION = 'corvaneJobMessageTypeProcessDefinition'
  static readonly TYPE_PROCESS_START = 'corvaneJobMessageTypeProcessStart'
  static readonly TYPE_PROCESS_STOP = 'corvaneJobMessageTypeProcessStop'
  static readonly TYPE_WARNING = 'corvaneJobMessageTypeWarning'
  static readonly TYPE_ERROR = 'corvaneJobMessageTypeError'
  static readonly TYPE_EMPTY = 'corvaneJobMessageTypeEmpty'
  static readonly TYPE_ABORT = 'corvaneJobMessageTypeAbort'

  readonly declaredClass = 'corvane.tasks.GPMessage'
  /** One of the class's constants. */
  type = ''
  description = ''

  constructor(json?: Partial<MessageJSON> | null) {
    Object.assign(this, json)
  }
}
