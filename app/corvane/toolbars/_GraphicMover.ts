import { isInside } from 'rules/drawing/dots'
import { project } from '../geometry/projection'
import transform from '../geometry/transform'
import type Graphic from '../graphic'
import { clipLine } from '../layers/drawing/clip'
import { findWorldOffsets } from '../layers/drawing/Frame'
import { findNearest, type Grip, graphicsUnder } from '../layers/drawing/GraphicDragger'
import { asMatrix } from '../layers/drawing/matrix'
import type { Box } from '../layers/drawing/paths'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import type Edit from './edit'
import Snapping from './edit/Snapping'

/** Lets the user drag a graphic. Its geometry changes on release. */
export default class GraphicMover implements Grip {
  readonly declaredClass = 'corvane.toolbars._GraphicMover'
  readonly cursor
  #hasMoved = false
  #snapping: Snapping | null = null
  #pressEvent: MapPointerEvent | null = null

  /** `tempPt` marks a text's location, and moves with it. */
  constructor(
    private graphic: Graphic,
    private map: CorvaneMap,
    private toolbar: Edit,
    private tempPt: Graphic | null = null,
  ) {
    this.cursor = toolbar._cursors.move
  }

  get shape() {
    return this.graphic.getShape()
  }

  /** Whether the last drag moved the graphic. */
  hasMoved(): boolean {
    return this.#hasMoved
  }

  gripAt(event: MapPointerEvent): Grip | null {
    const { shape, map, toolbar, graphic } = this
    if (!shape || this.#fillsMap) return null
    // A label may cover the graphic.
    if (toolbar._isOn(event) || graphicsUnder(event, graphic.getLayer()).includes(graphic)) return this
    // A finger may be slightly beside a point.
    const hitPoint = graphic.geometry?.type === 'point' ? { x: shape.xmin, y: shape.ymin } : null
    return findNearest([{ hitPoint }], event, map, 0) ? this : null
  }

  press(event: MapPointerEvent): void {
    const { graphic, map, toolbar } = this
    this.#pressEvent = event
    if (graphic.geometry?.type === 'point') this.#snapping = new Snapping(map, graphic)
    toolbar.onGraphicMoveStart(graphic)
  }

  startMove(): void {
    this.toolbar._beginOperation('MOVE')
    this.toolbar.onGraphicFirstMove(this.graphic)
  }

  move(): void {
    const matrix = this.#matrix
    this.tempPt?.getShape()?.setTransform(matrix)
    this.toolbar.onGraphicMove(this.graphic, matrix)
  }

  release({ type }: MapPointerEvent): void {
    const { graphic, toolbar, shape } = this
    const matrix = this.#matrix
    const snappedPoint = this.#snapping?.end()
    this.#hasMoved = !!(matrix.dx || matrix.dy)
    if (this.#hasMoved) {
      const { geometry } = graphic
      const { spatialReference } = this.map
      const [dx, dy] = [matrix.dx, -matrix.dy].map((pixels) => pixels * this.map.getResolution())
      const converted = project(geometry!, spatialReference)
      const moved = transform(converted, ([x, y]) =>
        snappedPoint ? [snappedPoint.x, snappedPoint.y] : [x + dx!, y + dy!],
      )
      graphic.setGeometry(project(moved, geometry!.spatialReference))
      this.tempPt?.setGeometry(graphic.geometry)
    }
    shape?.setTransform(null)
    this.tempPt?.getShape()?.setTransform(null)
    toolbar._endOperation('MOVE')
    toolbar.onGraphicMoveStop(graphic, matrix)
    if (this.#hasMoved || !this.#pressEvent || type === 'pointercancel') return
    const { screenPoint, mapPoint } = this.#pressEvent
    toolbar.onGraphicClick(graphic, { screenPoint, mapPoint })
  }

  /** Whether the map shows only the polygon's fill. Users couldn't see whether they move the polygon or the map. */
  get #fillsMap(): boolean {
    const { kind, parts, xmin, ymin, xmax, ymax, drawing } = this.shape!
    if (kind !== 'polygons') return false
    const frame = drawing.frame()
    const { x, y, resolution, width, height } = frame
    const [dx, dy] = [(width / 2) * resolution, (height / 2) * resolution]
    return findWorldOffsets(frame, xmin, xmax, 0).some((shift) => {
      const box: Box = [x - shift - dx, y - dy, x - shift + dx, y + dy]
      // This rules out most polygons. The checks below take milliseconds for 100,000 vertices, at each mouse move.
      if (xmin > box[0] || ymin > box[1] || xmax < box[2] || ymax < box[3]) return false
      return isInside(parts, x - shift, y) && !parts.some((part) => clipLine(part, box, true).length)
    })
  }

  get #matrix() {
    return asMatrix(this.shape?.getTransform() ?? {})
  }
}
