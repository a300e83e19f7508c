import Extent from '../../geometry/Extent'
import type Geometry from '../../geometry/Geometry'
import type { Position } from '../../geometry/Geometry'
import Multipoint from '../../geometry/Multipoint'
import Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import Polyline from '../../geometry/Polyline'
import type Graphic from '../../graphic'
import type Drawing from './Drawing'
import { copiesIn, type Frame, pixelOf } from './Frame'
import { cornersOf, markerAt } from './hitTest'
import type { Look } from './looks'
import type { Matrix, Pixel } from './matrix'
import type { Spot } from './partAround'
import ShapeNode from './ShapeNode'

/** What can be moved on the screen apart from its geometry. */
export interface Movable {
  getTransform(): Matrix | null
  setTransform(transform: Partial<Matrix> | null): this
  moveToFront(): this
  getEventSource(): ShapeNode
}

/** What a graphic is on the map: its coordinates in the map's system, its look, and its place in the order. */
export default class DrawnShape implements Movable {
  kind: 'places' | 'lines' | 'areas' = 'places'
  /** Coordinates one after the other, x before y. */
  parts: number[][] = []
  /** How many coordinates it has. */
  size = 0
  xmin = Number.NaN
  ymin = Number.NaN
  xmax = Number.NaN
  ymax = Number.NaN
  /** Worked out when it is needed. */
  look: Look | null | undefined
  /** The scale that the look is for, 0 for all. */
  scale = 0
  /** The places of its dots, for each of their colours. */
  dots: number[][] | null = null
  transform: Matrix | null = null
  /** The points of a multipoint that somebody took hold of. */
  children: (ShapeChild | undefined)[] | null = null
  #node: ShapeNode | null = null

  constructor(
    readonly graphic: Graphic,
    readonly drawing: Drawing,
  ) {}

  /** Takes the geometry, in the map's system. */
  take(geometry: Geometry | null): void {
    this.children = this.dots = null
    const [kind, parts] = partsOf(geometry)
    this.kind = kind
    this.parts = parts
    this.size = 0
    let [xmin, ymin, xmax, ymax] = [Infinity, Infinity, -Infinity, -Infinity]
    for (const part of parts) {
      this.size += part.length / 2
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

  /** Where it is drawn now, whatever becomes of it. */
  get spot(): Spot {
    const { xmin, ymin, xmax, ymax, look } = this
    return { xmin, ymin, xmax, ymax, reachIn: () => look?.reach ?? 0 }
  }

  /** How many pixels beside its geometry it may be drawn in a frame. */
  reachIn({ width, height }: Frame): number {
    const reach = this.look?.reach ?? 0
    // Nobody moves a shape farther than from one end of the map to the other.
    return this.transform || this.children ? reach + width + height : reach
  }

  /** Whether it may show between the frame's top and bottom. */
  isIn({ y, resolution, height }: Frame): boolean {
    if (!(this.xmin <= this.xmax)) return false
    if (this.transform || this.children) return true
    const reach = (height / 2 + (this.look?.reach ?? 0)) * resolution
    return this.ymin <= y + reach && this.ymax >= y - reach
  }

  getTransform(): Matrix | null {
    return this.transform
  }

  /** Pixels of the map; missing parts are those of the identity, null puts the shape back on its place. */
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

  /** What stands for the element that a shape would have. */
  getEventSource(): ShapeNode {
    return (this.#node ??= new ShapeNode(this, this.drawing))
  }

  /** Top left, top right, bottom right and bottom left of what is drawn, in the map's pixels. */
  getTransformedBoundingBox(): Pixel[] {
    this.drawing.dress(this)
    return cornersOf(this, this.drawing.frame())
  }

  /** The single marker of a multipoint. */
  child(index: number): ShapeChild | null {
    if (this.graphic.geometry?.type !== 'multipoint' || index * 2 >= (this.parts[0]?.length ?? 0)) return null
    this.children ??= []
    return (this.children[index] ??= new ShapeChild(this, index))
  }

  /** Which marker of a multipoint lies under a pixel of the map, -1 for none. */
  indexAt(pixel: Pixel): number {
    return this.drawing.dress(this) ? markerAt(this, this.drawing.frame(), pixel) : -1
  }

  /** How many pixels beside its own place each drawn copy lies on a map that repeats the world. */
  get _wrapOffsets(): number[] {
    const frame = this.drawing.frame()
    return copiesIn(frame, this.xmin, this.xmax, this.look?.reach ?? 0).map(
      (shift) => shift / frame.resolution,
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
    return pixelOf(this.parent.drawing.frame(), part[this.index * 2]!, part[this.index * 2 + 1]!)
  }
}

function partsOf(geometry: Geometry | null): [DrawnShape['kind'], number[][]] {
  if (geometry instanceof Point)
    return ['places', Number.isFinite(geometry.x) ? [[geometry.x, geometry.y]] : []]
  if (geometry instanceof Multipoint) return ['places', [flat(geometry.points)]]
  if (geometry instanceof Polyline) return ['lines', geometry.paths.map(flat)]
  if (geometry instanceof Extent) return ['areas', Polygon.fromExtent(geometry).rings.map(flat)]
  return ['areas', geometry instanceof Polygon ? geometry.rings.map(flat) : []]
}

function flat(positions: Position[]): number[] {
  const list: number[] = []
  for (const position of positions) list.push(position[0]!, position[1]!)
  return list
}
