import Point from 'corvane/geometry/Point'
import Graphic from 'corvane/graphic'
import GraphicsLayer, { type GraphicsLayerOptions } from 'corvane/layers/GraphicsLayer'
import type CorvaneMap from 'corvane/map'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import cellsOf, { type Cell } from './cellsOf'

export interface ClusterLayerOptions extends GraphicsLayerOptions {
  /** The map whose view is clustered. */
  map: CorvaneMap
  /** The side of a cell, in pixels. */
  clusterSize: number
}

export interface Cluster extends Cell<Graphic> {
  center: Point
  /** What it stands for. */
  count: number
}

/** Draws points as one mark for each cell of a grid over the map, when it is told to. */
export default abstract class ClusterLayerBase extends GraphicsLayer {
  readonly map: CorvaneMap
  readonly clusterSize: number
  /** The points, in the map's coordinates; null while they aren't known. */
  _features: Graphic[] | null = null

  constructor({ map, clusterSize, ...options }: ClusterLayerOptions) {
    super(options)
    this.map = map
    this.clusterSize = clusterSize
  }

  /** Whether paper, which may have room for more than the view, may lack points. */
  get isReadByView(): boolean {
    return true
  }

  /** What is drawn for a cluster, the lowest first. */
  protected abstract marksOf(cluster: Cluster): Graphic[]

  protected countOf(members: Graphic[]): number {
    return members.length
  }

  /** Draws what the map shows now, and tells how many points that is. */
  protected drawClusters(): number {
    const { map, _features } = this
    this.clear()
    if (map.infoWindow.isShowing) map.infoWindow.hide()
    let shown = 0
    for (const cell of cellsOf(_features ?? [], map, this.clusterSize)) {
      const center = new Point(cell.x, cell.y, map.spatialReference).normalize()
      shown += cell.members.length
      for (const mark of this.marksOf({ ...cell, center, count: this.countOf(cell.members) })) this.add(mark)
    }
    return shown
  }

  /** A mark that tells who clicks it what it stands for. */
  protected mark({ center, count, members }: Cluster, symbol: MapSymbol | null): Graphic {
    return new Graphic(center, symbol, { Count: count, Data: members })
  }
}

/** Pixels across a disc that has room for the count. */
export function sizeFor(count: number): number {
  return 19 * String(count).length
}
