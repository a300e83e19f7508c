import TimeSlider from 'corvane/controls/TimeSlider'
import { substitute } from 'corvane/lang'
import type KMLLayer from 'corvane/layers/KMLLayer'
import type Layer from 'corvane/layers/layer'
import TimeExtent from 'corvane/TimeExtent'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import LayerVisibilityOverrides from 'kesto/utils/LayerVisibilityOverrides'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import { fadeIn } from 'toolkit/fade'
import { numberFormat } from 'toolkit/formats'
import isolateText from 'toolkit/isolateText'
import describeTime from './describeTime'
import { loadSliderProperties, type TimeSliderProperties } from './loadSliderProperties'
import type texts from './nls/strings.json'

interface Config extends Record<string, unknown> {
  showLabels?: boolean
}

const fadeTime = 500
/** Pixels to leave at the map's edge if the slider has to move in. */
const gap = 8
/** If there are more stops, their tick marks would overlap. */
const maxTicks = 25
const speeds = [0.5, 1, 2, 4]

/** Plays the map over the time range that its web map specifies. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-timeslider'

  declare config: Config
  layerInfosObj: LayerInfos | null = null
  timeSlider: TimeSlider | null = null
  private button = this.attached<HTMLButtonElement>('noTimeContentNode')
  private timeContentNode = this.attached('timeContentNode')
  private speedNode = this.attached<HTMLSelectElement>('speedContainerNode')
  #layerInfos?: Promise<LayerInfos>
  #properties?: Promise<TimeSliderProperties | null>
  /** Milliseconds per step, as specified by the web map. */
  #stepDuration = 1000
  /** Whether the slider is visible, or will be as soon as its time range is known. */
  #shouldShow = false

  override postCreate(): void {
    super.postCreate()
    const closeButton = this.attached('closeNode')
    labelPanelButton(closeButton, 'close')
    this.speedNode.append(
      ...speeds.map((speed) => new Option(`${numberFormat({}).format(speed)}×`, String(speed))),
    )
    this.speedNode.value = '1'
    // A widget that opens from an icon has room for a hint.
    this.domNode.classList.toggle('with-hint', !!this.closeable)
    this.listen(this.button, 'click', () => this.hasVisibleLayers && void this.showTimeSlider())
    this.listen(closeButton, 'click', () => this.closeTimeSlider())
    this.listen(this.speedNode, 'change', () => this.setSpeed())
    this.updateLayers()
  }

  override startup(): void {
    super.startup()
    this.own(this.map.on('resize', () => this.resize()))
  }

  /** If the user has opened the widget with its icon, shows the slider at once. */
  override onOpen(): void {
    this._initLayerInfosObj().then(
      () => {
        if (this.state !== 'closed' && this.closeable && this.hasVisibleLayers) void this.showTimeSlider()
      },
      (error) => console.error(error),
    )
  }

  override onClose(): void {
    this.closeTimeSlider()
  }

  override destroy(): void {
    this.#shouldShow = false
    this.removeTimeSlider()
    super.destroy()
  }

  override resize(): void {
    this._adaptResponsive()
  }

  _initLayerInfosObj(): Promise<LayerInfos> {
    this.#layerInfos ??= LayerInfos.getInstance(this.map, this.map.itemInfo).then((layerInfos) => {
      if (this.destroyed) return layerInfos
      this.layerInfosObj = layerInfos
      this.own(layerInfos.on('layerInfosIsShowInMapChanged', () => this.updateLayers()))
      this.own(layerInfos.on('layerInfosChanged', () => this.updateLayers()))
      this.updateLayers()
      return layerInfos
    })
    return this.#layerInfos
  }

  /** Updates the button and labels. Without visible layers, there is nothing to play. */
  private updateLayers(): void {
    const { button, hasVisibleLayers } = this
    button.title = this.nls[hasVisibleLayers ? 'enableTips' : 'disableTips']
    button.ariaDisabled = String(!hasVisibleLayers)
    this.attached('hintNode').textContent = button.title
    this.updateLayerLabel()
    if (!hasVisibleLayers && !this.timeContentNode.hidden) this.closeTimeSlider()
  }

  private get hasVisibleLayers(): boolean {
    return this.visibleLayers.length > 0
  }

  private get visibleLayers(): Layer[] {
    return this.map.layers.filter((layer) => this._isTimeTemporalLayer(layer, true))
  }

  _isTimeTemporalLayer(layer: Layer, mustBeVisible = false): boolean {
    const info = this.layerInfosObj?.getLayerInfoById(layer.id)
    if (!info || info.originOperLayer.timeAnimation === false || !layer.useMapTime) return false
    // Another tool may have hidden the layer to show clusters of its features.
    if (mustBeVisible && !layer.visible && !LayerVisibilityOverrides.isShownWithoutTools(info)) return false
    const parts =
      layer.declaredClass === 'corvane.layers.KMLLayer' ? (layer as KMLLayer).getLayers() : [layer]
    return parts.some((part) => part.timeInfo?.timeExtent)
  }

  getTimeSliderProps(): Promise<TimeSliderProperties | null> {
    return (this.#properties ??= loadSliderProperties(this.map))
  }

  async showTimeSlider(): Promise<void> {
    this.#shouldShow = true
    this.button.classList.add('waiting')
    const properties = await this.getTimeSliderProps()
    if (!this.#shouldShow) return
    const hadFocus = this.button === document.activeElement
    this.button.classList.remove('waiting')
    this.button.hidden = true
    this.timeContentNode.hidden = false
    this.domNode.classList.add('show-time-slider')
    if (properties) this.createTimeSlider(properties)
    else this.attached('timeExtentLabelNode').textContent = this.nls.noProperties
    this._adaptResponsive()
    fadeIn(this.timeContentNode, fadeTime)
    if (hadFocus) (this.timeSlider?.playPauseBtn ?? this.attached('closeNode')).focus()
  }

  private createTimeSlider(properties: TimeSliderProperties): void {
    if (this.timeSlider) return
    const { startTime, endTime, thumbCount = 1, numberOfStops, timeStopInterval } = properties
    const { thumbMovingRate = 1000 } = properties
    const slider = new TimeSlider()
    this.timeSlider = slider
    this.map.setTimeSlider(slider)
    const fullExtent = new TimeExtent(startTime, endTime)
    slider.setThumbCount(thumbCount)
    if (numberOfStops || !timeStopInterval)
      slider.createTimeStopsByCount(fullExtent, (numberOfStops || 10) + 1)
    else slider.createTimeStopsByTimeInterval(fullExtent, timeStopInterval.interval, timeStopInterval.units)
    this.#stepDuration = thumbMovingRate
    this.setSpeed()
    if (slider.timeStops.length > maxTicks) slider.setTickCount(0)
    if (slider.thumbCount === 2) slider.setThumbIndexes([0, 1])
    slider.setLoop(true)
    slider.isWaiting = () => this.map.updating
    slider.on('time-extent-change', (timeExtent) => this.updateTimeExtentLabel(timeExtent))
    slider.placeAt(this.attached('sliderContent'), 'first').startup()
  }

  private setSpeed(): void {
    this.timeSlider?.setThumbMovingRate(this.#stepDuration / Number(this.speedNode.value))
  }

  private closeTimeSlider(): void {
    this.#shouldShow = false
    const hadFocus = this.timeContentNode.contains(document.activeElement)
    this.removeTimeSlider()
    this.timeContentNode.hidden = true
    this.button.hidden = false
    this.button.classList.remove('waiting')
    this.domNode.classList.remove('show-time-slider')
    this._adaptResponsive()
    if (hadFocus) this.button.focus()
  }

  /** Removes the slider, so that the map shows all of its time again. */
  removeTimeSlider(): void {
    if (!this.timeSlider) return
    this.timeSlider.destroy()
    this.timeSlider = null
    this.map.setTimeSlider(null)
  }

  updateTimeExtentLabel({ startTime, endTime }: TimeExtent): void {
    const { from, to } = describeTime(startTime!, endTime! > startTime! ? endTime : null)
    const label = this.attached('timeExtentLabelNode')
    label.textContent = to
      ? substitute({ FROMTIME: isolateText(from), ENDTIME: isolateText(to) }, this.nls.timeExtent)
      : from
    label.title = label.textContent
  }

  updateLayerLabel(): void {
    const names = this.config.showLabels ? this._getVisibleTemporalLayerNames() : []
    const label = this.attached('layerLabelsNode')
    label.hidden = !names.length
    label.textContent = label.title = `${this.nls.layers}${names.join(', ')}`
  }

  _getVisibleTemporalLayerNames(): string[] {
    return this.visibleLayers.map(({ id }) => this.layerInfosObj!.getLayerInfoById(id)?.title ?? '')
  }

  /** Uses larger controls on phones, and moves the widget back inside the map if it has grown beyond the edge. */
  _adaptResponsive(): void {
    const { domNode } = this
    domNode.classList.toggle('mobile-time-slider', appInfo.isRunInMobile)
    this.timeContentNode.classList.toggle('mobile', appInfo.isRunInMobile)
    domNode.style.translate = ''
    const [box, map] = [domNode.getBoundingClientRect(), this.map.root.getBoundingClientRect()]
    if (box.right > map.right) domNode.style.translate = `${map.right - gap - box.right}px 0`
    else if (box.left < map.left) domNode.style.translate = `${map.left + gap - box.left}px 0`
  }
}
