import EngineLayer from 'ol/layer/Layer'
import type { FrameState } from 'ol/Map'
import Source from 'ol/source/Source'
import { mappingBetween } from '../../geometry/projection'
import transform from '../../geometry/transform'
import { worldWidth } from '../../geometry/worlds'
import type Graphic from '../../graphic'
import type CorvaneMap from '../../map'
import type { ViewState } from '../../map/ViewState'
import type DotDensityRenderer from '../../renderers/DotDensityRenderer'
import type HeatmapRenderer from '../../renderers/HeatmapRenderer'
import type Renderer from '../../renderers/Renderer'
import TemporalRenderer from '../../renderers/TemporalRenderer'
import type MapSymbol from '../../symbols/MapSymbol'
import type TimeInfo from '../TimeInfo'
import DrawnShape, { type ShapeChild } from './DrawnShape'
import { type Frame, frameOf, isSame, placeOf } from './Frame'
import { takeHeat } from './heat'
import { isHit } from './hitTest'
import Looks, { type Look } from './looks'
import { asMatrix, type Matrix, type Pixel } from './matrix'
import Painter from './Painter'
import Panorama from './Panorama'
import partAround, { type Spot } from './partAround'
import Sheet from './Sheet'

/** What a drawing needs from its layer. */
export interface Drawn {
  _shownRenderer: Renderer | null
  timeInfo: TimeInfo | null
  _getSymbol(graphic: Graphic): MapSymbol | null
}

/** A layer with more coordinates than this is drawn as an image. */
const crowd = 2000

/**
 * Draws the graphics of one layer on canvases. A few graphics are redrawn exactly for each frame. Many are drawn as an
 * image that moves with the map; graphics with a transform are then drawn on a canvas above it.
 */
export default class Drawing {
  readonly element = document.createElement('div')
  readonly engineLayer: EngineLayer
  /** In the order in which they are drawn. */
  #shapes = new Set<DrawnShape>()
  #coordinates = 0
  #looks = new Looks(() => this.restyleAll())
  /** The canvas that is redrawn for each frame. */
  #sheet = new Sheet()
  #panorama: Panorama
  /** Tells the engine whether the drawing is still incomplete. */
  #source = new Source({})
  #moved = new Set<DrawnShape>()
  /** Shapes whose transform was removed, but which the image may not show yet. */
  #landed = new Set<DrawnShape>()
  #isStale = true
  /** The map scale that the renderer's sizes depend on, or 0 if they don't. */
  #scale = 0
  /** The renderer that the shapes' looks come from. */
  #renderer: Renderer | null = null

  constructor(
    private layer: Drawn,
    className: string,
    private map: () => CorvaneMap | null,
  ) {
    this.element.className = className
    this.element.style.cssText = 'position: absolute; inset: 0; overflow: hidden; pointer-events: none'
    this.element.append(this.#sheet.canvas)
    this.#panorama = new Panorama(
      this.element,
      () => this.#shapes,
      (shape) => shape.graphic.visible && !this.#moved.has(shape) && this.dress(shape),
      () => {
        this.#source.loading = false
        this.engineLayer.changed()
      },
    )
    this.engineLayer = new EngineLayer({
      className,
      source: this.#source,
      render: (state) => this.#render(state),
    })
  }

  // The graphics

  add(graphic: Graphic): void {
    const shape = (graphic._shape = new DrawnShape(graphic, this))
    this.#shapes.add(shape)
    this.#takeGeometry(shape)
    this.#touch(shape)
  }

  remove(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape || !this.#shapes.delete(shape)) return
    this.#coordinates -= shape.size
    this.#moved.delete(shape)
    this.#landed.delete(shape)
    graphic._shape = null
    this.#touch(shape.spot)
  }

  clear(): void {
    for (const shape of this.#shapes) shape.graphic._shape = null
    this.#shapes.clear()
    this.#moved.clear()
    this.#landed.clear()
    this.#coordinates = 0
    this.redraw()
  }

  /** Updates the shape after the graphic's geometry has changed. */
  reshape(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape) return
    const old = shape.spot
    this.#coordinates -= shape.size
    this.#takeGeometry(shape)
    // Shapes with a transform aren't part of the image.
    if (this.#moved.has(shape)) this.#change()
    else {
      this.#touch(old)
      this.#touch(shape)
    }
  }

  /** Updates a graphic's look, even if only properties of its symbol have changed. */
  restyle(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape) return
    this.#touch(shape.spot)
    if (graphic.symbol) this.#looks.forget(graphic.symbol)
    shape.look = undefined
    this.#touch(shape)
  }

  restyleAll(): void {
    this.#looks.clear()
    for (const shape of this.#shapes) shape.look = undefined
    this.redraw()
  }

  /** Updates all shapes after the map's coordinate system has changed. */
  reshapeAll(): void {
    this.#coordinates = 0
    for (const shape of this.#shapes) this.#takeGeometry(shape)
    this.restyleAll()
  }

  redraw(): void {
    this.#panorama.expire()
    this.#change()
  }

  moveToFront(shape: DrawnShape): void {
    if (!this.#shapes.delete(shape)) return
    this.#shapes.add(shape)
    this.#touch(shape)
  }

  moveToBack(shape: DrawnShape): void {
    if (!this.#shapes.delete(shape)) return
    this.#shapes = new Set([shape, ...this.#shapes])
    this.#touch(shape)
  }

  /** Has an area redrawn. */
  #touch(spot: Spot): void {
    this.#panorama.touch(spot)
    this.#change()
  }

  #change(): void {
    // Notify the engine only once for all changes before it draws.
    if (!this.#isStale) this.engineLayer.changed()
    this.#isStale = true
  }

  transform(target: DrawnShape | ShapeChild, transform: Partial<Matrix> | null): void {
    const shape = 'parent' in target ? target.parent : target
    target.transform = transform && asMatrix(transform)
    const isMoved = !!shape.transform || !!shape.children?.some((child) => child?.transform)
    if (isMoved === this.#moved.has(shape)) {
      this.engineLayer.changed()
      return
    }
    const [from, to] = isMoved ? [this.#landed, this.#moved] : [this.#moved, this.#landed]
    from.delete(shape)
    to.add(shape)
    this.#touch(shape.spot)
  }

  /**
   * The graphics under a pixel, topmost first. Those close beside it come last, unless they are thinner than what is
   * under it, because few users hit a thin line exactly.
   */
  at(pixel: Pixel): Graphic[] {
    const frame = this.frame()
    const place = placeOf(frame, pixel)
    const found: { graphic: Graphic; isUnder: boolean; reach: number }[] = []
    for (const shape of this.#shapes) {
      // Test the look that was drawn last, even if the scale has changed since.
      if (shape.look === undefined) this.dress(shape)
      const { graphic, kind, look } = shape
      if (!graphic.visible || !look || !isHit(shape, frame, pixel, place)) continue
      const isUnder = isHit(shape, frame, pixel, place, 0)
      found.push({ graphic, isUnder, reach: kind === 'areas' && look.fill ? Infinity : look.reach })
    }
    found.reverse()
    const { reach } = found.find(({ isUnder }) => isUnder) ?? { reach: Infinity }
    const isLast = (one: (typeof found)[0]) => Number(!one.isUnder && one.reach >= reach)
    return found.sort((a, b) => isLast(a) - isLast(b)).map(({ graphic }) => graphic)
  }

  // The frames

  /** The frame of a view, by default of the map's current one. */
  frame(viewState?: ViewState): Frame {
    const map = this.map()
    const world = map?.wrapAround180 ? worldWidth(map.spatialReference) : 0
    return { ...frameOf(this.engineLayer.getMapInternal(), world), ...viewState }
  }

  #render({ viewHints, layerStatesArray, layerIndex }: FrameState): HTMLElement {
    const frame = this.frame()
    this.element.style.opacity = String(layerStatesArray[layerIndex]?.opacity ?? 1)
    const renderer = this.layer._shownRenderer
    if (renderer !== this.#renderer) {
      this.#renderer = renderer
      for (const shape of this.#shapes) shape.look = undefined
      this.#panorama.expire()
      this.#isStale = true
    }
    if (this.#isStale) this.#tellApart(renderer)
    const scale = renderer?.isByScale ? (this.map()?.getScale() ?? 0) : 0
    if (scale !== this.#scale) this.#panorama.expire()
    this.#scale = scale
    const isMoving = viewHints.some((hint) => hint > 0)
    if (this.#coordinates > crowd || (renderer?.isPicture && this.#shapes.size)) {
      const isReady = this.#panorama.show(frame, this.frame(this.map()?._target), isMoving)
      // If the layer has just exceeded `crowd`, the sheet stays until the first image is ready.
      if (!this.#panorama.isBehind) this.#landed.clear()
      if (isReady) this.#drawAlone(frame, new Set([...this.#moved, ...this.#landed]))
      else this.#sheet.place(frame)
    } else {
      this.#panorama.release()
      this.#landed.clear()
      this.#drawAlone(frame, this.#shapes)
    }
    this.#isStale = false
    this.#source.loading = this.#panorama.isBusy
    return this.element
  }

  /** Updates symbols: adding or removing an observation can change which one is the latest. */
  #tellApart(renderer: Renderer | null): void {
    if (!(renderer instanceof TemporalRenderer)) return
    const graphics = [...this.#shapes].map(({ graphic }) => graphic)
    const shown = graphics.filter((graphic) => this.layer._getSymbol(graphic))
    for (const graphic of renderer.tellApart(shown, this.layer.timeInfo)) this.restyle(graphic)
  }

  #drawAlone(frame: Frame, shapes: ReadonlySet<DrawnShape>): void {
    const sheet = this.#sheet
    if (!shapes.size) sheet.release()
    else if (this.#isStale || this.#moved.size || !isSame(sheet.drawn, frame)) {
      const shown = [...shapes].filter(
        (shape) => shape.graphic.visible && this.dress(shape) && shape.isIn(frame),
      )
      // Transforms are relative to the map's top left corner, so the canvas has to start there.
      const part = this.#moved.size ? frame : partAround(shown, frame)
      sheet.begin(frame, part)
      const painter = new Painter(sheet.context, part, false)
      for (const shape of shown) painter.paint(shape)
    }
    sheet.place(frame)
  }

  /** Determines a shape's look. Returns false if it has none. */
  dress(shape: DrawnShape): boolean {
    if (shape.look === undefined || shape.scale !== this.#scale) {
      shape.scale = this.#scale
      shape.dots = null
      try {
        shape.look = this.#lookFor(shape.graphic)
      } catch (error) {
        // A feature that can't be drawn must not affect the map or other features.
        shape.look = null
        console.error('A graphic has no symbol that can be drawn.', error)
      }
    }
    return !!shape.look
  }

  #lookFor(graphic: Graphic): Look | null {
    const symbol = this.layer._getSymbol(graphic)
    if (!symbol) return null
    const renderer = this.layer._shownRenderer?.partFor(graphic)
    // Symbols that aren't the renderer's, such as that of a selection, are drawn unchanged.
    if (!renderer || symbol !== renderer.getSymbol(graphic)) return this.#looks.get(symbol)
    const look = this.#looks.get(symbol, renderer.getVisuals(graphic, this.#scale))
    if (renderer.type === 'heatmap') takeHeat(look, renderer as HeatmapRenderer)
    else if (renderer.type === 'dotDensity') look.dots = renderer as DotDensityRenderer
    return look
  }

  #takeGeometry(shape: DrawnShape): void {
    const { geometry } = shape.graphic
    const reference = this.map()?.spatialReference
    if (!geometry || !reference || geometry.spatialReference.equals(reference)) shape.take(geometry)
    else {
      const mapping = mappingBetween(geometry.spatialReference, reference)
      shape.take(mapping && transform(geometry, mapping, reference))
    }
    this.#coordinates += shape.size
  }
}
