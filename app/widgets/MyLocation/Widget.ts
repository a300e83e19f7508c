import LocateButton, { type LocateButtonOptions, type LocateEvent } from 'corvane/controls/LocateButton'
import BaseWidget from 'kesto/BaseWidget'
import Message from 'kesto/controls/Message'
import type texts from './nls/strings.json'

/** A button that moves the map to the device's location and, unless configured otherwise, follows it. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-mylocation'

  geoLocate: LocateButton | null = null
  private placeHolder = document.createElement('button')

  override startup(): void {
    super.startup()
    const { placeHolder, nls } = this
    placeHolder.type = 'button'
    placeHolder.className = 'place-holder kesto-map-tool'
    placeHolder.title = nls.title
    this.domNode.append(placeHolder)
    if (navigator.geolocation as Geolocation | undefined) {
      placeHolder.ariaPressed = 'false'
      this.listen(placeHolder, 'click', () => this.onLocationClick())
    } else {
      placeHolder.ariaDisabled = 'true'
      placeHolder.title = nls.browserError
    }
  }

  /** A second click stops locating, even before the first position has arrived. */
  onLocationClick(): void {
    const { placeHolder } = this
    if (placeHolder.ariaPressed === 'true') {
      this.stop()
      return
    }
    this._createGeoLocate()
    void this.geoLocate!.locate()
    placeHolder.classList.add('locating')
    placeHolder.ariaPressed = 'true'
  }

  private stop(): void {
    this.domNode.classList.remove('onCenter')
    this.placeHolder.classList.remove('locating', 'tracking')
    this.placeHolder.ariaPressed = 'false'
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
    const { placeHolder } = this
    const isFirst = placeHolder.classList.contains('locating')
    placeHolder.classList.remove('locating')
    const isFollowing = !!this.geoLocate?.useTracking
    placeHolder.classList.toggle('tracking', isFollowing)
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
