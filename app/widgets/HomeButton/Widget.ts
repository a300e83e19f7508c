import HomeButton, { type HomeEvent } from 'corvane/controls/HomeButton'
import Extent from 'corvane/geometry/Extent'
import type { ExtentJSON } from 'corvane/geometry/Geometry'
import type { LiveAppConfig } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import type texts from './nls/strings.json'

/** A button on the map that returns it to the initial extent. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-homebutton'

  private homeButton?: HomeButton

  override startup(): void {
    super.startup()
    const { map } = this
    // Listen before the control is created, so that "extent-change" arrives here before "home".
    this.own(map.on('extent-change', () => this.onExtentChange()))
    const configured = this.appConfig.map.mapOptions?.extent
    const extent = configured ? new Extent(configured) : (map._initialExtent ?? map.extent)
    this.homeButton = this.own(new HomeButton({ map, extent }))
    this.homeButton.on('home', (event) => this.onHome(event))
    this.homeButton.placeAt(this)
    this.homeButton.startup()
  }

  override onAppConfigChanged(appConfig: LiveAppConfig, reason: string, changed: unknown): void {
    const extent = (changed as { extent?: ExtentJSON } | undefined)?.extent
    if (reason !== 'mapOptionsChange' || !appConfig || !extent || !this.homeButton) return
    this.homeButton.extent = new Extent(extent)
  }

  onExtentChange(): void {
    this.domNode.classList.remove('inHome')
  }

  /** Marks the map as home, unless the user moved it elsewhere while it was returning. */
  onHome(event?: HomeEvent): void {
    if (event?.error || (event?.extent && !this.map.isAt(event.extent, false, true))) return
    this.domNode.classList.add('inHome')
  }
}
