import Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import type { Position } from '../../geometry/Geometry'
import Multipoint from '../../geometry/Multipoint'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import type Graphic from '../../graphic'
import type { DrawnArea } from './cropToAreas'
import type Drawing from './Drawing'
import { type Frame, findWorldOffsets, toPixel } from './Frame'
import { cornersOf, findMarkerIndex } from './hitTest'
import type { Look } from './looks'
import type { Matrix, Pixel } from './matrix'
import ShapeNode from './ShapeNode'

/** Something that can be moved on the screen without changing its geometry. */
export interface Movable {
  getTransform(): Matrix | null
  setTransform(transform: Partial<Matrix> | null): this
  moveToFront(): this
  getEventSource(): ShapeNode
}

/** A graphic as it's drawn: its coordinates in the map's system, its look, and its position in the drawing order. */
export default class DrawnShape implements Movable {
  kind: 'points' | 'lines' | 'polygons' = 'points'
  /** Coordinates one after the other, x before y. */
  parts: number[][] = []
  coordinateCount = 0
  xmin = Number.NaN
  ymin = Number.NaN
  xmax = Number.NaN
  ymax = Number.NaN
  /** Determined when it is first needed. */
  look: Look | null | undefined
  /** The scale that the look is for, 0 for all. */
  scale = 0
  /** The coordinates of its dots, a list for each color. */
  dots: number[][] | null = null
  transform: Matrix | null = null
  /** The markers of a multipoint that can be moved separately, created when they are first requested. */
  children: (ShapeChild | undefined)[] | null = null
  #node: ShapeNode | null = null

  constructor(
    readonly graphic: Graphic,
    readonly drawing: Drawing,
  ) {}

  /** Sets the geometry, which must be in the map's coordinate system. */
  setGeometry(geometry: Geometry | null): void {
    this.children = this.dots = null
    const [kind, parts] = toParts(geometry)
    this.kind = kind
    this.parts = parts
    this.coordinateCount = 0
    let [xmin, ymin, xmax, ymax] = [Infinity, Infinity, -Infinity, -Infinity]
    for (const part of parts) {
      this.coordinateCount += part.length / 2
      for (let i = 0; i < part.length; i += 2) {
        const [x, y] = [part[i]!, part[i + 1]!]
        if (x < xmin) xmin = x
        if (x > xmax) xmax = x
        if (y < ymin) ymin = y
        if (y > ymax) ymax = y
      }
    }
    this.xmin = xmin
    this.ymin = ymin
    this.xmax = xmax
    this.ymax = ymax
  }

  /** Where the shape is drawn now. Later changes to the shape don't affect the result. */
  get drawnArea(): DrawnArea {
    const { xmin, ymin, xmax, ymax, look } = this
    return { xmin, ymin, xmax, ymax, reachIn: () => look?.reach ?? 0 }
  }

  /** How many pixels beyond its geometry the shape may be drawn in a frame. */
  reachIn({ width, height }: Frame): number {
    const reach = this.look?.reach ?? 0
    // A shape is moved at most from one end of the map to the other.
    return this.transform || this.children ? reach + width + height : reach
  }

  /** Whether it may be visible between the frame's top and bottom. */
  isIn({ y, resolution, height }: Frame): boolean {
    if (!(this.xmin <= this.xmax)) return false
    if (this.transform || this.children) return true
    const halfHeight = (height / 2 + (this.look?.reach ?? 0)) * resolution
    return this.ymin <= y + halfHeight && this.ymax >= y - halfHeight
  }

  getTransform(): Matrix | null {
    return this.transform
  }

  /**
   * Sets a transform in the map's pixels. Missing values are those of the identity matrix; null puts the shape back.
   */
  setTransform(transform: Partial<Matrix> | null): this {
    this.drawing.transform(this, transform)
    return this
  }

  moveToFront(): this {
    this.drawing.moveToFront(this)
    return this
  }

  moveToBack(): this {
    this.drawing.moveToBack(this)
    return this
  }

  /** A substitute for the DOM element that the shape doesn't have. */
  getEventSource(): ShapeNode {
    return (this.#node ??= new ShapeNode(this, this.drawing))
  }

  /** Top left, top right, bottom right and bottom left of what is drawn, in the map's pixels. */
  getTransformedBoundingBox(): Pixel[] {
    this.drawing.resolveLook(this)
    return cornersOf(this, this.drawing.frame())
  }

  /** One marker of a multipoint, or null if there is none with that index. */
  child(index: number): ShapeChild | null {
    if (this.graphic.geometry?.type !== 'multipoint' || index * 2 >= (this.parts[0]?.length ?? 0)) return null
    this.children ??= []
    return (this.children[index] ??= new ShapeChild(this, index))
  }

  /** The index of the multipoint's marker at a pixel of the map, or -1. */
  indexAt(pixel: Pixel): number {
    return this.drawing.resolveLook(this) ? findMarkerIndex(this, this.drawing.frame(), pixel) : -1
  }

  /** On a map that repeats the world, how many pixels each visible copy is from the original. */
  get _wrapOffsets(): number[] {
    const frame = this.drawing.frame()
    return findWorldOffsets(frame, this.xmin, this.xmax, this.look?.reach ?? 0).map(
      (offset) => offset / frame.resolution,
    )
  }
}

/** One marker of a multipoint. */
export class ShapeChild implements Movable {
  transform: Matrix | null = null
  visible = true
  #node: ShapeNode | null = null

  constructor(
    readonly parent: DrawnShape,
    readonly index: number,
  ) {}

  getTransform(): Matrix | null {
    return this.transform
  }

  setTransform(transform: Partial<Matrix> | null): this {
    this.parent.drawing.transform(this, transform)
    return this
  }

  moveToFront(): this {
    this.parent.moveToFront()
    return this
  }

  getEventSource(): ShapeNode {
    return (this.#node ??= new ShapeNode(this.parent, this.parent.drawing))
  }

  /** Where it is drawn, in the map's pixels. */
  get pixel(): Pixel {
    const part = this.parent.parts[0]!
    return toPixel(this.parent.drawing.frame(), part[this.index * 2]!, part[this.index * 2 + 1]!)
  }
}

function toParts(geometry: Geometry | null): [DrawnShape['kind'], number[][]] {
  if (geometry instanceof Point)
    return ['points', Number.isFinite(geometry.x) ? [[geometry.x, geometry.y]] : []]
  if (geometry instanceof Multipoint) return ['points', [flatten(geometry.points)]]
  if (geometry instanceof Polyline) return ['lines', geometry.paths.map(flatten)]
  if (geometry instanceof Extent) return ['polygons', Polygon.fromExtent(geometry).rings.map(flatten)]
  return ['polygons', geometry instanceof Polygon ? geometry.rings.map(flatten) : []]
}

function flatten(positions: Position[]): number[] {
  const list: number[] = []
  for (const position of positions) list.push(position[0]!, position[1]!)
  return list
}
