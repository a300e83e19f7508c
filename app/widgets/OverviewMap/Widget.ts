import OverviewMap, { type OverviewMapOptions } from 'corvane/controls/OverviewMap'
import type { Position } from 'kesto/AppConfig'
import BaseWidget from 'kesto/BaseWidget'
import overlays from 'kesto/overlays'
import { addToPage } from 'kesto/positioning'
import { after } from 'toolkit/aspect'
import type Handle from 'toolkit/Handle'
import cornerOf from './corner'
import type texts from './nls/strings.json'

export interface Config extends Record<string, unknown> {
  overviewMap?: OverviewMapOptions
}

const size = { width: 200, height: 200 }

/** A small overview in a corner of the map, which always shows the current basemap. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-overview'

  declare config: Config
  overviewControl: OverviewMap | null = null
  /** Whether the overview is expanded. Preserved while the widget is closed, and when the overview is recreated. */
  _showExpanded = false
  _handles: Handle[] = []

  override startup(): void {
    super.startup()
    this.createOverviewMap()
    this.own(
      this.map.on('layer-add', ({ layer }) => {
        if (layer._basemapGalleryLayerType) this.recreate()
      }),
    )
  }

  override setPosition(position: Position): void {
    this.position = position
    const element = document.getElementById(this.map.id)
    if (element) addToPage(this.domNode, element)
    if (this.started) this.onPositionChange(position)
  }

  override onPositionChange(position: Position): void {
    this.position = position
    if (!this.config.overviewMap?.attachTo) this.recreate()
  }

  override onOpen(): void {
    if (!this.overviewControl) this.createOverviewMap(this._showExpanded)
  }

  override onClose(): void {
    this._destroyOverviewMap()
  }

  override onReceiveData(name: string): void {
    if (name === 'BasemapGallery') this.recreate()
  }

  override destroy(): void {
    this._destroyOverviewMap()
    super.destroy()
  }

  /** Recreates the overview, unless the widget is closed. */
  private recreate(): void {
    if (!this.overviewControl) return
    this._destroyOverviewMap()
    this.createOverviewMap(this._showExpanded)
  }

  createOverviewMap(visible = this.config.overviewMap?.visible): void {
    const { map, config, position, domNode } = this
    const attachTo = config.overviewMap?.attachTo || cornerOf(position)
    const control = new OverviewMap({
      maximizeButton: true,
      ...config.overviewMap,
      map,
      attachTo,
      visible: false,
      expandFactor: 2,
      ...size,
    })
    this.overviewControl = control
    this._handles = [
      after(control, 'show', () => this._afterOverviewShow()),
      after(control, 'hide', () => this._afterOverviewHide()),
    ]
    // If no corner is configured, use the one that the overview uses by default.
    this._updateDomPosition(control.attachTo)
    control.placeAt(domNode)
    control.own(overlays.registerCorner(control.domNode))
    control.startup()
    if (visible) control.show()
  }

  _destroyOverviewMap(): void {
    for (const handle of this._handles.splice(0)) handle.remove()
    this.overviewControl?.destroy()
    this.overviewControl = null
  }

  _afterOverviewShow(): void {
    this._showExpanded = true
    Object.assign(this.domNode.style, { width: `${size.width}px`, height: `${size.height}px` })
  }

  _afterOverviewHide(): void {
    this._showExpanded = false
    Object.assign(this.domNode.style, { width: 'auto', height: 'auto' })
  }

  /** Corners refer to the screen, so right-to-left pages don't mirror them. */
  _updateDomPosition(corner = ''): void {
    const [edge, side] = corner.split('-')
    const getInset = (name: string) => (name === edge || name === side ? '0px' : 'auto')
    Object.assign(this.domNode.style, {
      position: 'absolute',
      zIndex: String(this.position.zIndex ?? ''),
      top: getInset('top'),
      bottom: getInset('bottom'),
      left: getInset('left'),
      right: getInset('right'),
      width: 'auto',
    })
  }
}
