import type { GeometryKind } from '../geometry/Geometry'
import Graphic from '../graphic'
import GraphicsLayer from '../layers/GraphicsLayer'
import type CorvaneMap from '../map'
import { fromJson } from '../symbols/jsonUtils'
import type { SymbolJSON } from '../symbols/MapSymbol'

const cyan = [0, 230, 255, 255]
const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color: cyan, width: 2.5 }
const area: SymbolJSON = { type: 'corvaneSFS', style: 'corvaneSFSNull', color: [0, 0, 0, 0], outline }
const marker: SymbolJSON = {
  type: 'corvaneSMS',
  style: 'corvaneSMSCircle',
  size: 21,
  color: [0, 0, 0, 0],
  outline,
}
const symbols: Record<GeometryKind, SymbolJSON> = {
  point: marker,
  multipoint: marker,
  polyline: outline,
  polygon: area,
  extent: area,
}

/** The highlight around the feature that a pop-up shows, above all layers. */
export default class Highlight {
  #layer = new GraphicsLayer({ id: 'highlight', visible: false })

  constructor(private map: CorvaneMap) {
    const { engineLayer } = this.#layer
    engineLayer.setZIndex(Number.MAX_SAFE_INTEGER)
    const add = () => {
      map.engineMap.addLayer(engineLayer)
      map._highlightLayers.add(this.#layer)
      this.#layer._setMap(map)
    }
    if (map.loaded) add()
    else map.once('load', add)
  }

  moveTo(feature: Graphic | undefined): void {
    this.#layer.clear()
    const geometry = feature?.geometry
    if (geometry) this.#layer.add(new Graphic(geometry, fromJson(symbols[geometry.type])))
  }

  setVisible(visible: boolean): void {
    this.#layer.setVisibility(visible)
  }

  remove(): void {
    this.map.engineMap.removeLayer(this.#layer.engineLayer)
    this.map._highlightLayers.delete(this.#layer)
    if (this.#layer.getMap()) this.#layer._unsetMap(this.map)
  }
}
