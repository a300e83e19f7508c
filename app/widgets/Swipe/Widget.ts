import LayerSwipe from 'corvane/controls/LayerSwipe'
import type Layer from 'corvane/layers/layer'
import BaseWidget from 'kesto/BaseWidget'
import findLayersOnMap, { getStoredNames, namesOf } from 'kesto/findLayersOnMap'
import type { LayerNames } from 'kesto/findStoredLayers'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import type texts from './nls/strings.json'

export interface Config extends Record<string, unknown> {
  style?: 'vertical' | 'horizontal' | 'scope' | (string & {})
  /** The ID of the layer to swipe at first. */
  layer?: string
  /** The layer's ID, title, and URL when it was selected. */
  layerNames?: LayerNames
}

/** Lets the user swipe a layer aside to compare it with what is below. Without layers, the user swipes the basemap. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-swipe'

  declare config: Config
  loaded = false
  swipeControl: LayerSwipe | null = null
  layerInfosObj: LayerInfos | null = null
  /** Whether the swipe is on. */
  open = false
  _isFirst = true
  /** The ID of the layer that is swiped, or empty for the basemap. */
  _currentLayerId = ''
  swipeIcon = this.attached('swipeIcon')
  swipeLayers = this.attached<HTMLSelectElement>('swipeLayers')
  /**
   * The ID of the configured layer, or of a selected one that was removed, until that is on the map, or the user has
   * selected another one.
   */
  #pendingLayerId = ''

  override postCreate(): void {
    super.postCreate()
    if (this.config.style === 'scope') this.attached('hintNode').textContent = this.nls.spyglassText
    this.listen(this.swipeLayers, 'change', () => this.onSwipeLayersChange())
    this.listen(this.swipeIcon, 'click', () => this.toggle())
    this.showState()
  }

  /** Opening the widget while it's open turns swiping off, or on again. */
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
          this.watchLayers(layerInfos)
          // The widget may have been closed in the meantime.
          if (this.state !== 'closed') this._enableSwipe()
        },
      )
  }

  private watchLayers(layerInfos: LayerInfos): void {
    this.layerInfosObj = layerInfos
    this.loaded = true
    this.swipeIcon.classList.add('swipe-icon-loaded')
    const update = () => this._isFirst || this.updateLayers()
    this.own(layerInfos.on('layerInfosChanged', update))
    this.own(layerInfos.on('layerInfosIsShowInMapChanged', update))
    // The layer model fires no events for layers of the basemap.
    this.own(this.map.on('layer-add', ({ layer }) => void (layer._basemapGalleryLayerType && update())))
  }

  _enableSwipe(): void {
    this.open = true
    if (this._isFirst) {
      this._isFirst = false
      this.#pendingLayerId = this.config.layer ?? ''
      this.updateLayers()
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
    this.#pendingLayerId = ''
    this.updateLayers()
  }

  /**
   * Keeps the selected layer while it's on the map, even if it's hidden. Once it's gone, selects the first visible one.
   */
  private updateLayers(): void {
    const stored = getStoredNames(this.#pendingLayerId, this.config.layerNames)
    const [configured] = findLayersOnMap([stored], this.layerInfosObj!.getLayerInfoArray(), namesOf, this.map)
    if (configured) {
      this._currentLayerId = configured.id
      this.#pendingLayerId = ''
    }
    const infos = this._getVisibleLayerInfos(this._currentLayerId)
    if (!infos.some(({ id }) => id === this._currentLayerId)) {
      // If this was a task's result, it comes back when the task has run again.
      this.#pendingLayerId ||= this._currentLayerId
      this._currentLayerId = infos[0]?.id ?? ''
    }
    this._setOptionsOfSwipeLayers(infos)
    const layers = this._getLayerParams(this._currentLayerId)
    const currentLayers = this.swipeControl?.layers ?? []
    if (layers.length === currentLayers.length && layers.every((layer) => currentLayers.includes(layer)))
      return
    const position = this.swipeControl?.handlePosition
    this.destroySwipeControl()
    if (layers.length) this.createSwipeControl(layers, position)
  }

  /** All visible layers, and the current one even if it's hidden. */
  _getVisibleLayerInfos(currentId = ''): LayerInfo[] {
    return this.layerInfosObj!.getLayerInfoArray().filter(
      (info) => info.isShowInMap() || info.id === currentId,
    )
  }

  _setOptionsOfSwipeLayers(infos: LayerInfo[]): void {
    const invisible = this.nls.invisible
    this.swipeLayers.replaceChildren(
      ...infos.map((info) => {
        const isSelected = info.id === this._currentLayerId
        // The left-to-right mark keeps the parenthesis at the end on right-to-left pages.
        const label = info.isShowInMap() ? info.title : `${info.title}(${invisible})\u200e`
        return new Option(label, info.id, isSelected, isSelected)
      }),
    )
  }

  /** The map's layers for an entry, which can be several, or those of the basemap without an entry. */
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

  createSwipeControl(layers: Layer[], position?: { left: number; top: number }): void {
    const { map, open: enabled } = this
    const control = new LayerSwipe({
      ...position,
      enabled,
      type: this.config.style || 'vertical',
      map,
      layers,
    })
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
