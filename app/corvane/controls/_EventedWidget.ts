import Control from 'toolkit/Control'

/** Base class of this API's controls. Calling one of their hooks also fires its event. */
// biome-ignore lint/suspicious/noExplicitAny: a control that declares no events takes any
export default class _EventedWidget<Events extends object = Record<string, any>> extends Control<Events> {
  readonly declaredClass: string = 'corvane.controls._EventedWidget'
}
