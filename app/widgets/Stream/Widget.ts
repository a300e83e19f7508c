import type Layer from 'corvane/layers/layer'
import BaseWidget from 'kesto/BaseWidget'
import ViewStack from 'kesto/controls/ViewStack'
import isStreamLayer from './isStreamLayer'
import type texts from './nls/strings.json'
import type { StreamConfig } from './StreamConfig'
import StreamControl from './StreamControl'
import { findStreamLayers, getStreamLayerName } from './setting/utils'

/** Lets users start and stop the map's stream layers, show previous positions, and filter the observations. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-stream'

  declare config: StreamConfig
  viewStack = this.own(new ViewStack({}, this.attached('settingPanel')))
  private streamSelect = this.attached<HTMLSelectElement>('streamSelect')

  override postCreate(): void {
    super.postCreate()
    this.listen(this.streamSelect, 'change', () => {
      this.stopDrawing()
      this.viewStack.switchView(Number(this.streamSelect.value))
    })
    // If a layer's service is slow, the layer is added after the widget has started.
    const update = ({ layer }: { layer: Layer }) => isStreamLayer(layer) && this.listLayers()
    this.own(this.map.on('layer-add', update))
    this.own(this.map.on('layer-remove', update))
    this.own({ remove: () => this.removeControls() })
    this.listLayers()
  }

  override onClose(): void {
    this.stopDrawing()
  }

  /** Turns off all drawing tools, because a hidden one would still draw when the user clicks the map. */
  private stopDrawing(): void {
    for (const control of this.controls) control.drawTool?.deactivate()
  }

  private get controls(): StreamControl[] {
    return this.viewStack.views as StreamControl[]
  }

  private removeControls(): void {
    for (const control of [...this.controls]) this.viewStack.removeView(control)
  }

  private listLayers(): void {
    const { viewStack, map, nls, controls, streamSelect } = this
    const { streamLayers = [] } = this.config
    const { currentView } = viewStack
    const layers = findStreamLayers(map, streamLayers)
    // Keep the controls of layers that are still there, with the user's settings.
    for (const control of [...controls])
      if (layers[streamLayers.indexOf(control.config)] !== control.streamLayer) viewStack.removeView(control)
    for (const [index, config] of streamLayers.entries()) {
      const streamLayer = layers[index]
      const id = `${this.id}_${config.layerId}`
      if (streamLayer && !controls.some((control) => control.config === config))
        viewStack.addView(new StreamControl({ id, map, streamLayer, config, nls }))
    }
    controls.sort((a, b) => streamLayers.indexOf(a.config) - streamLayers.indexOf(b.config))
    streamSelect.replaceChildren(
      ...controls.map(({ config, streamLayer }, index) => {
        return new Option(config.layerName || getStreamLayerName(streamLayer.url!), String(index))
      }),
    )
    const selectedIndex = Math.max(0, controls.indexOf(currentView as StreamControl))
    streamSelect.value = String(selectedIndex)
    viewStack.switchView(selectedIndex)
    const unavailable = streamLayers.filter((_, index) => layers[index] === null)
    const names = unavailable.map(({ layerId, layerName }) => layerName || layerId).join(', ')
    const tip = this.attached('errorTipPanel')
    tip.textContent = controls.length ? `${kestoNls.layerChooserFromMap.failed} ${names}` : nls.noStreamLayer
    tip.hidden = !names && controls.length > 0
    this.attached('selectionPanel').hidden = !controls.length
  }
}
