import '../css/Measurement.css'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import showMarkup from 'toolkit/showMarkup'
import config from '../config'
import type Geometry from '../geometry/Geometry'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import { whenProjectable } from '../map/reproject'
import jsapi from '../nls/jsapi'
import type MapSymbol from '../symbols/MapSymbol'
import PictureMarkerSymbol from '../symbols/PictureMarkerSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import units from '../units'
import pinImage from './images/corvaneGreenPin16x26.png'
import AreaTool from './measurement/AreaTool'
import DistanceTool from './measurement/DistanceTool'
import formatValue from './measurement/formatValue'
import { needsGeometryService } from './measurement/ground'
import LocationTable from './measurement/LocationTable'
import LocationTool from './measurement/LocationTool'
import { convert, getUnitName, getUnits, type Tool } from './measurement/units'

export interface MeasurementOptions {
  map?: CorvaneMap | null
  /** Marks clicked locations. */
  pointSymbol?: MapSymbol | null
  lineSymbol?: MapSymbol | null
  fillSymbol?: SimpleFillSymbol | null
  defaultLengthUnit?: string
  defaultAreaUnit?: string
  /** The initial coordinate format, such as "corvaneMGRS". */
  defaultLocationUnit?: string
  /** A geometry to measure at the start. */
  geometry?: Geometry | null
  /** Whether to offer the coordinate formats that require the geometry service. */
  advancedLocationUnits?: boolean
  simpleLocationResults?: boolean
}

interface Events {
  'tool-change': { activeTool: Tool | null; unit: string; previousTool: Tool | null }
  'measure-start': { activeTool: Tool; unit: string }
  measure: { activeTool: Tool; geometry: Geometry; total: number; unit: string; segment: number | null }
  'measure-end': { activeTool: Tool; geometry: Geometry | null; value: Measured; unit: string }
  'unit-change': { unit: string; activeTool: Tool }
}

/**
 * A length or area in the current unit, longitude and latitude, coordinates in another format, or null after an error.
 */
export type Measured = number | [string, string] | string | null

const tools = { area: AreaTool, distance: DistanceTool, location: LocationTool }
const currentUnitKeys = {
  area: 'currentAreaUnit',
  distance: 'currentDistanceUnit',
  location: 'currentLocationUnit',
} as const
const emptyText = '\u00a0'

const renderButton = (tool: Tool) => `
<button type="button" class="corvaneButton" aria-pressed="false" data-attach-point="_${tool}Button">
  <span class="${tool}Icon"></span><span>\${NLS_${tool}}</span>
</button>`

const template = `
<div class="corvaneMeasurement">
  <div class="corvaneMeasurementButtonContainer" role="group" aria-label="\${tools}">
    ${(['area', 'distance', 'location'] as const).map(renderButton).join('')}
  </div>
  <div class="corvaneMeasurementTableContainer" data-attach-point="results" hidden>
    <div class="corvaneMeasurementResultLabel" data-attach-point="resultLabel">\${NLS_resultLabel}</div>
    <div class="result">
      <div data-attach-point="resultValueContainer">
        <div class="corvaneMeasurementResultValue" role="status" data-attach-point="resultValue"></div>
      </div>
      <select class="corvaneToggleButton" aria-label="\${unit}" data-attach-point="_unitDropDown"></select>
    </div>
    <div data-attach-point="resultTable"></div>
    <div class="next" data-attach-point="next"></div>
  </div>
</div>`

/** Measures distances and areas on the map, and shows the coordinates of locations. */
export default class Measurement extends Control<Events> {
  readonly declaredClass = 'corvane.controls.Measurement'
  map: CorvaneMap | null
  pointSymbol: MapSymbol
  lineSymbol: MapSymbol
  fillSymbol: SimpleFillSymbol
  defaultLengthUnit: string
  defaultAreaUnit: string
  defaultLocationUnit: string
  advancedLocationUnits: boolean
  simpleLocationResults: boolean
  activeTool: Tool | null = null
  previousTool: Tool | null = null
  /** A length in miles, or an area in acres. */
  result = 0
  /** Empty until the tool is first activated. */
  currentDistanceUnit = ''
  currentAreaUnit = ''
  currentLocationUnit = ''
  numberPattern: Intl.NumberFormatOptions = { minimumFractionDigits: 2, maximumFractionDigits: 2 }
  table: LocationTable
  /** The area that was measured last. */
  measureGeometry: Geometry | null = null
  /** Longitude and latitude of the last clicked location. */
  markerLocationX: number | null = null
  markerLocationY: number | null = null
  /** The graphics that were drawn and not cleared yet. */
  _measureGraphics: Graphic[] = []
  resultValue = this.attached('resultValue')
  resultValueContainer = this.attached('resultValueContainer')
  _unitDropDown = this.attached<HTMLSelectElement>('_unitDropDown')

  onToolChange = this.hook<[activeTool: Tool | null, unit: string, previousTool: Tool | null]>(
    'tool-change',
    'activeTool',
    'unit',
    'previousTool',
  )
  onMeasureStart = this.hook<[activeTool: Tool | null, unit: string]>('measure-start', 'activeTool', 'unit')
  onMeasure = this.hook<
    [activeTool: Tool | null, geometry: Geometry | null, total: number, unit: string, segment: number | null]
  >('measure', 'activeTool', 'geometry', 'total', 'unit', 'segment')
  onMeasureEnd = this.hook<
    [activeTool: Tool | null, geometry: Geometry | null, value: Measured, unit: string]
  >('measure-end', 'activeTool', 'geometry', 'value', 'unit')
  onUnitChange = this.hook<[unit: string, activeTool: Tool]>('unit-change', 'unit', 'activeTool')

  #buttons: Record<Tool, HTMLElement> = {
    area: this.attached('_areaButton'),
    distance: this.attached('_distanceButton'),
    location: this.attached('_locationButton'),
  }
  #tool: AreaTool | DistanceTool | LocationTool | null = null
  #initialGeometry: Geometry | null

  constructor(options: MeasurementOptions = {}, node?: HTMLElement | string | null) {
    super({ template, texts: jsapi.widgets.measurement }, node)
    this.map = options.map ?? null
    this.pointSymbol = options.pointSymbol ?? new PictureMarkerSymbol(pinImage, 16, 26).setOffset(0, 12)
    this.lineSymbol = options.lineSymbol ?? createBlueLine()
    this.fillSymbol = options.fillSymbol ?? new SimpleFillSymbol('solid', createBlueLine(), [0, 0, 0, 0.5])
    this.defaultLengthUnit = options.defaultLengthUnit ?? units.MILES
    this.defaultAreaUnit = options.defaultAreaUnit ?? units.ACRES
    this.defaultLocationUnit = options.defaultLocationUnit ?? units.DECIMAL_DEGREES
    this.advancedLocationUnits = options.advancedLocationUnits ?? false
    this.simpleLocationResults = options.simpleLocationResults ?? false
    this.#initialGeometry = options.geometry ?? null
    this.table = this.own(new LocationTable(this.pointSymbol, this.attached('resultTable')))
    if (!this.map) console.error("Unable to find the required 'map' property in widget parameters")

    for (const [tool, button] of Object.entries(this.#buttons) as [Tool, HTMLElement][])
      this.listen(button, 'click', () => {
        const isPressed = button.ariaPressed === 'true'
        if (!isPressed && tool === this.activeTool) this.#tool!.resume()
        else this.setTool(tool, !isPressed)
      })
    this.listen(this._unitDropDown, 'change', () => this._switchUnit(this._unitDropDown.value))
  }

  override startup(): void {
    super.startup()
    const geometry = this.#initialGeometry
    const { map } = this
    if (!geometry || !map) return
    const measure = async () => {
      try {
        await whenProjectable([geometry.spatialReference], () => this._measureCustomGeometry(geometry))
      } catch (error) {
        console.error('The geometry can’t be measured.', error)
      }
    }
    if (map.loaded) void measure()
    else this.own(map.once('load', measure))
  }

  /** Activates or closes a tool. Without `state`, it depends on whether the tool's button is pressed. */
  setTool(tool: Tool, state?: boolean): void {
    if (!this.map || !tools[tool]) return
    const isOn = typeof state === 'boolean' ? state : this.#buttons[tool].ariaPressed === 'true'
    this.previousTool = this.activeTool
    this.#tool?.destroy()
    this.#tool = null
    this.activeTool = isOn ? tool : null
    this._outputResult(0)
    this._toggleLocationResultsTable(false, true)
    this.attached('results').hidden = !isOn
    this.domNode.dataset['tool'] = this.activeTool ?? ''
    if (isOn) {
      this.#updateUnits(tool)
      this.#tool = new tools[tool](this)
      this.#tool.clear()
    }
    if (this.activeTool !== this.previousTool)
      this.onToolChange(this.activeTool, this.getUnit(), this.previousTool)
  }

  /** Updates the buttons. The active tool's button isn't pressed while another tool has the map's clicks. */
  _updateButtons(hasClicks: boolean): void {
    for (const [name, button] of Object.entries(this.#buttons))
      button.ariaPressed = String(hasClicks && name === this.activeTool)
  }

  /** Clears the result, on the map too. The tool stays active. */
  clearResult(): void {
    this.map?.graphics.removeAll(this._measureGraphics.splice(0))
    this._outputResult(0)
    this.#tool?.clear()
  }

  /** The name of the active tool's unit. */
  getUnit(): string {
    const { activeTool } = this
    return activeTool ? getUnitName(activeTool, this[currentUnitKeys[activeTool]]) : ''
  }

  override destroy(): void {
    if (this.activeTool) this.setTool(this.activeTool, false)
    this.clearResult()
    super.destroy()
  }

  _switchUnit(unit: string): void {
    const { activeTool } = this
    if (!activeTool) return
    this[currentUnitKeys[activeTool]] = unit
    this.onUnitChange(this.getUnit(), activeTool)
    this.#tool?.changeUnit()
  }

  _measureCustomGeometry(geometry: Geometry): void {
    const tool = ({ point: 'location', polyline: 'distance', polygon: 'area' } as const)[
      geometry.type as string
    ]
    if (!tool) return
    this.setTool(tool, true)
    this.#tool!.measure(geometry as never)
  }

  /** Shows miles or acres in the current unit, and returns the converted value. */
  _outputResult(value: number, isMoving = false): number {
    const { activeTool, resultValue } = this
    this.result = value
    // Announcing each value that follows the pointer would never let a screen reader finish.
    resultValue.ariaLive = isMoving ? 'off' : 'polite'
    if (!value || !activeTool || activeTool === 'location') {
      resultValue.textContent = emptyText
      return 0
    }
    const converted = convert(value, activeTool, this[currentUnitKeys[activeTool]])
    // Only for screen readers: others see the unit in the menu beside the value.
    const unit = make('span', 'toolkit-only-said', { textContent: this.getUnit() })
    resultValue.replaceChildren(formatValue(converted, this.numberPattern), ' ', unit)
    return converted
  }

  /** Shows the table of coordinates, or else a single text. */
  _toggleLocationResultsTable(show: boolean, reset = false): void {
    this.table.domNode.hidden = !show
    this.resultValueContainer.hidden = show
    // On some projected maps, the page can't compute the pointer's coordinates precisely without the geometry service.
    if (show) this.table.hasMouseRow = !(this.map!.loaded && needsGeometryService(this.map!.spatialReference))
    if (!reset) return
    this.resultValue.textContent = emptyText
    this.resultValue.classList.remove('message')
    this.table.clear()
  }

  /** Shows a text instead of the table. Coordinates stand out, and messages don't. */
  _showText(text: string, isCoordinates = false): void {
    this._toggleLocationResultsTable(false)
    this.resultValue.textContent = text
    this.resultValue.classList.toggle('message', !isCoordinates)
  }

  /** Says what the next click on the map does. Widgets add their own markup to these texts. */
  _showHint(text: string): void {
    showMarkup(this.attached('next'), text)
  }

  _addGraphic(geometry: Geometry, symbol: MapSymbol): Graphic {
    const graphic = this.map!.graphics.add(new Graphic(geometry, symbol))
    this._measureGraphics.push(graphic)
    return graphic
  }

  _removeGraphic(graphic: Graphic | undefined): void {
    if (!graphic) return
    this._measureGraphics = this._measureGraphics.filter((other) => other !== graphic)
    this.map!.graphics.remove(graphic)
  }

  #updateUnits(tool: Tool): void {
    const currentKey = currentUnitKeys[tool]
    const defaultKeys = {
      area: 'defaultAreaUnit',
      distance: 'defaultLengthUnit',
      location: 'defaultLocationUnit',
    }
    const selected = this[currentKey] || this[defaultKeys[tool] as 'defaultAreaUnit']
    const available = getUnits(
      tool,
      selected,
      this.advancedLocationUnits && !!config.defaults.geometryService,
    )
    this[currentKey] = available.includes(selected) ? selected : available[0]!
    const options = available.map(
      (unit) => new Option(getUnitName(tool, unit), unit, false, unit === this[currentKey]),
    )
    for (const option of options) option.className = 'unitDropDown'
    this._unitDropDown.replaceChildren(...options)
  }
}

function createBlueLine(): SimpleLineSymbol {
  return new SimpleLineSymbol('solid', [0, 128, 255], 3)
}
