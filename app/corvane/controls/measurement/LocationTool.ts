/*
 * Turns a clicked or given point into a marker and coordinates in the control's current format.
 * `click` and `changeUnit` both lead to `#showCoordinates`, which converts the point to degrees,
 * has it formatted here or by the geometry service, and shows a table row or a single text. Each
 * run cancels the one before it, so a late response can't replace a newer result.
 * `_locationGraphic` also keeps the point for a change of format.
 */
import type Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import formatCoordinates from './formatCoordinates'
import { convertToDegrees, needsGeometryService, projectToDegrees, requestCoordinateText } from './ground'
import MapTool from './MapTool'
import { isServiceFormat } from './units'

/** Milliseconds to wait for the coordinates before showing that they are being calculated. */
const messageDelay = 1000

/** Shows the coordinates of clicked locations and, in formats that don't need a service, of the pointer. */
export default class LocationTool extends MapTool {
  /** The marker at the last location. */
  _locationGraphic: Graphic | null = null

  override measure(point: Point): void {
    this.click(project(point, this.map.spatialReference))
  }

  override changeUnit(): void {
    // In the other order, `#reset` would abort the run that was just started.
    this.#reset()
    if (this._locationGraphic) void this.#showCoordinates(this._locationGraphic.geometry as Point)
  }

  override clear(): void {
    this._locationGraphic = null
    this.#reset()
    this.control._showHint(jsapi.toolbars.draw.addPoint)
  }

  protected override click(point: Point): void {
    // The first click clears the previous measurement.
    if (!this._locationGraphic) this.control.clearResult()
    this._locationGraphic = this.control._addGraphic(point, this.control.pointSymbol)
    void this.#showCoordinates(point)
  }

  protected override move(point: Point): void {
    const { control, map } = this
    const { currentLocationUnit: format } = control
    // Moving the pointer sends no requests. Where the service would be needed, the pointer's row
    // stays as it is.
    if (needsGeometryService(map.spatialReference) || isServiceFormat(format)) return
    control.table.showMouse(formatCoordinates(projectToDegrees(point), format, map.getScale()))
  }

  /**
   * The last pointer coordinates stay in the table when the pointer leaves the map.
   */
  protected override leave(): void {}

  async #showCoordinates(point: Point): Promise<void> {
    const { control, map } = this
    const { currentLocationUnit: format } = control
    const texts = jsapi.widgets.measurement
    const signal = this.cancelRequests()
    const timer = setTimeout(() => control._showText(texts.NLS_calculating), messageDelay)
    signal.addEventListener('abort', () => clearTimeout(timer))
    try {
      const degrees = await convertToDegrees(point)
      if (signal.aborted) return
      // These are set before the text is requested, so they are known even if that request fails.
      control.markerLocationX = degrees.x
      control.markerLocationY = degrees.y
      const value = isServiceFormat(format)
        ? await requestCoordinateText(degrees, format)
        : formatCoordinates(degrees, format, map.getScale())
      if (signal.aborted) return
      // Aborts this run's own signal to stop the timer. Otherwise the message could replace a
      // result that came within a second. It has to follow the check above, which would otherwise
      // always return.
      this.cancelRequests()
      if (typeof value === 'string') control._showText(value, true)
      else {
        control._toggleLocationResultsTable(true)
        control.table.showMarker(value)
      }
      control.onMeasureEnd(control.activeTool, point, value, control.getUnit())
    } catch (error) {
      // The failure of an outdated run must not replace the newer run's result with an error.
      if (signal.aborted) return
      this.cancelRequests()
      console.error(error)
      control._showText(texts.NLS_geometry_service_error)
      control.onMeasureEnd(control.activeTool, null, null, control.getUnit())
    }
  }

  #reset(): void {
    this.cancelRequests()
    this.control._toggleLocationResultsTable(!isServiceFormat(this.control.currentLocationUnit), true)
  }
}
