import ImageServiceMeasure, { type ImageServiceMeasureOptions } from 'corvane/controls/ImageServiceMeasure'
import type ImageServiceLayerMixin from 'corvane/layers/ImageServiceLayerMixin'
import type Layer from 'corvane/layers/layer'
import whenLoaded from 'corvane/layers/whenLoaded'
import BaseWidget from 'kesto/BaseWidget'
import make from 'toolkit/make'
import defaults from './config.json'
import measuredLayer, { type MeasuredLayer } from './measuredLayer'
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

  private isPrepared = false

  override startup(): void {
    if (this.isPrepared) return
    this.isPrepared = true
    super.startup()
    const id = measuredLayer(this.map, this.config.ImageMeasurement)?.id
    const found = id ? this.map.getLayer(id) : undefined
    this.measureOn(found)
    if (!id || found) return
    // A layer is added to the map when its service responds, which can take a while.
    const handle = this.own(
      this.map.on('layer-add', ({ layer }) => {
        if (layer.id !== id) return
        handle.remove()
        this.measureOn(layer)
      }),
    )
  }

  /** The ID of the last layer with exactly this title. */
  _getLayerId(title: string): string | undefined {
    return measuredLayer(this.map, { layerTitle: title })?.id
  }

  private measureOn(layer: Layer | undefined): void {
    void this.load(
      () => layer && whenLoaded(layer),
      () => this.build(layer as ImageServiceLayerMixin | undefined),
      this.domNode,
    )
  }

  private build(layer: ImageServiceLayerMixin | undefined): void {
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
