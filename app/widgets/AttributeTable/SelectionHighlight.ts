import Graphic from 'corvane/graphic'
import type InfoTemplate from 'corvane/InfoTemplate'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import goTo, { closerScale } from 'corvane/map/goTo'
import { openPopupFor } from 'corvane/map/showFeatures'
import PopupBase from 'corvane/PopupBase'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'

const cyan = [0, 255, 255, 255]
const line = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: cyan, width: 2 }
const area = { type: 'corvaneSFS', style: 'corvaneSFSSolid', color: [255, 255, 255, 64], outline: line }
const marker = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 16, color: [0, 0, 0, 0], outline: line }
const symbols: Record<string, SymbolJSON> = { polyline: line, polygon: area, extent: area }

/** Shows on the map where the selected records are. */
export default class SelectionHighlight {
  readonly layer = new GraphicsLayer()
  #popupFeature: Graphic | null = null
  #popupListeners: Handle | null = null

  /** `onPopupClose` is called when the pop-up of a record closes or shows another feature. */
  constructor(
    private map: CorvaneMap,
    private onPopupClose: () => void,
  ) {
    map.addLayer(this.layer)
  }

  /** Marks features. They replace the previous ones, unless `append` is true. */
  mark(features: Graphic[], append = false): void {
    if (!append) this.layer.clear()
    for (const { geometry, attributes } of features) {
      // The markers have no pop-up. Otherwise, a click would find each feature twice.
      if (geometry)
        this.layer.add(new Graphic(geometry, fromJson(symbols[geometry.type] ?? marker), attributes))
      else console.error('unable to get geometry of the reocord: ', attributes)
    }
  }

  clear(): void {
    this.layer.clear()
  }

  /** Zooms to the features. A single one opens its pop-up, if its layer has one. */
  async zoomTo(features: Graphic[], layer: FeatureLayer, template: InfoTemplate | null): Promise<void> {
    const { map } = this
    await goTo(map, features, { scale: closestScale(map, layer) })
    const [feature, ...others] = features
    if (!feature?.geometry || others.length || !template || this.#isRemoved) return
    this.closePopup()
    feature._layer = layer
    feature.setInfoTemplate(template)
    await openPopupFor(map, [feature])
    this.#watchPopup(feature)
  }

  get #isRemoved(): boolean {
    return !this.layer.getMap()
  }

  #watchPopup(feature: Graphic): void {
    const { infoWindow } = this.map
    if (!(infoWindow instanceof PopupBase)) return
    this.#popupFeature = feature
    const handleClose = () => {
      this.#stopWatching()
      this.onPopupClose()
    }
    const isOtherFeature = () => infoWindow.getSelectedFeature() !== feature
    this.#popupListeners = handles(
      infoWindow.on('hide', () => (isOtherFeature() ? this.#stopWatching() : handleClose())),
      infoWindow.on('show', () => isOtherFeature() && handleClose()),
      infoWindow.on(
        'selection-change',
        () => isOtherFeature() && infoWindow.getSelectedFeature() && handleClose(),
      ),
    )
  }

  #stopWatching(): void {
    this.#popupListeners?.remove()
    this.#popupListeners = this.#popupFeature = null
  }

  /** Closes the pop-up that `zoomTo` opened, if it still shows the same feature. */
  closePopup(): void {
    const feature = this.#popupFeature
    this.#stopWatching()
    const { infoWindow } = this.map
    if (feature && infoWindow instanceof PopupBase && infoWindow.getSelectedFeature() === feature)
      infoWindow.hide()
  }

  destroy(): void {
    this.#stopWatching()
    this.map.removeLayer(this.layer)
  }
}

/** The closest scale of the map at which the layer is still visible. */
function closestScale(map: CorvaneMap, { maxScale = 0 }: FeatureLayer): number {
  if (!map.getNumLevels()) return Math.max(closerScale(map, 10), maxScale)
  let level = map.getMaxZoom()
  while (level > map.getMinZoom() && map.getScale(level) < maxScale) level--
  return map.getScale(level)
}
