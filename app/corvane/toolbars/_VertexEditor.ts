import type { Position } from '../geometry/Geometry'
import Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import { project } from '../geometry/projection'
import Graphic from '../graphic'
import { type Grip, nearest } from '../layers/drawing/GraphicDragging'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import VertexMover from './_VertexMover'
import type Edit from './edit'
import DeleteMenu from './edit/DeleteMenu'
import { middleOf, middlesOf, verticesOf, withPart } from './edit/parts'

/** The minimum number of vertices in each part. */
const least = { multipoint: 1, polyline: 2, polygon: 3 }

/** Handles for moving the vertices of a graphic, and for adding new ones in between. */
export default class VertexEditor {
  readonly declaredClass = 'corvane.toolbars._VertexEditor'
  /** The handles of vertices and midpoints, by part and index. */
  _vertexMovers: VertexMover[][] = []
  _mpVertexMovers: VertexMover[][] = []
  readonly _symbol1
  readonly _symbol2
  readonly isMultipoint: boolean
  #all: VertexMover[] = []
  #isSuspended = false
  /** The resolution for which the visible handles were chosen. */
  #resolution = 0
  /** Lines from the dragged handle to its neighbors. */
  #guides: Graphic | null = null
  #neighbours: (Point | undefined)[] = []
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
    this.#layOut()
    if (allowDeleteVertices)
      this.#menu = new DeleteMenu(map, {
        vertexAt: (event) => {
          const mover = this.#moverAt(event)
          return mover?._placeholder ? null : mover
        },
        canDelete: ({ segLength }) => segLength > least[graphic.geometry!.type as keyof typeof least],
        delete: (mover) => this.#delete(mover),
      })
  }

  destroy(): void {
    this.#menu?.destroy()
    this.#dropGuides()
    this.#remove(this.#all)
    this.#all = []
  }

  refresh(): void {
    // Another vertex may now be where the menu was opened.
    this.#menu?.close()
    this.#layOut()
  }

  suspend(): void {
    this.#isSuspended = true
    if (!this.isMultipoint) for (const { graphic } of this.#all) graphic.hide()
  }

  resume(): void {
    this.#isSuspended = false
    this.#layOut()
  }

  gripAt(event: MapPointerEvent): Grip | null {
    return this.#moverAt(event)
  }

  // Called by the handles

  pressed(mover: VertexMover, event: MapPointerEvent): void {
    if (event.pointerType === 'touch' && !mover._placeholder) this.#menu?.openSoon(mover, event)
  }

  startMove(mover: VertexMover): void {
    this.#menu?.close()
    const { segIndex, ptIndex, _placeholder: isGhost } = mover
    if (this.isMultipoint) return
    const [vertices, ghosts] = [this._vertexMovers[segIndex]!, this._mpVertexMovers[segIndex] ?? []]
    const before = (list: VertexMover[]) => (ptIndex || this.#isRing ? list.at(ptIndex - 1) : undefined)
    const next = vertices[ptIndex + 1] ?? (this.#isRing ? vertices[0] : undefined)
    this.#neighbours = [isGhost ? vertices[ptIndex] : before(vertices), next].map((vertex) => vertex?.point)
    if (isGhost) return
    before(ghosts)?.graphic.hide()
    ghosts[ptIndex]?.graphic.hide()
  }

  drawGuides(mover: VertexMover, place: Point): void {
    if (this.isMultipoint) return
    const [before, after] = this.#neighbours
    const path = [before, place, after].filter((point) => !!point)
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

  /** Ends a drag. Without `place`, the vertex doesn't change. */
  endMove(mover: VertexMover, place: Point | null): void {
    this.#menu?.cancel()
    this.#dropGuides()
    if (place) this.#write(mover, place)
    this.#layOut()
  }

  // The graphic

  get #isRing(): boolean {
    return this.graphic.geometry!.type === 'polygon'
  }

  #write(mover: VertexMover, place: Point): void {
    const { graphic } = this
    const { segIndex, ptIndex, _placeholder: isNew } = mover
    const geometry = graphic.geometry!
    const { x, y } = project(place, geometry.spatialReference)
    const changed = withPart(geometry, segIndex, (vertices) => {
      const old = vertices[ptIndex]!
      const [, , ...rest] = isNew ? middleOf(old, vertices[ptIndex + 1] ?? vertices[0]!) : old
      vertices.splice(isNew ? ptIndex + 1 : ptIndex, isNew ? 0 : 1, [x, y, ...rest])
    })
    graphic.setGeometry(changed)
    if (!isNew) return
    mover._placeholder = false
    mover.graphic.setSymbol(this._symbol1)
    this._vertexMovers[segIndex]!.splice(ptIndex + 1, 0, mover)
    const ghosts = [0, 1].map(() => this.#newMover(segIndex, true, place))
    this._mpVertexMovers[segIndex]!.splice(ptIndex, 1, ...ghosts)
  }

  #delete(mover: VertexMover): void {
    const { graphic, toolbar } = this
    const { segIndex, ptIndex, info } = mover
    graphic.setGeometry(withPart(graphic.geometry!, segIndex, (vertices) => vertices.splice(ptIndex, 1)))
    const gone = this._vertexMovers[segIndex]!.splice(ptIndex, 1)
    const ghosts = this._mpVertexMovers[segIndex] ?? []
    gone.push(...ghosts.splice(Math.min(ptIndex, ghosts.length - 1), 1))
    this.#remove(gone)
    this.#layOut()
    toolbar._endOperation('VERTICES')
    toolbar.onVertexDelete(graphic, info)
  }

  // The handles

  /** Adjusts the handles to the current vertices and midpoints. */
  #layOut(): void {
    const { graphic, map, toolbar } = this
    const parts = verticesOf(project(graphic.geometry!, map.spatialReference))
    const middles =
      toolbar._options.allowAddVertices && !this.isMultipoint
        ? parts.map((part) => middlesOf(part, this.#isRing))
        : []
    this.#place(this._vertexMovers, parts, false)
    this.#place(this._mpVertexMovers, middles, true)
    this.#all = [...this._vertexMovers, ...this._mpVertexMovers].flat()
    if (!this.isMultipoint) this.#thinOut()
  }

  #place(movers: VertexMover[][], parts: Position[][], isGhost: boolean): void {
    const gone = movers.splice(parts.length).flat()
    for (const [segIndex, places] of parts.entries()) {
      const list = (movers[segIndex] ??= [])
      for (const mover of list.splice(places.length)) gone.push(mover)
      for (const [ptIndex, position] of places.entries()) {
        const point = new Point(position, this.map.spatialReference)
        const mover = (list[ptIndex] ??= this.#newMover(segIndex, isGhost, point))
        mover.ptIndex = ptIndex
        mover.segLength = places.length
        const { x, y } = mover.point
        if (x !== point.x || y !== point.y) mover.graphic.setGeometry(point)
      }
    }
    this.#remove(gone)
  }

  /** Hides handles that would cover others, until the map is zoomed in. */
  #thinOut(): void {
    const resolution = this.map.getResolution()
    const isNewScale = resolution !== this.#resolution
    this.#resolution = resolution
    const near = (this._symbol1.size / 2) * resolution
    const room = ((this._symbol1.size + this._symbol2.size) / 2) * resolution
    for (const [segIndex, vertices] of this._vertexMovers.entries()) {
      let last: VertexMover | null = null
      if (isNewScale)
        for (const vertex of vertices) {
          vertex.isFree = !last || apart(last, vertex) >= near
          if (vertex.isFree) last = vertex
        }
      for (const ghost of this._mpVertexMovers[segIndex] ?? [])
        ghost.isFree = apart(ghost, vertices[ghost.ptIndex]!) >= room
    }
    for (const { graphic, isFree } of this.#all) {
      const isShown = isFree && !this.#isSuspended
      if (graphic.visible !== isShown) isShown ? graphic.show() : graphic.hide()
    }
  }

  #newMover(segIndex: number, isGhost: boolean, point: Point): VertexMover {
    const mover = new VertexMover(this, segIndex, isGhost, point)
    if (!this.isMultipoint) this.toolbar._scratchGL.add(mover.graphic, true)
    return mover
  }

  #remove(movers: VertexMover[]): void {
    this.toolbar._scratchGL.removeAll(movers.map(({ graphic }) => graphic))
  }

  #moverAt(event: MapPointerEvent): VertexMover | null {
    if (!this.isMultipoint) return nearest(this.#all, event, this.map, this._symbol1.size / 2 + 2)
    const index = this.graphic.getShape()?.indexAt(event.screenPoint) ?? -1
    return this._vertexMovers[0]![index] ?? nearest(this.#all, event, this.map, 0)
  }

  #dropGuides(): void {
    if (this.#guides) this.toolbar._scratchGL.remove(this.#guides, true)
    this.#guides = null
  }
}

function apart({ point: a }: VertexMover, { point: b }: VertexMover): number {
  return Math.hypot(a.x - b.x, a.y - b.y)
}
