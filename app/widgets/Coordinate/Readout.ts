import type Geometry from 'corvane/geometry/Geometry'
import type Point from 'corvane/geometry/Point'
import toSexagesimal from 'corvane/geometry/toSexagesimal'
import { lngLatToXY } from 'corvane/geometry/webMercatorUtils'
import type { CancellablePromise } from 'corvane/request'
import gridReference from 'libs/usng/gridReference'
import { numberFormat } from 'toolkit/formats'
import { isGridReference, nameOfUnit, parseWkid } from './OutputSystem'
import projectPoint from './projectPoint'
import SystemChoice from './SystemChoice'

/** The part of the widget that shows coordinates as text, in the selected system. */
export default abstract class Readout extends SystemChoice {
  /** The ID of the map's system, which is 3857 for any Web Mercator. */
  _mapWkid = 0
  protected coordinateInfo = this.attached('coordinateInfo')
  private infoMenu = this.attached('coordinateInfoMenu')
  #request: CancellablePromise<Geometry[]> | null = null

  override startup(): void {
    super.startup()
    this._mapWkid = this.selectedWkid = parseWkid(this.map.spatialReference.wkid) ?? 0
  }

  override _adjustCoordinateInfoUI(): void {
    // Release the reserved width, because the texts of another system have another length.
    delete this.coordinateInfo.dataset['widest']
  }

  protected show(point: Point): void {
    if (this.canShowInClient(this.selectedWkid)) this._displayOnClient(point)
    else void this._projectMapPoint(point)
  }

  /** Whether coordinates can be converted to the system without a request. */
  canShowInClient(wkid: number): boolean {
    return wkid === this._mapWkid || this.isMercatorDegreesPair(wkid)
  }

  _displayOnClient(point: Point): void {
    if (!this.selectedItem) return
    const { outputUnit: unit, options } = this.selectedItem
    const normalized = point.normalize()
    const { spatialReference } = normalized
    const isMercator = spatialReference.isWebMercator()
    // A map in degrees may show an area beyond the poles.
    if (spatialReference.isGeographic() && Math.abs(normalized.y) > 90) {
      this.showText(this.nls.projectError)
      return
    }
    const [longitude, latitude] = [normalized.getLongitude(), normalized.getLatitude()]
    const hasDegrees = options.isGeographicUnit && (isMercator || spatialReference.isGeographic())
    const [x, y] = hasDegrees ? [longitude, latitude] : [normalized.x, normalized.y]

    if (this.isMercatorDegreesPair(this.selectedWkid)) {
      if (isGridReference(unit)) this._displayUsngOrMgrs(unit, latitude, longitude)
      else if (options.isGeographicUnit) this._displayDegOrDms(unit, y, x)
      else if (!isMercator) {
        const [east, north] = lngLatToXY(x, y)
        this._displayProject(unit, north, east)
      }
    } else if (unit === options.defaultUnit) {
      this.showText(`${this._toFormat(x)}  ${this._toFormat(y)} ${this._unitToNls(unit)}`, true)
    } else if (isGridReference(unit) && hasDegrees) this._displayUsngOrMgrs(unit, latitude, longitude)
    else if (hasDegrees) this._displayDegOrDms(unit, y, x)
    else if (options.isProjectedCS) this._displayProject(unit, y, x)
  }

  /** Converts a point with the geometry service. Only the response to the last request is shown. */
  async _projectMapPoint(point: Point): Promise<void> {
    const { selectedItem, selectedWkid: wkid, selectedTfWkid: tfWkid, forward } = this
    const { options } = selectedItem!
    this.cancelProjection()
    this.showText(this.nls.computing)
    let request: CancellablePromise<Geometry[]> | null = null
    try {
      request = this.#request = projectPoint(point, { wkid, tfWkid, forward, options })
      const geometries = await request
      if (request === this.#request) this.onProjectComplete(wkid, geometries)
    } catch (error) {
      if (request === this.#request) this.onProjectError(error as Error)
    }
  }

  onProjectComplete(wkid: number, [point]: Geometry[]): void {
    if (wkid !== this.selectedWkid || !this.selectedItem) return
    const { outputUnit: unit, options } = this.selectedItem
    const { x, y } = point as Point
    // Outside the area of a system, there are no coordinates.
    if (!Number.isFinite(x + y)) this.showText(this.nls.projectError)
    else if (isGridReference(unit)) this._displayUsngOrMgrs(unit, y, x)
    else if (options.isGeographicUnit) this._displayDegOrDms(unit, y, x)
    else this._displayProject(unit, y, x)
  }

  onProjectError(error: Error): void {
    console.error(error)
    this.showText(this.nls.projectError)
  }

  protected cancelProjection(): void {
    this.#request?.cancel()
    this.#request = null
  }

  _displayDegOrDms(unit: string, y: number, x: number): void {
    const { unitRate } = this.selectedItem!.options
    const [latitude, longitude] = [y * unitRate, x * unitRate]
    const text =
      unit === 'DEGREE_MINUTE_SECONDS'
        ? `${this.degToDMS(latitude, 'LAT')}  ${this.degToDMS(longitude, 'LON')}`
        : `${this._toFormat(latitude)}  ${this._toFormat(longitude)} ${this._unitToNls(unit)}`
    this.showText(text, true)
  }

  /** Shows the easting first, as on printed maps. */
  _displayProject(unit: string, y: number, x: number): void {
    const { unitRate } = this.selectedItem!.options
    const [east, north] = [x, y].map((value) => this._toFormat(value * unitRate))
    this.showText(`${east}  ${north} ${this._unitToNls(unit)}`, true)
  }

  /** USNG has spaces, MGRS has none. */
  _displayUsngOrMgrs(unit: string, latitude: number, longitude: number): void {
    this.showText(gridReference(longitude, latitude).join(unit === 'USNG' ? ' ' : ''), true)
  }

  _toFormat(value: number): string {
    return this.format(value, this.decimalPlaces)
  }

  _unitToNls(unit: string): string {
    return nameOfUnit(unit, this.nls)
  }

  degToDMS(angle: number, kind: 'LAT' | 'LON'): string {
    const { decimalPlaces } = this
    const { isNegative, degrees, minutes, seconds } = toSexagesimal(angle, decimalPlaces)
    const hemisphere = (kind === 'LAT' ? 'NS' : 'EW')[Number(isNegative)]
    const [degreesText, secondsText] = [this.format(degrees, 0), this.format(seconds, decimalPlaces, 2)]
    return `${degreesText}° ${this.format(minutes, 0, 2)}′ ${secondsText}″ ${hemisphere}`
  }

  /** `isCoordinates` marks coordinates, which run from left to right in any language. */
  protected showText(text: string, isCoordinates = false): void {
    const { coordinateInfo } = this
    this.infoMenu.classList.toggle('coordinate-info-menu-empty', !text)
    coordinateInfo.textContent = text.trim()
    coordinateInfo.dir = isCoordinates ? 'ltr' : ''
    // Reserve the width of the longest text so far, so that nothing jumps while the pointer moves.
    if (text.length <= (coordinateInfo.dataset['widest']?.length ?? 0)) return
    coordinateInfo.dataset['widest'] = text.replace(/[-−]/g, '0').replace(/[A-Z]/g, 'W')
  }

  /** Whether the system has degrees and the map is in Web Mercator, or the other way around. */
  private isMercatorDegreesPair(wkid: number): boolean {
    return wkid === 4326 ? this._mapWkid === 3857 : wkid === 3857 && this._mapWkid === 4326
  }

  private get decimalPlaces(): number {
    return Number(this.config['decimalPlaces'] ?? 3)
  }

  private format(value: number, places: number, minimumIntegerDigits = 1): string {
    return numberFormat({
      minimumIntegerDigits,
      minimumFractionDigits: places,
      maximumFractionDigits: places,
      useGrouping: this.config['addSeparator'] !== false,
    }).format(value)
  }
}
