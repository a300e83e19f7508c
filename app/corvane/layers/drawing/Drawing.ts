import EngineLayer from 'ol/layer/Layer'
import type { FrameState } from 'ol/Map'
import { mappingBetween } from '../../geometry/projection'
import transform from '../../geometry/transform'
import { worldWidth } from '../../geometry/worlds'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type Renderer from '../../renderers/Renderer'
import type MapSymbol from '../../symbols/MapSymbol'
import DrawnShape, { type ShapeChild } from './DrawnShape'
import { type Frame, placeOf } from './Frame'
import { isHit } from './hitTest'
import Looks, { type Look } from './looks'
import { asMatrix, type Matrix, type Pixel } from './matrix'
import Painter from './Painter'
import partAround from './partAround'
import Sheet from './Sheet'

/** What a drawing asks of its layer. */
export interface Drawn {
  renderer: Renderer | null
  _getSymbol(graphic: Graphic): MapSymbol | null
}

/** With more coordinates than this, a moving map moves the layer's last picture. */
const crowd = 2000
/** Pixels of the largest picture. */
const largest = 4096 * 4096

/**
 * The graphics of one layer on canvases. Few are drawn exactly, anew for each frame. Many are drawn when the
 * map rests, on a picture twice as wide and high as the map, which follows the map while it moves; what has a
 * transform of its own then lies on a canvas above.
 */
export default class Drawing {
  readonly element = document.createElement('div')
  readonly engineLayer: EngineLayer
  /** In the order in which they are drawn. */
  #shapes = new Set<DrawnShape>()
  #coordinates = 0
  #looks = new Looks(() => this.restyleAll())
  #picture = new Sheet(this.element)
  #top: Sheet | null = null
  #moved = new Set<DrawnShape>()
  #isStale = true
  #last = { at: 0, took: 0 }
  #scale = 0

  constructor(
    private layer: Drawn,
    className: string,
    private map: () => CorvaneMap | null,
  ) {
    this.element.className = className
    this.element.style.cssText = 'position: absolute; inset: 0; overflow: hidden; pointer-events: none'
    this.engineLayer = new EngineLayer({ className, render: (state) => this.#render(state) })
  }

  // The graphics

  add(graphic: Graphic): void {
    const shape = (graphic._shape = new DrawnShape(graphic, this))
    this.#shapes.add(shape)
    this.#takeGeometry(shape)
    this.redraw()
  }

  remove(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape || !this.#shapes.delete(shape)) return
    this.#coordinates -= sizeOf(shape)
    this.#moved.delete(shape)
    graphic._shape = null
    this.redraw()
  }

  clear(): void {
    for (const shape of this.#shapes) shape.graphic._shape = null
    this.#shapes.clear()
    this.#moved.clear()
    this.#coordinates = 0
    this.redraw()
  }

  /** Takes a graphic's geometry anew. */
  reshape(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape) return
    this.#coordinates -= sizeOf(shape)
    this.#takeGeometry(shape)
    this.redraw()
  }

  /** Takes what a graphic looks like anew, also when only the inside of its symbol was changed. */
  restyle(graphic: Graphic): void {
    if (!graphic._shape) return
    if (graphic.symbol) this.#looks.forget(graphic.symbol)
    graphic._shape.look = undefined
    this.redraw()
  }

  restyleAll(): void {
    this.#looks.clear()
    for (const shape of this.#shapes) shape.look = undefined
    this.redraw()
  }

  /** The map's coordinate system is another one. */
  reshapeAll(): void {
    this.#coordinates = 0
    for (const shape of this.#shapes) this.#takeGeometry(shape)
    this.restyleAll()
  }

  redraw(): void {
    this.#isStale = true
    this.engineLayer.changed()
  }

  moveToFront(shape: DrawnShape): void {
    if (!this.#shapes.delete(shape)) return
    this.#shapes.add(shape)
    this.redraw()
  }

  moveToBack(shape: DrawnShape): void {
    if (!this.#shapes.delete(shape)) return
    this.#shapes = new Set([shape, ...this.#shapes])
    this.redraw()
  }

  transform(target: DrawnShape | ShapeChild, transform: Partial<Matrix> | null): void {
    const shape = 'parent' in target ? target.parent : target
    target.transform = transform && asMatrix(transform)
    const isMoved = !!shape.transform || !!shape.children?.some((child) => child?.transform)
    if (isMoved === this.#moved.has(shape)) {
      this.engineLayer.changed()
      return
    }
    if (isMoved) this.#moved.add(shape)
    else this.#moved.delete(shape)
    this.redraw()
  }

  /** The graphics under a pixel of the map, the topmost first. */
  at(pixel: Pixel): Graphic[] {
    const frame = this.frame()
    const place = placeOf(frame, pixel)
    const found: Graphic[] = []
    for (const shape of this.#shapes)
      if (shape.graphic.visible && this.dress(shape) && isHit(shape, frame, pixel, place))
        found.push(shape.graphic)
    return found.reverse()
  }

  // The frames

  /** What the map shows now. */
  frame(): Frame {
    const engineMap = this.engineLayer.getMapInternal()
    const [width = 0, height = 0] = engineMap?.getSize() ?? []
    const { center = [0, 0], resolution = 1 } = engineMap?.getView().getState() ?? {}
    const map = this.map()
    const world = map?.wrapAround180 ? worldWidth(map.spatialReference) : 0
    const [x = 0, y = 0] = center
    return { x, y, resolution, width, height, ratio: window.devicePixelRatio || 1, world }
  }

  #render({ viewHints, layerStatesArray, layerIndex }: FrameState): HTMLElement {
    const frame = this.frame()
    this.element.style.opacity = String(layerStatesArray[layerIndex]?.opacity ?? 1)
    const scale = this.map()?.getScale() ?? 0
    if (scale !== this.#scale) {
      this.#scale = scale
      if (this.layer.renderer?.isByScale) for (const shape of this.#shapes) shape.look = undefined
    }
    const isMoving = viewHints.some((hint) => hint > 0)
    if (!this.#shapes.size) for (const sheet of [this.#picture, this.#top]) sheet?.release()
    else if (this.#coordinates <= crowd) this.#drawAll(frame)
    else this.#drawCrowd(frame, isMoving)
    return this.element
  }

  #drawAll(frame: Frame): void {
    if (this.#isStale || this.#moved.size || !isSame(this.#picture.drawn, frame))
      this.#paint(this.#picture, frame, this.#shapes, false)
    this.#picture.place(frame)
    this.#isStale = false
    this.#top?.release()
  }

  #drawCrowd(frame: Frame, isMoving: boolean): void {
    const picture = this.#picture
    const wide = widened(frame)
    const isOld = this.#isStale || (isMoving ? !picture.covers(frame) : !isSame(picture.drawn, wide))
    // A moving map leaves most of its time to moving.
    const isDue = !isMoving || performance.now() - this.#last.at > 10 * this.#last.took
    if (isOld && isDue) {
      const start = performance.now()
      const moved = this.#moved
      this.#paint(
        picture,
        wide,
        moved.size ? [...this.#shapes].filter((s) => !moved.has(s)) : this.#shapes,
        true,
      )
      this.#isStale = false
      this.#last = { at: performance.now(), took: performance.now() - start }
    }
    picture.place(frame)
    if (this.#moved.size) {
      this.#top ??= new Sheet(this.element)
      this.#paint(this.#top, frame, this.#moved, false)
      this.#top.place(frame)
    } else this.#top?.release()
  }

  #paint(sheet: Sheet, frame: Frame, shapes: Iterable<DrawnShape>, stamps: boolean): void {
    const shown: DrawnShape[] = []
    for (const shape of shapes)
      if (shape.graphic.visible && this.dress(shape) && shape.isIn(frame)) shown.push(shape)
    // Transforms count from the map's own corner.
    const part = this.#moved.size ? frame : partAround(shown, frame)
    sheet.draw(frame, part, (context) => {
      const painter = new Painter(context, part, stamps)
      for (const shape of shown) painter.paint(shape)
    })
  }

  /** Gives a shape its look; false when it has none. */
  dress(shape: DrawnShape): boolean {
    if (shape.look === undefined) {
      try {
        shape.look = this.#lookFor(shape.graphic)
      } catch (error) {
        // One feature that can't be drawn leaves the map and the others as they are.
        shape.look = null
        console.error('A graphic has no symbol that can be drawn.', error)
      }
    }
    return !!shape.look
  }

  #lookFor(graphic: Graphic): Look | null {
    const { renderer } = this.layer
    const symbol = this.layer._getSymbol(graphic)
    if (!symbol) return null
    // A symbol of another origin, such as that of a selection, stays as it is.
    const isRenderers = !!renderer?.visualVariables && symbol === renderer.getSymbol(graphic)
    return this.#looks.get(symbol, isRenderers ? renderer.getVisuals(graphic, this.#scale) : null)
  }

  #takeGeometry(shape: DrawnShape): void {
    const { geometry } = shape.graphic
    const reference = this.map()?.spatialReference
    if (!geometry || !reference || geometry.spatialReference.equals(reference)) shape.take(geometry)
    else {
      const mapping = mappingBetween(geometry.spatialReference, reference)
      shape.take(mapping && transform(geometry, mapping, reference))
    }
    this.#coordinates += sizeOf(shape)
  }
}

function sizeOf({ parts }: DrawnShape): number {
  let size = 0
  for (const part of parts) size += part.length / 2
  return size
}

function isSame(a: Frame | null, b: Frame): boolean {
  return (
    !!a &&
    a.x === b.x &&
    a.y === b.y &&
    a.resolution === b.resolution &&
    a.width === b.width &&
    a.height === b.height &&
    a.ratio === b.ratio
  )
}

/** Twice as wide and high, as far as a canvas can be. */
function widened(frame: Frame): Frame {
  const pixels = frame.width * frame.height * frame.ratio ** 2
  const factor = Math.max(1, Math.min(2, Math.sqrt(largest / pixels)))
  // Whole pixels on every side keep the picture sharp.
  const more = (length: number) => length + 2 * Math.round((length * (factor - 1)) / 2)
  return { ...frame, width: more(frame.width), height: more(frame.height) }
}
