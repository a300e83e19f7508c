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
import cropToAreas, { type DrawnArea } from './cropToAreas'
import DrawnShape, { type ShapeChild } from './DrawnShape'
import { type Frame, frameOf, isSame, toMapPoint } from './Frame'
import { applyHeat } from './heat'
import { isHit } from './hitTest'
import LookCache, { type Look } from './looks'
import { asMatrix, type Matrix, type Pixel } from './matrix'
import Painter from './Painter'
import PrerenderedImage from './PrerenderedImage'
import Surface from './Surface'

/** What a drawing needs from its layer. */
export interface DrawableLayer {
  _currentRenderer: Renderer | null
  timeInfo: TimeInfo | null
  _getSymbol(graphic: Graphic): MapSymbol | null
}

/** A layer with more coordinates than this is drawn as an image. */
const imageThreshold = 2000

/**
 * Draws the graphics of one layer on canvases. A few graphics are redrawn exactly for each frame. Many are drawn as an
 * image that moves with the map; graphics with a transform are then drawn on a canvas above it.
 */
export default class Drawing {
  readonly element = document.createElement('div')
  readonly engineLayer: EngineLayer
  /** In the order in which they are drawn. */
  #shapes = new Set<DrawnShape>()
  #coordinateCount = 0
  #looks = new LookCache(() => this.restyleAll())
  /** The canvas that is redrawn for each frame. */
  #surface = new Surface()
  #image: PrerenderedImage
  /** Tells the engine whether the drawing is still incomplete. */
  #source = new Source({})
  #transformed = new Set<DrawnShape>()
  /** Shapes whose transform was removed, but which the image may not show yet. */
  #restored = new Set<DrawnShape>()
  #isStale = true
  /** The map scale that the renderer's sizes depend on, or 0 if they don't. */
  #scale = 0
  /** The renderer that the shapes' looks come from. */
  #renderer: Renderer | null = null

  constructor(
    private layer: DrawableLayer,
    className: string,
    private getMap: () => CorvaneMap | null,
  ) {
    this.element.className = className
    this.element.style.cssText = 'position: absolute; inset: 0; overflow: hidden; pointer-events: none'
    this.element.append(this.#surface.canvas)
    this.#image = new PrerenderedImage(
      this.element,
      () => this.#shapes,
      (shape) => shape.graphic.visible && !this.#transformed.has(shape) && this.resolveLook(shape),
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
    this.#updateGeometry(shape)
    this.#invalidate(shape)
  }

  remove(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape || !this.#shapes.delete(shape)) return
    this.#coordinateCount -= shape.coordinateCount
    this.#transformed.delete(shape)
    this.#restored.delete(shape)
    graphic._shape = null
    this.#invalidate(shape.drawnArea)
  }

  clear(): void {
    for (const shape of this.#shapes) shape.graphic._shape = null
    this.#shapes.clear()
    this.#transformed.clear()
    this.#restored.clear()
    this.#coordinateCount = 0
    this.redraw()
  }

  /** Updates the shape after the graphic's geometry has changed. */
  reshape(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape) return
    const oldArea = shape.drawnArea
    this.#coordinateCount -= shape.coordinateCount
    this.#updateGeometry(shape)
    // Shapes with a transform aren't part of the image.
    if (this.#transformed.has(shape)) this.#requestRedraw()
    else {
      this.#invalidate(oldArea)
      this.#invalidate(shape)
    }
  }

  /** Updates a graphic's look, even if only properties of its symbol have changed. */
  restyle(graphic: Graphic): void {
    const shape = graphic._shape
    if (!shape) return
    this.#invalidate(shape.drawnArea)
    if (graphic.symbol) this.#looks.forget(graphic.symbol)
    shape.look = undefined
    this.#invalidate(shape)
  }

  restyleAll(): void {
    this.#looks.clear()
    for (const shape of this.#shapes) shape.look = undefined
    this.redraw()
  }

  /** Updates all shapes after the map's coordinate system has changed. */
  reshapeAll(): void {
    this.#coordinateCount = 0
    for (const shape of this.#shapes) this.#updateGeometry(shape)
    this.restyleAll()
  }

  redraw(): void {
    this.#image.expire()
    this.#requestRedraw()
  }

  moveToFront(shape: DrawnShape): void {
    if (!this.#shapes.delete(shape)) return
    this.#shapes.add(shape)
    this.#invalidate(shape)
  }

  moveToBack(shape: DrawnShape): void {
    if (!this.#shapes.delete(shape)) return
    this.#shapes = new Set([shape, ...this.#shapes])
    this.#invalidate(shape)
  }

  /** Requests a redraw of an area. */
  #invalidate(area: DrawnArea): void {
    this.#image.invalidate(area)
    this.#requestRedraw()
  }

  #requestRedraw(): void {
    // Notify the engine only once for all changes before it draws.
    if (!this.#isStale) this.engineLayer.changed()
    this.#isStale = true
  }

  transform(target: DrawnShape | ShapeChild, transform: Partial<Matrix> | null): void {
    const shape = 'parent' in target ? target.parent : target
    target.transform = transform && asMatrix(transform)
    const isMoved = !!shape.transform || !!shape.children?.some((child) => child?.transform)
    if (isMoved === this.#transformed.has(shape)) {
      this.engineLayer.changed()
      return
    }
    const [from, to] = isMoved ? [this.#restored, this.#transformed] : [this.#transformed, this.#restored]
    from.delete(shape)
    to.add(shape)
    this.#invalidate(shape.drawnArea)
  }

  /**
   * The graphics at a pixel, topmost first. A graphic that is only near the pixel comes last, unless it is thinner than
   * the topmost one at the pixel, because few users hit a thin line exactly.
   */
  hitTest(pixel: Pixel): Graphic[] {
    const frame = this.frame()
    const mapPoint = toMapPoint(frame, pixel)
    const hits: { graphic: Graphic; isUnder: boolean; reach: number }[] = []
    for (const shape of this.#shapes) {
      // Test the look that was drawn last, even if the scale has changed since.
      if (shape.look === undefined) this.resolveLook(shape)
      const { graphic, kind, look } = shape
      if (!graphic.visible || !look || !isHit(shape, frame, pixel, mapPoint)) continue
      const isUnder = isHit(shape, frame, pixel, mapPoint, 0)
      hits.push({ graphic, isUnder, reach: kind === 'polygons' && look.fill ? Infinity : look.reach })
    }
    hits.reverse()
    const { reach } = hits.find(({ isUnder }) => isUnder) ?? { reach: Infinity }
    const getRank = (hit: (typeof hits)[0]) => Number(!hit.isUnder && hit.reach >= reach)
    return hits.sort((a, b) => getRank(a) - getRank(b)).map(({ graphic }) => graphic)
  }

  // The frames

  /** The frame of a view, by default of the map's current one. */
  frame(viewState?: ViewState): Frame {
    const map = this.getMap()
    const world = map?.wrapAround180 ? worldWidth(map.spatialReference) : 0
    return { ...frameOf(this.engineLayer.getMapInternal(), world), ...viewState }
  }

  #render({ viewHints, layerStatesArray, layerIndex }: FrameState): HTMLElement {
    const frame = this.frame()
    this.element.style.opacity = String(layerStatesArray[layerIndex]?.opacity ?? 1)
    const renderer = this.layer._currentRenderer
    if (renderer !== this.#renderer) {
      this.#renderer = renderer
      for (const shape of this.#shapes) shape.look = undefined
      this.#image.expire()
      this.#isStale = true
    }
    if (this.#isStale) this.#updateSymbols(renderer)
    const scale = renderer?.isScaleDependent ? (this.getMap()?.getScale() ?? 0) : 0
    if (scale !== this.#scale) this.#image.expire()
    this.#scale = scale
    const isMoving = viewHints.some((hint) => hint > 0)
    if (this.#coordinateCount > imageThreshold || (renderer?.drawsImage && this.#shapes.size)) {
      const isReady = this.#image.show(frame, this.frame(this.getMap()?._target), isMoving)
      // If the layer has just exceeded `imageThreshold`, the surface stays until the first image is ready.
      if (!this.#image.isOutdated) this.#restored.clear()
      if (isReady) this.#drawShapes(frame, new Set([...this.#transformed, ...this.#restored]))
      else this.#surface.alignWith(frame)
    } else {
      this.#image.release()
      this.#restored.clear()
      this.#drawShapes(frame, this.#shapes)
    }
    this.#isStale = false
    this.#source.loading = this.#image.isBusy
    return this.element
  }

  /** Updates symbols: adding or removing an observation can change which one is the latest. */
  #updateSymbols(renderer: Renderer | null): void {
    if (!(renderer instanceof TemporalRenderer)) return
    const graphics = [...this.#shapes].map(({ graphic }) => graphic)
    const visibleGraphics = graphics.filter((graphic) => this.layer._getSymbol(graphic))
    for (const graphic of renderer.updateLatest(visibleGraphics, this.layer.timeInfo)) this.restyle(graphic)
  }

  #drawShapes(frame: Frame, shapes: ReadonlySet<DrawnShape>): void {
    const surface = this.#surface
    if (!shapes.size) surface.release()
    else if (this.#isStale || this.#transformed.size || !isSame(surface.drawnFrame, frame)) {
      const visibleShapes = [...shapes].filter(
        (shape) => shape.graphic.visible && this.resolveLook(shape) && shape.isIn(frame),
      )
      // Transforms are relative to the map's top left corner, so the canvas has to start there.
      const part = this.#transformed.size ? frame : cropToAreas(visibleShapes, frame)
      surface.reset(frame, part)
      const painter = new Painter(surface.context, part, false)
      for (const shape of visibleShapes) painter.paint(shape)
    }
    surface.alignWith(frame)
  }

  /** Determines a shape's look. Returns false if it has none. */
  resolveLook(shape: DrawnShape): boolean {
    if (shape.look === undefined || shape.scale !== this.#scale) {
      shape.scale = this.#scale
      shape.dots = null
      try {
        shape.look = this.#findLook(shape.graphic)
      } catch (error) {
        // A feature that can't be drawn must not affect the map or other features.
        shape.look = null
        console.error('A graphic has no symbol that can be drawn.', error)
      }
    }
    return !!shape.look
  }

  #findLook(graphic: Graphic): Look | null {
    const symbol = this.layer._getSymbol(graphic)
    if (!symbol) return null
    const renderer = this.layer._currentRenderer?.rendererFor(graphic)
    // Symbols that aren't the renderer's, such as that of a selection, are drawn unchanged.
    if (!renderer || symbol !== renderer.getSymbol(graphic)) return this.#looks.get(symbol)
    const look = this.#looks.get(symbol, renderer.getVisuals(graphic, this.#scale))
    if (renderer.type === 'heatmap') applyHeat(look, renderer as HeatmapRenderer)
    else if (renderer.type === 'dotDensity') look.dots = renderer as DotDensityRenderer
    return look
  }

  #updateGeometry(shape: DrawnShape): void {
    const { geometry } = shape.graphic
    const reference = this.getMap()?.spatialReference
    if (!geometry || !reference || geometry.spatialReference.equals(reference)) shape.setGeometry(geometry)
    else {
      const mapping = mappingBetween(geometry.spatialReference, reference)
      shape.setGeometry(mapping && transform(geometry, mapping, reference))
    }
    this.#coordinateCount += shape.coordinateCount
  }
}
