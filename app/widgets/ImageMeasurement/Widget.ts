import ImageServiceMeasure, { type ImageServiceMeasureOptions } from 'corvane/controls/ImageServiceMeasure'
import type ImageServiceLayerMixin from 'corvane/layers/ImageServiceLayerMixin'
import type Layer from 'corvane/layers/layer'
import whenLoaded from 'corvane/layers/whenLoaded'
import BaseWidget from 'kesto/BaseWidget'
import make from 'toolkit/make'
import defaults from './config.json'
import findMeasuredLayer, { type MeasuredLayer } from './findMeasuredLayer'
import type texts from './nls/strings.json'

export interface ImageMeasurementConfig extends Record<string, unknown> {
  ImageMeasurement?: MeasuredLayer &
    Pick<
      ImageServiceMeasureOptions,
      'displayMeasureResultInPopup' | 'linearUnit' | 'angularUnit' | 'areaUnit' | 'displayOperations'
    >
}

/** Measures locations, distances, areas, and heights in the images of one of the map's layers. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-ImageMeasurement'
  static override defaults = defaults

  override name = 'ImageMeasurement'
  declare config: ImageMeasurementConfig
  declare defaults: typeof defaults
  /** Null until its layer has loaded. */
  imageServiceMeasureWidget: ImageServiceMeasure | null = null

  private isStarted = false

  override startup(): void {
    if (this.isStarted) return
    this.isStarted = true
    super.startup()
    const id = findMeasuredLayer(this.map, this.config.ImageMeasurement)?.id
    const layer = id ? this.map.getLayer(id) : undefined
    this.setLayer(layer)
    if (!id || layer) return
    // A layer is added to the map when its service responds, which can take a while.
    const handle = this.own(
      this.map.on('layer-add', ({ layer }) => {
        if (layer.id !== id) return
        handle.remove()
        this.setLayer(layer)
      }),
    )
  }

  /** The ID of the last layer with exactly this title. */
  _getLayerId(title: string): string | undefined {
    return findMeasuredLayer(this.map, { layerTitle: title })?.id
  }

  private setLayer(layer: Layer | undefined): void {
    void this.load(
      () => layer && whenLoaded(layer),
      () => this.createControl(layer as ImageServiceLayerMixin | undefined),
      this.domNode,
    )
  }

  private createControl(layer: ImageServiceLayerMixin | undefined): void {
    const configured = { ...this.defaults.ImageMeasurement, ...this.config.ImageMeasurement }
    const { layerTitle: _title, layerId: _id, layerUrl: _url, ...options } = configured
    this.imageServiceMeasureWidget?.destroy()
    const control = new ImageServiceMeasure(
      { ...options, map: this.map, layer, layout: 'toolbar' },
      this.attached('measureWidgetDiv').appendChild(make('div')),
    )
    this.imageServiceMeasureWidget = this.own(control)
    control.startup()
  }

  override onClose(): void {
    this.imageServiceMeasureWidget?.deactivate()
  }
}
