/*
 * Turns clicks, pointer moves and keys into a measurement, while subclasses supply the geometry
 * and symbols. `_inputPoints` tells the state: it is empty when nothing is being drawn, and the
 * first click starts a measurement. Clicks and moves redraw one graphic and output interim sizes.
 * A double click or Escape leads to `#finishDrawing`, which empties the points and reports the
 * final size, with the help of a geometry service if the map needs one.
 */
import config from '../../config'
import type Point from '../../geometry/Point'
import type Polygon from '../../geometry/Polygon'
import type Polyline from '../../geometry/Polyline'
import type Graphic from '../../graphic'
import type { MapPointerEvent } from '../../map/events'
import jsapi from '../../nls/jsapi'
import type MapSymbol from '../../symbols/MapSymbol'
import { measureSize, needsGeometryService, requestSize, toGeodesic } from './ground'
import MapTool from './MapTool'

type DrawnGeometry = Polyline | Polygon

/** The maximum distance between the two clicks of a double click, in pixels. */
const doubleClickDistance = 12

/** Measures a line or polygon through the clicked points, until a double click or Escape ends it. */
export default abstract class DrawnTool extends MapTool {
  /** The points of the current measurement. Empty once it has ended. */
  _inputPoints: Point[] = []
  /**
   * Reused while the drawing changes. It remains after the end, so a change of unit can report its
   * geometry again.
   */
  _measureGraphic: Graphic | null = null
  /**
   * In the order of the points, so the last pin belongs to the last point.
   */
  #pinGraphics: Graphic[] = []

  /** The minimum number of points that can be measured. */
  protected abstract readonly minPoints: number
  protected abstract createGeometry(points: Point[]): DrawnGeometry
  protected abstract getSymbol(geometry: DrawnGeometry): MapSymbol
  /** The length of the last segment in the current unit, or null for areas. */
  protected abstract getLastSegmentLength(points: Point[]): number | null
  /** The symbol for clicked points, or null if they aren't marked. */
  protected abstract readonly pinSymbol: MapSymbol | null

  override measure(geometry: DrawnGeometry): void {
    this.control.clearResult()
    // Polygons have no `paths` and get no pins. Only the first path of a line is marked.
    if (this.pinSymbol && 'paths' in geometry)
      for (const [index] of (geometry.paths[0] ?? []).entries()) this.#addPin(geometry.getPoint(0, index)!)
    this.#finishDrawing(geometry)
  }

  override changeUnit(): void {
    const { control, _measureGraphic: graphic, _inputPoints: points } = this
    // The result is output again even without a graphic, but listeners are called only if there is
    // a geometry to pass on.
    const value = control._outputResult(control.result)
    if (!graphic) return
    // Remaining points mean that the drawing is still going on, so this is an interim report.
    if (points.length) control.onMeasure(control.activeTool, graphic.geometry, value, control.getUnit(), null)
    else control.onMeasureEnd(control.activeTool, graphic.geometry, value, control.getUnit())
  }

  override clear(): void {
    this.cancelRequests()
    this._inputPoints = []
    this._measureGraphic = null
    this.#pinGraphics = []
    this.#updateHint()
  }

  override destroy(): void {
    const { length } = this._inputPoints
    // Too few points give no result worth keeping. Otherwise only the segment to the pointer is
    // removed.
    if (length && length < this.minPoints) this.control.clearResult()
    else this.leave()
    super.destroy()
  }

  protected override click(point: Point): void {
    const { control } = this
    // Without points, this click starts a measurement. Listeners hear of the start before they get
    // the first size.
    if (!this._inputPoints.length) {
      control.clearResult()
      control.onMeasureStart(control.activeTool, control.getUnit())
    }
    this._inputPoints.push(point)
    if (this.pinSymbol) this.#addPin(point)
    this.#reportSize(this._inputPoints)
    this.#updateHint()
  }

  protected override move(point: Point): void {
    // The pointer's position goes into a copy of the list, so it is drawn and measured without
    // becoming a clicked point.
    if (this._inputPoints.length) this.#reportSize([...this._inputPoints, point], true)
  }

  /** Removes the segment that follows the pointer. */
  protected override leave(): void {
    if (this._inputPoints.length) this.#showSize(this._inputPoints)
  }

  protected override doubleClick(event: MapPointerEvent): void {
    // If a listener closes the tool, double-click zoom is on again, but it must not handle this click.
    event.preventDefault?.()
    // Both clicks of a double click may have added a point. If the last two are closer than 12
    // pixels, the second is removed. At a resolution of 10 map units per pixel, the limit is 120
    // map units. With fewer than two points, `last` is undefined and nothing is removed.
    const [previous, last] = this._inputPoints.slice(-2)
    if (
      last &&
      Math.hypot(last.x - previous!.x, last.y - previous!.y) < doubleClickDistance * this.map.getResolution()
    ) {
      this._inputPoints.pop()
      this.control._removeGraphic(this.#pinGraphics.pop())
      this.#showSize(this._inputPoints)
      this.#updateHint()
    }
    // Too few points may be left after the removal. An area with three points, the last two from a
    // double click, has only two left, so the drawing goes on.
    if (this._inputPoints.length >= this.minPoints)
      this.#finishDrawing(this.createGeometry(this._inputPoints))
  }

  protected override escape(): void {
    const { _inputPoints: points } = this
    if (points.length >= this.minPoints) this.#finishDrawing(this.createGeometry(points))
    else if (points.length) this.control.clearResult()
  }

  #reportSize(points: Point[], isMoving = false): void {
    const { control } = this
    const value = this.#showSize(points, isMoving)
    // Listeners get no interim size below the minimum. The check also ensures that
    // `getLastSegmentLength` has enough points.
    if (points.length < this.minPoints) return
    const { activeTool } = control
    control.onMeasure(activeTool, points.at(-1)!, value, control.getUnit(), this.getLastSegmentLength(points))
  }

  #showSize(points: Point[], isMoving = false): number {
    const geometry = this.createGeometry(points)
    this.#draw(geometry)
    // Below the minimum the size is 0, for example for the line between the first two points of an
    // area.
    return this.control._outputResult(points.length < this.minPoints ? 0 : measureSize(geometry), isMoving)
  }

  #finishDrawing(geometry: DrawnGeometry): void {
    const { control, map } = this
    // Emptied before anything is reported, so that `changeUnit` sees a finished measurement and
    // the next click starts a new one.
    this._inputPoints = []
    this.#draw(geometry)
    // Takes the geometry from the graphic, because `#draw` has passed it through `toGeodesic`.
    if ('rings' in geometry) control.measureGeometry = this._measureGraphic!.geometry
    this.#updateHint()
    const signal = this.cancelRequests()
    const finish = (size: number) => {
      // The measurement may have been cleared or replaced while the service was working. Its late
      // answer must not overwrite the current result.
      if (signal.aborted) return
      const value = control._outputResult(size)
      control.onMeasureEnd(control.activeTool, this._measureGraphic!.geometry, value, control.getUnit())
    }
    const size = measureSize(geometry)
    const service = config.defaults.geometryService
    if (!service || !needsGeometryService(map.spatialReference)) {
      finish(size)
      return
    }
    // Shows the page's own result while the service works. `onMeasureEnd` waits for the answer or
    // the failure.
    control._outputResult(size)
    // Both handlers go to the same `then`, so an error thrown in `finish` doesn't lead to a second
    // `finish`.
    requestSize(service, geometry).then(finish, (error) => {
      console.warn('The geometry service failed, so the page calculated the result.', error)
      finish(size)
    })
  }

  #draw(geometry: DrawnGeometry): void {
    // The graphic shows the densified geometry, but the symbol is chosen by the one that was
    // drawn.
    const densified = toGeodesic(geometry, this.map.spatialReference)
    if (this._measureGraphic) this._measureGraphic.setGeometry(densified).setSymbol(this.getSymbol(geometry))
    else this._measureGraphic = this.control._addGraphic(densified, this.getSymbol(geometry))
  }

  #addPin(point: Point): void {
    this.#pinGraphics.push(this.control._addGraphic(point, this.pinSymbol!))
  }

  #updateHint(): void {
    const { length } = this._inputPoints
    // For an area, which needs three points, one or two points give 'resume' and three give
    // 'complete'.
    const hintKey = !length ? 'start' : length < this.minPoints ? 'resume' : 'complete'
    this.control._showHint(jsapi.toolbars.draw[hintKey])
  }
}
