import MapHooks from './MapHooks'

/** The ways in which a user can move the map; each can be turned on and off by itself. */
export default class MapSwitches extends MapHooks {
  isPan = true
  isRubberBandZoom = true
  isPinchZoom = true
  isScrollWheelZoom = true
  isDoubleClickZoom = true
  isClickRecenter = false
  isKeyboardNavigation = true

  enablePan = () => void (this.isPan = true)
  disablePan = () => void (this.isPan = false)
  enableRubberBandZoom = () => void (this.isRubberBandZoom = true)
  disableRubberBandZoom = () => void (this.isRubberBandZoom = false)
  enablePinchZoom = () => void (this.isPinchZoom = true)
  disablePinchZoom = () => void (this.isPinchZoom = false)
  enableScrollWheelZoom = () => void (this.isScrollWheelZoom = true)
  disableScrollWheelZoom = () => void (this.isScrollWheelZoom = false)
  enableDoubleClickZoom = () => void (this.isDoubleClickZoom = true)
  disableDoubleClickZoom = () => void (this.isDoubleClickZoom = false)
  enableClickRecenter = () => void (this.isClickRecenter = true)
  disableClickRecenter = () => void (this.isClickRecenter = false)
  enableKeyboardNavigation = () => void (this.isKeyboardNavigation = true)
  disableKeyboardNavigation = () => void (this.isKeyboardNavigation = false)

  /** Enables all of them except recentering on click. */
  enableMapNavigation(): void {
    this.#switchAll(true)
  }

  disableMapNavigation(): void {
    this.#switchAll(false)
  }

  #switchAll(on: boolean): void {
    this.isPan = this.isRubberBandZoom = this.isPinchZoom = this.isScrollWheelZoom = on
    this.isDoubleClickZoom = this.isKeyboardNavigation = on
  }
}
