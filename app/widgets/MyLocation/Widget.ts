import LocateButton, { type LocateButtonOptions, type LocateEvent } from 'corvane/controls/LocateButton'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import type texts from './nls/strings.json'

/** A button that moves the map to the device's location and, unless configured otherwise, follows it. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-mylocation'

  geoLocate: LocateButton | null = null
  private button = document.createElement('button')

  override startup(): void {
    super.startup()
    const { button, nls } = this
    button.type = 'button'
    button.className = 'place-holder kesto-map-tool'
    button.title = nls.title
    this.domNode.append(button)
    if (navigator.geolocation as Geolocation | undefined) {
      button.ariaPressed = 'false'
      this.listen(button, 'click', () => this.onLocationClick())
    } else {
      button.ariaDisabled = 'true'
      button.title = nls.browserError
    }
  }

  /** A second click stops locating, even before the first position has arrived. */
  onLocationClick(): void {
    const { button } = this
    if (button.ariaPressed === 'true') {
      this.stop()
      return
    }
    this._createGeoLocate()
    void this.geoLocate!.locate()
    button.classList.add('locating')
    button.ariaPressed = 'true'
  }

  private stop(): void {
    this.domNode.classList.remove('onCenter')
    this.button.classList.remove('locating', 'tracking')
    this.button.ariaPressed = 'false'
    this._destroyGeoLocate()
  }

  _createGeoLocate(): void {
    this._destroyGeoLocate()
    const options = (this.config['locateButton'] ?? {}) as LocateButtonOptions
    const geoLocate = new LocateButton({ useTracking: true, ...options, map: this.map, centerAt: true })
    this.geoLocate = geoLocate
    geoLocate.startup()
    geoLocate.on('locate', (event) => this.onLocate(event))
  }

  onLocate({ error }: LocateEvent): void {
    const { button } = this
    const isFirst = button.classList.contains('locating')
    button.classList.remove('locating')
    const isFollowing = !!this.geoLocate?.useTracking
    button.classList.toggle('tracking', isFollowing)
    if (!error) {
      this.domNode.classList.add('onCenter')
      return
    }
    console.error(error)
    // If the user refuses to share the location, don't ask again until the next click.
    const isRefused = 'code' in error && error.code === error.PERMISSION_DENIED
    if (isRefused || !isFollowing) this.stop()
    // While following the device, an occasional error isn't worth a message.
    if (isFirst) new Message({ text: this.nls.failureFinding })
  }

  _destroyGeoLocate(): void {
    this.geoLocate?.destroy()
    this.geoLocate = null
  }

  override destroy(): void {
    this._destroyGeoLocate()
    super.destroy()
  }
}
