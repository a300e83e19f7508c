import config from '../../config'
import type Point from '../../geometry/Point'
import type Polygon from '../../geometry/Polygon'
import type Polyline from '../../geometry/Polyline'
import type Graphic from '../../graphic'
import type { MapPointerEvent } from '../../map/events'
import jsapi from '../../nls/jsapi'
import type MapSymbol from '../../symbols/MapSymbol'
import { askForSize, followGround, isProjected, sizeOf } from './ground'
import MapTool from './MapTool'

type Drawn = Polyline | Polygon

/** The maximum distance between the two clicks of a double click, in pixels. */
const samePlace = 12

/** Measures a line or polygon through the clicked points, until a double click or Escape ends it. */
export default abstract class DrawnTool extends MapTool {
  /** The points of the current measurement. Empty once it has ended. */
  _inputPoints: Point[] = []
  _measureGraphic: Graphic | null = null
  #pins: Graphic[] = []

  /** The minimum number of points that can be measured. */
  protected abstract readonly least: number
  protected abstract through(places: Point[]): Drawn
  protected abstract symbolOf(drawn: Drawn): MapSymbol
  /** The length of the last segment in the current unit, or null for areas. */
  protected abstract lastPiece(places: Point[]): number | null
  /** The symbol for clicked points, or null if they aren't marked. */
  protected abstract readonly pin: MapSymbol | null

  override measure(geometry: Drawn): void {
    this.control.clearResult()
    if (this.pin && 'paths' in geometry)
      for (const [index] of (geometry.paths[0] ?? []).entries()) this.#addPin(geometry.getPoint(0, index)!)
    this.#end(geometry)
  }

  override changeUnit(): void {
    const { control, _measureGraphic: graphic, _inputPoints: places } = this
    const value = control._outputResult(control.result)
    if (!graphic) return
    if (places.length) control.onMeasure(control.activeTool, graphic.geometry, value, control.getUnit(), null)
    else control.onMeasureEnd(control.activeTool, graphic.geometry, value, control.getUnit())
  }

  override clear(): void {
    this.forget()
    this._inputPoints = []
    this._measureGraphic = null
    this.#pins = []
    this.#tellNext()
  }

  override destroy(): void {
    const { length } = this._inputPoints
    if (length && length < this.least) this.control.clearResult()
    else this.leave()
    super.destroy()
  }

  protected override click(place: Point): void {
    const { control } = this
    if (!this._inputPoints.length) {
      control.clearResult()
      control.onMeasureStart(control.activeTool, control.getUnit())
    }
    this._inputPoints.push(place)
    if (this.pin) this.#addPin(place)
    this.#grow(this._inputPoints)
    this.#tellNext()
  }

  protected override move(place: Point): void {
    if (this._inputPoints.length) this.#grow([...this._inputPoints, place], true)
  }

  /** Removes the segment that follows the pointer. */
  protected override leave(): void {
    if (this._inputPoints.length) this.#show(this._inputPoints)
  }

  protected override doubleClick(event: MapPointerEvent): void {
    // If a listener closes the tool, double-click zoom is on again, but it must not handle this click.
    event.preventDefault?.()
    const [before, last] = this._inputPoints.slice(-2)
    if (last && Math.hypot(last.x - before!.x, last.y - before!.y) < samePlace * this.map.getResolution()) {
      this._inputPoints.pop()
      this.control._removeGraphic(this.#pins.pop())
      this.#show(this._inputPoints)
      this.#tellNext()
    }
    if (this._inputPoints.length >= this.least) this.#end(this.through(this._inputPoints))
  }

  protected override escape(): void {
    const { _inputPoints: places } = this
    if (places.length >= this.least) this.#end(this.through(places))
    else if (places.length) this.control.clearResult()
  }

  #grow(places: Point[], isMoving = false): void {
    const { control } = this
    const value = this.#show(places, isMoving)
    if (places.length < this.least) return
    const { activeTool } = control
    control.onMeasure(activeTool, places.at(-1)!, value, control.getUnit(), this.lastPiece(places))
  }

  #show(places: Point[], isMoving = false): number {
    const drawn = this.through(places)
    this.#draw(drawn)
    return this.control._outputResult(places.length < this.least ? 0 : sizeOf(drawn), isMoving)
  }

  #end(drawn: Drawn): void {
    const { control, map } = this
    this._inputPoints = []
    this.#draw(drawn)
    if ('rings' in drawn) control.measureGeometry = this._measureGraphic!.geometry
    this.#tellNext()
    const signal = this.forget()
    const finish = (size: number) => {
      if (signal.aborted) return
      const value = control._outputResult(size)
      control.onMeasureEnd(control.activeTool, this._measureGraphic!.geometry, value, control.getUnit())
    }
    const size = sizeOf(drawn)
    const service = config.defaults.geometryService
    if (!service || !isProjected(map.spatialReference)) {
      finish(size)
      return
    }
    control._outputResult(size)
    askForSize(service, drawn).then(finish, (error) => {
      console.warn('The geometry service failed, so the page calculated the result.', error)
      finish(size)
    })
  }

  #draw(drawn: Drawn): void {
    const shown = followGround(drawn, this.map.spatialReference)
    if (this._measureGraphic) this._measureGraphic.setGeometry(shown).setSymbol(this.symbolOf(drawn))
    else this._measureGraphic = this.control._addGraphic(shown, this.symbolOf(drawn))
  }

  #addPin(place: Point): void {
    this.#pins.push(this.control._addGraphic(place, this.pin!))
  }

  #tellNext(): void {
    const { length } = this._inputPoints
    const next = !length ? 'start' : length < this.least ? 'resume' : 'complete'
    this.control._tellNext(jsapi.toolbars.draw[next])
  }
}
