import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import GraphicsLayer, { type GraphicsLayerOptions } from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import PopupBase from 'corvane/PopupBase'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import cellsOf, { type Cell } from './cellsOf'

export interface ClusterLayerOptions extends GraphicsLayerOptions {
  /** The map whose view is clustered. */
  map: CorvaneMap
  /** The width and height of a cell, in pixels. */
  clusterSize: number
}

export interface Cluster extends Cell<Graphic> {
  center: Point
  /** The cluster's total. By default, this is the number of its points. */
  count: number
}

/** Draws points as one marker for each cell of a grid over the map, whenever `drawClusters` is called. */
export default abstract class ClusterLayerBase extends GraphicsLayer {
  readonly map: CorvaneMap
  readonly clusterSize: number
  /** The points in the map's coordinates, or null as long as they are unknown. */
  _features: Graphic[] | null = null
  /** What the pop-up shows after a click on a cluster, if that isn't the cluster's features. */
  popupFeatures: Graphic[] = []

  constructor({ map, clusterSize, ...options }: ClusterLayerOptions) {
    super(options)
    this.map = map
    this.clusterSize = clusterSize
  }

  /**
   * Whether only the points in the view are read. A printed map may show a larger area, and would lack points there.
   */
  get isLoadedByView(): boolean {
    return true
  }

  /** The graphics that represent a cluster, from bottom to top. */
  protected abstract createMarkers(cluster: Cluster): Graphic[]

  protected countOf(members: Graphic[]): number {
    return members.length
  }

  /** Draws the clusters in the current view, and returns the number of points. */
  protected drawClusters(): number {
    const { map, _features } = this
    this.hidePopup()
    this.clear()
    let pointCount = 0
    for (const cell of cellsOf(_features ?? [], map, this.clusterSize)) {
      const center = new Point(cell.x, cell.y, map.spatialReference).normalize()
      pointCount += cell.members.length
      for (const marker of this.createMarkers({ ...cell, center, count: this.countOf(cell.members) }))
        this.add(marker)
    }
    return pointCount
  }

  /** Hides the pop-up if it shows a cluster. Otherwise, it belongs to another tool, such as Search. */
  hidePopup(): void {
    const { infoWindow } = this.map
    const shown = infoWindow instanceof PopupBase && infoWindow.getSelectedFeature()
    if (!shown) return
    const others = this.graphics.map((graphic) => this._popupFeaturesOf(graphic))
    if ([this.popupFeatures, ...others].some((features) => features.includes(shown))) infoWindow.hide()
  }

  /** Creates a marker that contains the features it represents, for when the user clicks it. */
  protected createMarker({ center, count, members }: Cluster, symbol: MapSymbol | null): Graphic {
    return new Graphic(center, symbol, { Count: count, Data: members })
  }
}

/** The diameter in pixels of a circle with room for the count. */
export function sizeFor(count: number): number {
  return 19 * String(count).length
}
