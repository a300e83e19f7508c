import Scalebar, { type ScalebarOptions } from 'corvane/controls/Scalebar'
import BaseWidget from 'kesto/BaseWidget'
import overlays from 'kesto/overlays'
import portalUtils from 'kesto/portalUtils'
import type texts from './nls/strings.json'

/** A scale bar in the configured units, or else in those of the user or the portal. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-scalebar'

  scalebar: Scalebar | null = null

  override postCreate(): void {
    super.postCreate()
    this.own(overlays.registerMovable(this.domNode))
  }

  override onOpen(): void {
    void this.showScalebar()
  }

  override onClose(): void {
    this.scalebar?.destroy()
    this.scalebar = null
  }

  /** The distance that the bar shows depends on its position on the map. */
  override resize(): void {
    this.scalebar?.show()
  }

  override destroy(): void {
    this.onClose()
    super.destroy()
  }

  private async showScalebar(): Promise<void> {
    const configured = (this.config['scalebar'] ?? {}) as ScalebarOptions
    const scalebarUnit = configured.scalebarUnit || (await this.findUnit())
    // The widget was closed, or closed and opened again, while the portal responded.
    if (this.state === 'closed' || this.destroyed || this.scalebar) return
    const scalebarStyle = configured.scalebarStyle || 'line'
    const options = { ...configured, map: this.map, scalebarUnit, scalebarStyle }
    this.scalebar = new Scalebar(options, this.domNode)
    const { classList } = this.scalebar.domNode
    // The bar is positioned with the widget, not in a corner of the map.
    classList.remove('corvaneScalebar')
    classList.toggle('ruler-style', scalebarStyle === 'ruler')
  }

  private async findUnit(): Promise<string> {
    const units = await portalUtils.getUnits(this.appConfig.portalUrl ?? '')
    return units === 'english' ? 'english' : 'metric'
  }
}
