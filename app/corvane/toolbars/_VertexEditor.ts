import type { Position } from '../geometry/Geometry'
import Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import { project } from '../geometry/projection'
import Graphic from '../graphic'
import { findNearest, type Grip } from '../layers/drawing/GraphicDragger'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import VertexMover from './_VertexMover'
import type Edit from './edit'
import DeleteMenu from './edit/DeleteMenu'
import { midpointOf, midpointsOf, verticesOf, withPart } from './edit/parts'

/** The minimum number of vertices in each part. */
const minVertices = { multipoint: 1, polyline: 2, polygon: 3 }

/** Handles for moving the vertices of a graphic, and for adding new ones in between. */
export default class VertexEditor {
  readonly declaredClass = 'corvane.toolbars._VertexEditor'
  /** The handles of vertices and midpoints, by part and index. */
  _vertexMovers: VertexMover[][] = []
  _mpVertexMovers: VertexMover[][] = []
  readonly _symbol1
  readonly _symbol2
  readonly isMultipoint: boolean
  #allMovers: VertexMover[] = []
  #isSuspended = false
  /** The resolution for which the visible handles were chosen. */
  #resolution = 0
  /** Lines from the dragged handle to its neighbors. */
  #guides: Graphic | null = null
  #neighbors: (Point | undefined)[] = []
  #menu: DeleteMenu<VertexMover> | null = null

  static create(graphic: Graphic, map: CorvaneMap, toolbar: Edit): VertexEditor {
    return new VertexEditor(graphic, map, toolbar)
  }

  constructor(
    readonly graphic: Graphic,
    readonly map: CorvaneMap,
    readonly toolbar: Edit,
  ) {
    const { vertexSymbol, ghostVertexSymbol, allowDeleteVertices } = toolbar._options
    this._symbol1 = vertexSymbol
    this._symbol2 = ghostVertexSymbol
    this.isMultipoint = graphic.geometry?.type === 'multipoint'
    this.#updateHandles()
    if (allowDeleteVertices)
      this.#menu = new DeleteMenu(map, {
        vertexAt: (event) => {
          const mover = this.#moverAt(event)
          return mover?._placeholder ? null : mover
        },
        canDelete: ({ segLength }) =>
          segLength > minVertices[graphic.geometry!.type as keyof typeof minVertices],
        delete: (mover) => this.#delete(mover),
      })
  }

  destroy(): void {
    this.#menu?.destroy()
    this.#removeGuides()
    this.#remove(this.#allMovers)
    this.#allMovers = []
  }

  refresh(): void {
    // Another vertex may now be where the menu was opened.
    this.#menu?.close()
    this.#updateHandles()
  }

  suspend(): void {
    this.#isSuspended = true
    if (!this.isMultipoint) for (const { graphic } of this.#allMovers) graphic.hide()
  }

  resume(): void {
    this.#isSuspended = false
    this.#updateHandles()
  }

  gripAt(event: MapPointerEvent): Grip | null {
    return this.#moverAt(event)
  }

  // Called by the handles

  handlePress(mover: VertexMover, event: MapPointerEvent): void {
    if (event.pointerType === 'touch' && !mover._placeholder) this.#menu?.openAfterLongPress(mover, event)
  }

  startMove(mover: VertexMover): void {
    this.#menu?.close()
    const { segIndex, ptIndex, _placeholder: isGhost } = mover
    if (this.isMultipoint) return
    const [vertices, ghosts] = [this._vertexMovers[segIndex]!, this._mpVertexMovers[segIndex] ?? []]
    const findPrevious = (list: VertexMover[]) => (ptIndex || this.#isRing ? list.at(ptIndex - 1) : undefined)
    const next = vertices[ptIndex + 1] ?? (this.#isRing ? vertices[0] : undefined)
    this.#neighbors = [isGhost ? vertices[ptIndex] : findPrevious(vertices), next].map(
      (vertex) => vertex?.point,
    )
    if (isGhost) return
    findPrevious(ghosts)?.graphic.hide()
    ghosts[ptIndex]?.graphic.hide()
  }

  drawGuides(mover: VertexMover, point: Point): void {
    if (this.isMultipoint) return
    const [before, after] = this.#neighbors
    const path = [before, point, after].filter((point) => !!point)
    const line = new Polyline(this.map.spatialReference).addPath(path)
    if (this.#guides) {
      this.#guides.setGeometry(line)
      return
    }
    const { _scratchGL: layer, _options: options } = this.toolbar
    this.#guides = layer.add(new Graphic(line, options.ghostLineSymbol), true)
    // With a transform, the lines are drawn separately. Otherwise, each move would redraw the whole layer.
    this.#guides.getShape()?.setTransform({})
    mover.shape?.moveToFront()
  }

  /** Ends a drag. Without `point`, the vertex doesn't change. */
  endMove(mover: VertexMover, point: Point | null): void {
    this.#menu?.cancel()
    this.#removeGuides()
    if (point) this.#updateGeometry(mover, point)
    this.#updateHandles()
  }

  // The graphic

  get #isRing(): boolean {
    return this.graphic.geometry!.type === 'polygon'
  }

  #updateGeometry(mover: VertexMover, point: Point): void {
    const { graphic } = this
    const { segIndex, ptIndex, _placeholder: isNew } = mover
    const geometry = graphic.geometry!
    const { x, y } = project(point, geometry.spatialReference)
    const changed = withPart(geometry, segIndex, (vertices) => {
      const old = vertices[ptIndex]!
      const [, , ...rest] = isNew ? midpointOf(old, vertices[ptIndex + 1] ?? vertices[0]!) : old
      vertices.splice(isNew ? ptIndex + 1 : ptIndex, isNew ? 0 : 1, [x, y, ...rest])
    })
    graphic.setGeometry(changed)
    if (!isNew) return
    mover._placeholder = false
    mover.graphic.setSymbol(this._symbol1)
    this._vertexMovers[segIndex]!.splice(ptIndex + 1, 0, mover)
    const ghosts = [0, 1].map(() => this.#createMover(segIndex, true, point))
    this._mpVertexMovers[segIndex]!.splice(ptIndex, 1, ...ghosts)
  }

  #delete(mover: VertexMover): void {
    const { graphic, toolbar } = this
    const { segIndex, ptIndex, info } = mover
    graphic.setGeometry(withPart(graphic.geometry!, segIndex, (vertices) => vertices.splice(ptIndex, 1)))
    const removed = this._vertexMovers[segIndex]!.splice(ptIndex, 1)
    const ghosts = this._mpVertexMovers[segIndex] ?? []
    removed.push(...ghosts.splice(Math.min(ptIndex, ghosts.length - 1), 1))
    this.#remove(removed)
    this.#updateHandles()
    toolbar._endOperation('VERTICES')
    toolbar.onVertexDelete(graphic, info)
  }

  // The handles

  /** Adjusts the handles to the current vertices and midpoints. */
  #updateHandles(): void {
    const { graphic, map, toolbar } = this
    const parts = verticesOf(project(graphic.geometry!, map.spatialReference))
    const midpoints =
      toolbar._options.allowAddVertices && !this.isMultipoint
        ? parts.map((part) => midpointsOf(part, this.#isRing))
        : []
    this.#updateMovers(this._vertexMovers, parts, false)
    this.#updateMovers(this._mpVertexMovers, midpoints, true)
    this.#allMovers = [...this._vertexMovers, ...this._mpVertexMovers].flat()
    if (!this.isMultipoint) this.#hideOverlapping()
  }

  #updateMovers(movers: VertexMover[][], parts: Position[][], isGhost: boolean): void {
    const removed = movers.splice(parts.length).flat()
    for (const [segIndex, positions] of parts.entries()) {
      const list = (movers[segIndex] ??= [])
      for (const mover of list.splice(positions.length)) removed.push(mover)
      for (const [ptIndex, position] of positions.entries()) {
        const point = new Point(position, this.map.spatialReference)
        const mover = (list[ptIndex] ??= this.#createMover(segIndex, isGhost, point))
        mover.ptIndex = ptIndex
        mover.segLength = positions.length
        const { x, y } = mover.point
        if (x !== point.x || y !== point.y) mover.graphic.setGeometry(point)
      }
    }
    this.#remove(removed)
  }

  /** Hides handles that would cover others, until the map is zoomed in. */
  #hideOverlapping(): void {
    const resolution = this.map.getResolution()
    const isNewScale = resolution !== this.#resolution
    this.#resolution = resolution
    const minDistance = (this._symbol1.size / 2) * resolution
    const minGhostDistance = ((this._symbol1.size + this._symbol2.size) / 2) * resolution
    for (const [segIndex, vertices] of this._vertexMovers.entries()) {
      let last: VertexMover | null = null
      if (isNewScale)
        for (const vertex of vertices) {
          vertex.hasRoom = !last || distanceBetween(last, vertex) >= minDistance
          if (vertex.hasRoom) last = vertex
        }
      for (const ghost of this._mpVertexMovers[segIndex] ?? [])
        ghost.hasRoom = distanceBetween(ghost, vertices[ghost.ptIndex]!) >= minGhostDistance
    }
    for (const { graphic, hasRoom } of this.#allMovers) {
      const isShown = hasRoom && !this.#isSuspended
      if (graphic.visible !== isShown) isShown ? graphic.show() : graphic.hide()
    }
  }

  #createMover(segIndex: number, isGhost: boolean, point: Point): VertexMover {
    const mover = new VertexMover(this, segIndex, isGhost, point)
    if (!this.isMultipoint) this.toolbar._scratchGL.add(mover.graphic, true)
    return mover
  }

  #remove(movers: VertexMover[]): void {
    this.toolbar._scratchGL.removeAll(movers.map(({ graphic }) => graphic))
  }

  #moverAt(event: MapPointerEvent): VertexMover | null {
    if (!this.isMultipoint) return findNearest(this.#allMovers, event, this.map, this._symbol1.size / 2 + 2)
    const index = this.graphic.getShape()?.indexAt(event.screenPoint) ?? -1
    return this._vertexMovers[0]![index] ?? findNearest(this.#allMovers, event, this.map, 0)
  }

  #removeGuides(): void {
    if (this.#guides) this.toolbar._scratchGL.remove(this.#guides, true)
    this.#guides = null
  }
}

function distanceBetween({ point: a }: VertexMover, { point: b }: VertexMover): number {
  return Math.hypot(a.x - b.x, a.y - b.y)
}
