import Control from 'toolkit/Control'

/** Base of the map's pop-up windows. */
export default class InfoWindowBase extends Control {
  readonly declaredClass: string = 'corvane.InfoWindowBase'
}
