import type Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import { project } from '../geometry/projection'
import transform from '../geometry/transform'
import Graphic from '../graphic'
import { findNearest, type Grip } from '../layers/drawing/GraphicDragger'
import { applyTo, asMatrix, type Matrix, type Pixel } from '../layers/drawing/matrix'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import type TextSymbol from '../symbols/TextSymbol'
import type Edit from './edit'
import type { BoxInfo } from './edit/types'

/** The index of the handle that rotates. The others scale, and run clockwise from the top left corner. */
const rotateHandleIndex = 8

/** A drag of a handle, in the map's pixels. */
interface Drag {
  center: Pixel
  /** The start of the handle, and the opposite point, which stays in place. */
  from: Pixel
  fixed: Pixel
  /**
   * The distance from the graphic's own copy of the world to the one in which the user drags. Positive to the right.
   */
  shift: number
  /** The pointer's movement so far. */
  dx: number
  dy: number
}

/** A box around a graphic, with handles that scale and rotate it. The graphic changes when a handle is released. */
export default class Box {
  readonly declaredClass = 'corvane.toolbars._Box'
  #outline: Graphic | null = null
  #handles: BoxHandle[] = []
  #isSuspended = false
  #drag: Drag | null = null
  #info: BoxInfo = { transform: null, angle: 0, scaleX: 1, scaleY: 1, around: null }

  constructor(
    readonly graphic: Graphic,
    readonly map: CorvaneMap,
    readonly toolbar: Edit,
    private canScale: boolean,
    private canRotate: boolean,
    private isUniform: boolean,
    private isText: boolean,
  ) {
    this.#draw()
  }

  refresh(): void {
    this.#draw()
  }

  suspend(): void {
    this.#isSuspended = true
    this.#updateVisibility()
  }

  resume(): void {
    this.#isSuspended = false
    this.#draw()
  }

  destroy(): void {
    const { _scratchGL: layer } = this.toolbar
    layer.removeAll(this.#handles.map(({ graphic }) => graphic))
    if (this.#outline) layer.remove(this.#outline, true)
    this.#handles = []
    this.#outline = null
  }

  gripAt(event: MapPointerEvent): Grip | null {
    return findNearest(this.#handles, event, this.map, this.toolbar._options.boxHandleSymbol.size / 2 + 2)
  }

  /** The positions of the handles, in map coordinates or in the map's pixels. */
  _getBoxCoords(onScreen: true): Pixel[]
  _getBoxCoords(onScreen?: false): Point[]
  _getBoxCoords(onScreen = false): Pixel[] {
    const { map, toolbar } = this
    const corners = this.isText ? this.#getTextCorners() : this.#getCorners()
    const points = corners.flatMap((corner, index) => [corner, midpoint(corner, corners[(index + 1) % 4]!)])
    const top = points[1]!
    if (this.canRotate) points.push({ x: top.x, y: top.y - toolbar._options.rotateHandleOffset })
    return onScreen ? points : points.map((point) => map.toMap(point))
  }

  #getCorners(): Pixel[] {
    const { map, graphic } = this
    const { xmin, ymin, xmax, ymax } = project(graphic.geometry!, map.spatialReference).getExtent()!
    return cornersOf(map.toScreen({ x: xmin, y: ymax }, true), map.toScreen({ x: xmax, y: ymin }, true))
  }

  #getTextCorners(): Pixel[] {
    const corners = this.graphic.getShape()!.getTransformedBoundingBox()
    const [xs, ys] = [corners.map(({ x }) => x), corners.map(({ y }) => y)]
    return cornersOf({ x: Math.min(...xs), y: Math.min(...ys) }, { x: Math.max(...xs), y: Math.max(...ys) })
  }

  #draw(): void {
    const { map, toolbar } = this
    if (!this.graphic.getShape()) {
      this.destroy()
      return
    }
    const { _scratchGL: layer, _options: options } = toolbar
    const points = this._getBoxCoords()
    const outline = new Polyline(map.spatialReference).addPath([0, 2, 4, 6, 0].map((index) => points[index]!))
    if (this.canRotate) outline.addPath([points[1]!, points[rotateHandleIndex]!])
    this.#outline ??= layer.add(new Graphic(null, options.boxLineSymbol), true)
    this.#outline.setGeometry(outline)
    if (!this.#handles.length) {
      // A text keeps its proportions, so only its corners have handles.
      for (const index of points.keys())
        if (index === rotateHandleIndex || (this.canScale && !(this.isText && index % 2)))
          this.#handles.push(
            new BoxHandle(this, index, layer.add(new Graphic(null, options.boxHandleSymbol), true)),
          )
    }
    for (const { index, graphic } of this.#handles) graphic.setGeometry(points[index]!)
    this.#updateVisibility()
  }

  #updateVisibility(): void {
    for (const graphic of [this.#outline, ...this.#handles.map((handle) => handle.graphic)])
      if (graphic && graphic.visible === this.#isSuspended)
        this.#isSuspended ? graphic.hide() : graphic.show()
  }

  // Called by the handles

  startMove(index: number, { screenPoint }: MapPointerEvent): void {
    const { map, toolbar, graphic } = this
    map.disableScrollWheelZoom()
    const points = this._getBoxCoords(true)
    const world = map._getFrameWidth()
    const getWorldOffset = (x: number, from: number) =>
      world > 0 ? world * Math.round((x - from) / world) : 0
    const shift = getWorldOffset(screenPoint.x, points[index]!.x)
    const shiftPixel = ({ x, y }: Pixel) => ({ x: x + shift, y })
    const center = this.isText ? this.#getTextAnchor() : { x: points[1]!.x, y: points[3]!.y }
    // The box of a text is around its visible copy.
    if (this.isText) center.x += getWorldOffset(points[index]!.x, center.x)
    const from = index === rotateHandleIndex ? points[1]! : points[index]!
    this.#drag = {
      center: shiftPixel(center),
      from: shiftPixel(from),
      fixed: shiftPixel(index === rotateHandleIndex ? center : points[(index + 4) % 8]!),
      shift,
      dx: 0,
      dy: 0,
    }
    toolbar._beginOperation('BOX')
    if (index === rotateHandleIndex) toolbar.onRotateFirstMove(graphic)
    else toolbar.onScaleFirstMove(graphic)
  }

  move(index: number, dx: number, dy: number): void {
    const { toolbar, graphic } = this
    const drag = this.#drag!
    drag.dx += dx
    drag.dy += dy
    const info = Object.assign(this.#info, { angle: 0, scaleX: 1, scaleY: 1 })
    if (index === rotateHandleIndex) {
      const angle = this.#getRotationAngle(drag)
      info.around = drag.center
      info.angle = angle + (this.isText ? this.#symbol.angle : 0)
      info.transform = anchorAt(drag.center, createRotation(angle))
    } else {
      const isUniform = this.isUniform || this.isText
      const [scaleX, scaleY] = isUniform
        ? this.#getUniformScaleFactors(index, drag)
        : this.#getScaleFactors(index, drag)
      info.around = isUniform ? drag.center : drag.fixed
      Object.assign(info, { scaleX, scaleY })
      info.transform = anchorAt(info.around, asMatrix({ xx: scaleX, yy: scaleY }))
    }
    graphic.getShape()?.setTransform(info.transform)
    if (index === rotateHandleIndex) toolbar.onRotate(graphic, info)
    else toolbar.onScale(graphic, info)
  }

  release(index: number): void {
    const { map, toolbar, graphic } = this
    map.enableScrollWheelZoom()
    const shape = graphic.getShape()
    const matrix = shape?.getTransform() ?? null
    const hasBegun = !!this.#drag
    if (matrix) {
      shape!.setTransform(null)
      if (this.isText) this.#updateText(index)
      else this.#updateGeometry(matrix)
    }
    this.#drag = null
    this.#draw()
    if (hasBegun) toolbar._endOperation('BOX')
    this.#info.transform = matrix
    if (index === rotateHandleIndex) toolbar.onRotateStop(graphic, this.#info)
    else toolbar.onScaleStop(graphic, this.#info)
  }

  get #symbol(): TextSymbol {
    return this.graphic.symbol as TextSymbol
  }

  /** The point around which a text rotates. */
  #getTextAnchor(): Pixel {
    const { map, graphic } = this
    const { x, y } = map.toScreen(project(graphic.geometry!, map.spatialReference) as Point, true)
    return { x: x + this.#symbol.xoffset, y: y - this.#symbol.yoffset }
  }

  #getRotationAngle({ center, from, dx, dy }: Drag): number {
    return angleOf(center, { x: from.x + dx, y: from.y + dy }) - angleOf(center, from)
  }

  #getScaleFactors(index: number, { from, fixed, dx, dy }: Drag): [x: number, y: number] {
    const getFactor = (offset: number, size: number) => {
      // Scaling to zero couldn't be undone.
      const scale = (size + offset || Math.sign(size)) / size
      return Number.isFinite(scale) ? scale : 1
    }
    return [
      index % 4 === 1 ? 1 : getFactor(dx, from.x - fixed.x),
      index % 4 === 3 ? 1 : getFactor(dy, from.y - fixed.y),
    ]
  }

  #getUniformScaleFactors(index: number, { center, from, dx, dy }: Drag): [x: number, y: number] {
    const x = from.x + (index % 4 === 1 ? 0 : dx)
    const y = from.y + (index % 4 === 3 ? 0 : dy)
    const scale =
      (Math.hypot(x - center.x, y - center.y) || 1) / Math.hypot(from.x - center.x, from.y - center.y)
    const factor = Number.isFinite(scale) ? scale : 1
    return [factor, factor]
  }

  #updateText(index: number): void {
    const { graphic } = this
    const symbol = this.#symbol
    if (index === rotateHandleIndex) symbol.setAngle(this.#info.angle)
    else symbol.font.setSize(Math.max(1, Math.round(symbol.font.size * this.#info.scaleX * 100) / 100))
    graphic.setSymbol(symbol)
  }

  #updateGeometry(matrix: Matrix): void {
    const { map, graphic } = this
    const { spatialReference } = map
    const geometry = graphic.geometry!
    const { shift } = this.#drag!
    const changed = transform(project(geometry, spatialReference), ([x, y]) => {
      const pixel = map.toScreen({ x, y }, true)
      const moved = applyTo(matrix, { x: pixel.x + shift, y: pixel.y })
      const mapPoint = map.toMap({ x: moved.x - shift, y: moved.y })
      return [mapPoint.x, mapPoint.y]
    })
    graphic.setGeometry(project(changed, geometry.spatialReference))
  }
}

/** A handle of the box. It stays in place while it is dragged. */
class BoxHandle implements Grip {
  readonly shape = null
  readonly cursor

  constructor(
    private box: Box,
    readonly index: number,
    readonly graphic: Graphic,
  ) {
    this.cursor = box.toolbar._cursors[`box${index}` as 'box0']
  }

  get hitPoint(): Point | null {
    return this.graphic.visible ? (this.graphic.geometry as Point) : null
  }

  press(): void {
    const { graphic, toolbar } = this.box
    if (this.index === rotateHandleIndex) toolbar.onRotateStart(graphic)
    else toolbar.onScaleStart(graphic)
  }

  startMove(event: MapPointerEvent): void {
    this.box.startMove(this.index, event)
  }

  move(_event: MapPointerEvent, dx: number, dy: number): void {
    this.box.move(this.index, dx, dy)
  }

  release(): void {
    this.box.release(this.index)
  }
}

function cornersOf({ x: left, y: top }: Pixel, { x: right, y: bottom }: Pixel): Pixel[] {
  return [
    { x: left, y: top },
    { x: right, y: top },
    { x: right, y: bottom },
    { x: left, y: bottom },
  ]
}

function midpoint(a: Pixel, b: Pixel): Pixel {
  return { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }
}

/** The direction from a point to the center in degrees, clockwise on the screen. */
function angleOf(center: Pixel, { x, y }: Pixel): number {
  return (Math.atan2(center.y - y, center.x - x) * 180) / Math.PI
}

function createRotation(degrees: number): Matrix {
  const angle = (degrees * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return asMatrix({ xx: cos, xy: -sin, yx: sin, yy: cos })
}

/** Changes a matrix so that it leaves `point` in place. */
function anchorAt(point: Pixel, matrix: Matrix): Matrix {
  const { x, y } = applyTo(matrix, point)
  return { ...matrix, dx: point.x - x, dy: point.y - y }
}
