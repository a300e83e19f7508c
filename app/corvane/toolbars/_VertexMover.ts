import type Point from '../geometry/Point'
import Graphic from '../graphic'
import type { Movable } from '../layers/drawing/DrawnShape'
import type { Grip } from '../layers/drawing/GraphicDragger'
import { asMatrix } from '../layers/drawing/matrix'
import type { MapPointerEvent } from '../map/events'
import type VertexEditor from './_VertexEditor'
import Snapping from './edit/Snapping'
import type { VertexInfo } from './edit/types'

/** A handle for a vertex, or for the midpoint of a segment, which becomes a vertex when it is dragged. */
export default class VertexMover implements Grip {
  /** The index among the vertices or midpoints of its part, and their number. */
  ptIndex = 0
  segLength = 0
  /** Whether it has enough room among the other handles. */
  hasRoom = true
  readonly graphic: Graphic
  #snapping: Snapping | null = null
  #hasStarted = false

  constructor(
    private editor: VertexEditor,
    readonly segIndex: number,
    public _placeholder: boolean,
    point: Point,
  ) {
    this.graphic = new Graphic(point, _placeholder ? editor._symbol2 : editor._symbol1)
  }

  get declaredClass() {
    return 'corvane.toolbars.VertexMover'
  }

  get cursor() {
    return this.editor.toolbar._cursors[this._placeholder ? 'move-gv' : 'move-v']
  }

  /** The points of a multipoint are their own handles. */
  get shape(): Movable | null {
    const { editor, graphic, ptIndex } = this
    return editor.isMultipoint ? (editor.graphic.getShape()?.child(ptIndex) ?? null) : graphic.getShape()
  }

  /** The position in map coordinates. */
  get point(): Point {
    return this.graphic.geometry as Point
  }

  /** The position for hit tests, or null if the handle is hidden. */
  get hitPoint(): Point | null {
    return this.graphic.visible ? this.point : null
  }

  get info(): VertexInfo {
    const { graphic, _placeholder: isGhost, segIndex: segmentIndex, ptIndex } = this
    return { graphic, isGhost, segmentIndex, pointIndex: isGhost ? ptIndex + 1 : ptIndex }
  }

  enter(): void {
    this.editor.toolbar.onVertexMouseOver(this.editor.graphic, this.info)
  }

  leave(): void {
    this.editor.toolbar.onVertexMouseOut(this.editor.graphic, this.info)
  }

  press(event: MapPointerEvent): void {
    const { map, graphic, toolbar } = this.editor
    this.#snapping = new Snapping(map, graphic)
    this.#hasStarted = false
    map.disableScrollWheelZoom()
    this.shape?.moveToFront()
    this.editor.handlePress(this, event)
    toolbar.onVertexMoveStart(graphic, this.info)
  }

  startMove(): void {
    const { editor } = this
    this.#hasStarted = true
    editor.startMove(this)
    editor.toolbar._beginOperation('VERTICES')
    editor.toolbar.onVertexFirstMove(editor.graphic, this.info)
  }

  move(): void {
    const { editor } = this
    const matrix = this.#matrix
    editor.drawGuides(this, this.#pointAfter(matrix))
    editor.toolbar.onVertexMove(editor.graphic, this.info, matrix)
  }

  release({ type }: MapPointerEvent): void {
    const { editor, info, _placeholder: wasGhost } = this
    const { map, graphic, toolbar } = editor
    const matrix = this.#matrix
    const hasMoved = !!(matrix.dx || matrix.dy)
    const snappedPoint = this.#snapping?.end()
    const point = snappedPoint ?? this.#pointAfter(matrix)
    map.enableScrollWheelZoom()
    this.shape?.setTransform(null)
    editor.endMove(this, hasMoved ? point : null)
    if (this.#hasStarted) toolbar._endOperation('VERTICES')
    toolbar.onVertexMoveStop(graphic, info, matrix)
    if (!hasMoved && type !== 'pointercancel') toolbar.onVertexClick(graphic, info)
    else if (hasMoved && wasGhost) toolbar.onVertexAdd(graphic, this.info)
  }

  get #matrix() {
    return asMatrix(this.shape?.getTransform() ?? {})
  }

  #pointAfter({ dx, dy }: { dx: number; dy: number }): Point {
    const resolution = this.editor.map.getResolution()
    return this.point.offset(dx * resolution, -dy * resolution)
  }
}
