import LayerSwipe from 'corvane/controls/LayerSwipe'
import type Layer from 'corvane/layers/layer'
import BaseWidget from 'kesto/BaseWidget'
import findLayersOnMap, { namesBeside, namesOf } from 'kesto/findLayersOnMap'
import type { LayerNames } from 'kesto/findStoredLayers'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type texts from './nls/strings.json'

export interface Config extends Record<string, unknown> {
  style?: 'vertical' | 'horizontal' | 'scope' | (string & {})
  /** The id of the layer that is swiped at first. */
  layer?: string
  /** What it was called when it was chosen. */
  layerNames?: LayerNames
}

/** Lets the user wipe a layer aside to compare it with what lies beneath; without layers, the base map. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-swipe'

  declare config: Config
  loaded = false
  swipeControl: LayerSwipe | null = null
  layerInfosObj: LayerInfos | null = null
  /** Whether the swipe is on. */
  open = false
  _isFirst = true
  /** The id of the layer that is swiped; empty for the base map. */
  _currentLayerId = ''
  swipeIcon = this.attached('swipeIcon')
  swipeLayers = this.attached<HTMLSelectElement>('swipeLayers')
  /** The configured layer, until it is there or the user has chosen; its service may answer late. */
  #wished = ''

  override postCreate(): void {
    super.postCreate()
    if (this.config.style === 'scope') this.attached('hintNode').textContent = this.nls.spyglassText
    this.listen(this.swipeLayers, 'change', () => this.onSwipeLayersChange())
    this.listen(this.swipeIcon, 'click', () => this.toggle())
    this.showState()
  }

  /** Opened once more while it is open, the widget switches the swipe off and on. */
  override onOpen(): void {
    this.toggle()
  }

  override onClose(): void {
    if (this.open) this._disableSwipe()
  }

  override destroy(): void {
    this.destroySwipeControl()
    super.destroy()
  }

  private toggle(): void {
    if (this.open) this._disableSwipe()
    else if (this.loaded) this._enableSwipe()
    else
      void this.load(
        () => LayerInfos.getInstance(this.map, this.map.itemInfo),
        (layerInfos) => {
          this.bind(layerInfos)
          // It may have been closed in the meantime.
          if (this.state !== 'closed') this._enableSwipe()
        },
      )
  }

  private bind(layerInfos: LayerInfos): void {
    this.layerInfosObj = layerInfos
    this.loaded = true
    this.swipeIcon.classList.add('swipe-icon-loaded')
    const follow = () => this._isFirst || this.followLayers()
    this.own(layerInfos.on('layerInfosChanged', follow))
    this.own(layerInfos.on('layerInfosIsShowInMapChanged', follow))
    // The model doesn't tell of a base map's layers.
    this.own(this.map.on('layer-add', ({ layer }) => void (layer._basemapGalleryLayerType && follow())))
  }

  _enableSwipe(): void {
    this.open = true
    if (this._isFirst) {
      this._isFirst = false
      this.#wished = this.config.layer ?? ''
      this.followLayers()
    } else this.swipeControl?.enable()
    this.showState()
  }

  _disableSwipe(): void {
    this.open = false
    this.swipeControl?.disable()
    this.showState()
  }

  private showState(): void {
    const { open, nls, swipeIcon } = this
    swipeIcon.title = swipeIcon.ariaLabel = open ? nls.disableTips : nls.enableTips
    swipeIcon.ariaPressed = String(open)
    this.swipeLayers.disabled = !open
  }

  onSwipeLayersChange(): void {
    this._currentLayerId = this.swipeLayers.value
    this.#wished = ''
    this.followLayers()
  }

  /** The chosen layer stays, also hidden, for as long as it is on the map; then the first that shows takes its place. */
  private followLayers(): void {
    const stored = namesBeside(this.#wished, this.config.layerNames)
    const [wished] = findLayersOnMap([stored], this.layerInfosObj!.getLayerInfoArray(), namesOf, this.map)
    if (wished) {
      this._currentLayerId = wished.id
      this.#wished = ''
    }
    const infos = this._getVisibleLayerInfos(this._currentLayerId)
    if (!infos.some(({ id }) => id === this._currentLayerId)) this._currentLayerId = infos[0]?.id ?? ''
    this._setOptionsOfSwipeLayers(infos)
    const layers = this._getLayerParams(this._currentLayerId)
    const swiped = this.swipeControl?.layers ?? []
    if (layers.length === swiped.length && layers.every((layer) => swiped.includes(layer))) return
    const place = this.swipeControl?.place
    this.destroySwipeControl()
    if (layers.length) this.createSwipeControl(layers, place)
  }

  /** Those that show, and the current one in any case. */
  _getVisibleLayerInfos(currentId = ''): LayerInfo[] {
    return this.layerInfosObj!.getLayerInfoArray().filter(
      (info) => info.isShowInMap() || info.id === currentId,
    )
  }

  _setOptionsOfSwipeLayers(infos: LayerInfo[]): void {
    const invisible = this.nls.invisible
    this.swipeLayers.replaceChildren(
      ...infos.map((info) => {
        const isChosen = info.id === this._currentLayerId
        // The mark keeps the parenthesis at its end on a page from right to left.
        const label = info.isShowInMap() ? info.title : `${info.title}(${invisible})\u200e`
        return new Option(label, info.id, isChosen, isChosen)
      }),
    )
  }

  /** The map's layers of an entry, which may be several; without an entry, those of the base map. */
  _getLayerParams(layerId: string): Layer[] {
    const { map } = this
    const layerInfos = this.layerInfosObj!
    const ids: string[] = []
    if (layerId)
      layerInfos.getLayerInfoById(layerId)?.traversal((info) => {
        ids.push(info.id)
      })
    else ids.push(...layerInfos.getBasemapLayers().map(({ id }) => id))
    return ids.flatMap((id) => map.getLayer(id) ?? [])
  }

  createSwipeControl(layers: Layer[], place?: { left: number; top: number }): void {
    const { map, open: enabled } = this
    const control = new LayerSwipe({ ...place, enabled, type: this.config.style || 'vertical', map, layers })
    this.swipeControl = control
    control.startup()
    // Above the layers, and below pop-ups and the other widgets.
    control.placeAt(map.root, 'after')
  }

  destroySwipeControl(): void {
    this.swipeControl?.destroy()
    this.swipeControl = null
  }
}
