import Control from 'toolkit/Control'

/** Base of the interface's controls: a hook method of theirs is their event, too. */
// biome-ignore lint/suspicious/noExplicitAny: a control that declares no events takes any
export default class _EventedWidget<Events extends object = Record<string, any>> extends Control<Events> {
  readonly declaredClass: string = 'corvane.controls._EventedWidget'
}
