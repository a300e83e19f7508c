import type Point from '../../geometry/Point'
import { project } from '../../geometry/projection'
import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import { askForText, inDegrees, isProjected, toDegrees } from './ground'
import MapTool from './MapTool'
import placeTexts from './placeTexts'
import { isAdvanced } from './units'

/** Milliseconds to wait for the coordinates before showing that they are being calculated. */
const patience = 1000

/** Shows the coordinates of clicked locations and, in formats that don't need a service, of the pointer. */
export default class LocationTool extends MapTool {
  /** The marker at the last location. */
  _locationGraphic: Graphic | null = null

  override measure(place: Point): void {
    this.click(project(place, this.map.spatialReference))
  }

  override changeUnit(): void {
    this.#reset()
    if (this._locationGraphic) void this.#tell(this._locationGraphic.geometry as Point)
  }

  override clear(): void {
    this._locationGraphic = null
    this.#reset()
    this.control._tellNext(jsapi.toolbars.draw.addPoint)
  }

  protected override click(place: Point): void {
    // The first click clears the previous measurement.
    if (!this._locationGraphic) this.control.clearResult()
    this._locationGraphic = this.control._addGraphic(place, this.control.pointSymbol)
    void this.#tell(place)
  }

  protected override move(place: Point): void {
    const { control, map } = this
    const { currentLocationUnit: format } = control
    if (isProjected(map.spatialReference) || isAdvanced(format)) return
    control.table.showMouse(placeTexts(inDegrees(place), format, map.getScale()))
  }

  protected override leave(): void {}

  async #tell(place: Point): Promise<void> {
    const { control, map } = this
    const { currentLocationUnit: format } = control
    const texts = jsapi.widgets.measurement
    const signal = this.forget()
    const timer = setTimeout(() => control._showText(texts.NLS_calculating), patience)
    signal.addEventListener('abort', () => clearTimeout(timer))
    try {
      const degrees = await toDegrees(place)
      if (signal.aborted) return
      control.markerLocationX = degrees.x
      control.markerLocationY = degrees.y
      const value = isAdvanced(format)
        ? await askForText(degrees, format)
        : placeTexts(degrees, format, map.getScale())
      if (signal.aborted) return
      this.forget()
      if (typeof value === 'string') control._showText(value, true)
      else {
        control._toggleLocationResultsTable(true)
        control.table.showMarker(value)
      }
      control.onMeasureEnd(control.activeTool, place, value, control.getUnit())
    } catch (error) {
      if (signal.aborted) return
      this.forget()
      console.error(error)
      control._showText(texts.NLS_geometry_service_error)
      control.onMeasureEnd(control.activeTool, null, null, control.getUnit())
    }
  }

  #reset(): void {
    this.forget()
    this.control._toggleLocationResultsTable(!isAdvanced(this.control.currentLocationUnit), true)
  }
}
