import metersOf from 'rules/units/metersOf'
import settleWithin from 'toolkit/settleWithin'
import { escapeHTML } from 'toolkit/template'
import Point from '../../geometry/Point'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import goTo from '../../map/goTo'
import { openPopupFor } from '../../map/showFeatures'
import jsapi from '../../nls/jsapi'
import type DirectionsFeatureSet from '../../tasks/DirectionsFeatureSet'
import type { RouteSolveResult } from '../../tasks/RouteTask'
import units from '../../units'
import DirectionsList, { createRow, createStepText, type Itinerary } from './DirectionsList'
import DirectionsPanel, { ignoreErrors } from './DirectionsPanel'
import { formatDistance, formatTime, supportedUnits } from './measures'
import type { Step } from './mergeManeuvers'
import type RouteDrawing from './RouteDrawing'
import type { ListedStop, Stops } from './stops'

const texts = jsapi.widgets.directions

/** Shows a route on the map, as turn-by-turn directions, and on paper. */
export default abstract class RouteGuide extends DirectionsPanel {
  solveResult: RouteSolveResult | null = null
  directions: DirectionsFeatureSet | null = null
  /** The whole route as one line. */
  mergedRouteGraphic: Graphic | null = null

  onSegmentSelect = this.hook<[graphic: Graphic]>('segment-select', 'graphic')
  onSegmentHighlight = this.hook<[graphic: Graphic]>('segment-highlight', 'graphic')

  protected abstract drawing: RouteDrawing
  #lengthUnit: string | null = null
  /** The unit of the lengths in the service's response. */
  #responseUnit: string = units.MILES
  #steps: readonly Step[] = []
  #list: DirectionsList | null = null
  /**
   * The index of the selected maneuver, or -1. While there is one, the map doesn't highlight others under the pointer.
   */
  #selectedIndex = -1

  abstract get stops(): Stops
  /** The label on a stop's marker. */
  protected abstract getStopLabel(stop: ListedStop): string

  protected showGuide(response: RouteSolveResult, steps: readonly Step[], lengthUnit: string): void {
    const [result] = response.routeResults
    const directions = result!.directions!
    this.#steps = steps
    this.#responseUnit = lengthUnit
    directions.features = steps.map((step, index) => {
      const { graphic } = step
      const parts = createStepText(step).map((part) =>
        typeof part === 'string' ? escapeHTML(part) : part.outerHTML,
      )
      graphic.markup = ['formattedText']
      return graphic.setAttributes({ ...graphic.attributes, step: index + 1, formattedText: parts.join('') })
    })
    directions.strings = steps.map(({ strings }) => strings.map((string) => ({ string })))
    const attributes = { Name: directions.routeName }
    this.mergedRouteGraphic = new Graphic(directions.mergedGeometry, this.routeSymbol, attributes)
    // Callers look for the line here, whether it was requested or not.
    result!.route ??= new Graphic(directions.mergedGeometry, null, { ...attributes })
    this.drawing.showRoute(steps, this.stops, (step) => this.createTooltip(step))
    directions.featuresWithWaypoints = this.drawing.routeGraphics
    // Set these last, so that watchers get complete values.
    this.solveResult = response
    this.directions = directions
    this._renderDirections()
    this.reportChanges()
  }

  protected clearGuide(): void {
    this.drawing.clearRoute()
    this.attached('found').textContent = ''
    this.#list?.destroy()
    this.#list = null
    this.#selectedIndex = -1
    this.#steps = []
    this.solveResult = null
    this.directions = null
    this.mergedRouteGraphic = null
    this.reportChanges()
  }

  // Units

  protected get displayUnit(): string {
    const { directionsLengthUnits: requestUnit } = this.routeParams
    return this.#lengthUnit ?? (requestUnit && metersOf(requestUnit) ? requestUnit : units.MILES)
  }

  get directionsLengthUnits(): string | null {
    return this.#lengthUnit
  }

  set directionsLengthUnits(unit: string | null) {
    void this._applyLengthUnits(unit).catch(() => undefined)
  }

  /** Also updates the lengths that are already shown. */
  async _applyLengthUnits(unit: string | null): Promise<string | null> {
    this.showUnits(unit ?? units.MILES)
    if (unit && !supportedUnits.includes(unit)) throw unit
    this.#lengthUnit = unit
    this.reportChanges()
    if (this.#list) this._renderDirections()
    return unit
  }

  // Directions

  _renderDirections(): void {
    this.#list?.destroy()
    this.#selectedIndex = -1
    const list = new DirectionsList(this.#itinerary, { canPrint: this.showPrintPage })
    this.#list = list
    this.results.append(list.domNode)
    // Announce the result to screen readers.
    const summary = list.domNode.querySelector('.corvaneResultsSummary')
    this.attached('found').textContent = summary?.textContent ?? ''
    list.on('hover', (index) => this.highlightSegment(index))
    list.on('leave', () => this.unhighlightSegment())
    list.on('blur', (index) => {
      if (this.#selectedIndex !== index) return
      this.#selectedIndex = -1
      this.unhighlightSegment(true)
    })
    list.on('select', (index) => {
      if (index !== this.#selectedIndex) this.selectSegment(index)
      else {
        this.map.infoWindow.hide()
        list.blur(index)
      }
    })
    list.on('full-route', () => void this.zoomToFullRoute())
    list.on('print', () => void this._openPrintPage())
  }

  get #itinerary(): Itinerary {
    const { routeName, totalLength = 0, totalTime = 0 } = this.directions ?? {}
    return {
      routeName: routeName ?? '',
      steps: this.#steps,
      totalLength: this._formatDistance(totalLength, true),
      totalTime: formatTime(totalTime),
      getLength: ({ graphic }) => this._formatDistance(Number(graphic.attributes['length'] ?? 0)),
      getTime: ({ graphic }) => formatTime(Number(graphic.attributes['time'] ?? 0)),
      getLabel: ({ stop }) => (stop ? this.getStopLabel(stop) : ''),
    }
  }

  _formatDistance(length: number, isLong = false): string {
    return formatDistance(length, { unit: this.displayUnit, from: this.#responseUnit, isLong })
  }

  protected createTooltip(step: Step): HTMLElement {
    const table = document.createElement('table')
    table.className = 'corvaneRoutesTooltip'
    table.append(createRow(step, this.#steps.indexOf(step), this.#itinerary))
    return table
  }

  async zoomToFullRoute(): Promise<void> {
    if (this.mergedRouteGraphic) await goTo(this.map, this.mergedRouteGraphic, { expand: 1.3 })
  }

  // One maneuver

  /** Selects a maneuver, and moves the map to its start. */
  selectSegment(index: number): void {
    const step = this.#steps[index]
    if (!step || index === this.#selectedIndex) return
    this.#list?.focus(index)
    this.#selectedIndex = index
    ignoreErrors(this.centerAtSegmentStart(index))
    this.onSegmentSelect(step.graphic)
  }

  highlightSegment(index = 0, isForced = false): void {
    const step = this.#steps[index]
    if (!step || (this.#selectedIndex >= 0 && !isForced)) return
    step.graphic.attributes['_index'] = index
    this.drawing.showHighlight(this.#steps, index)
    this.onSegmentHighlight(step.graphic)
  }

  unhighlightSegment(isForced = false): void {
    if (this.#selectedIndex < 0 || isForced) this.drawing.unhighlight()
  }

  async zoomToSegment(index = 0): Promise<void> {
    const [step, validIndex] = this.#getNearestStep(index)
    await goTo(this.map, step.graphic).catch(console.error)
    if (this.#steps[validIndex] === step) this.highlightSegment(validIndex)
  }

  async centerAtSegmentStart(index = 0): Promise<void> {
    const [step, validIndex] = this.#getNearestStep(index)
    const { geometry } = step.graphic
    const start = geometry instanceof Polyline && geometry.paths[0]?.[0]
    const point = start && new Point(start[0]!, start[1]!, geometry.spatialReference)
    if (point) await this.map.centerAt(point).catch(console.error)
    // By now, there may be another route.
    if (this.#steps[validIndex] !== step) return
    this.highlightSegment(validIndex, true)
    if (point && this.showSegmentPopup) this._showSegmentPopup(step, point)
  }

  _showSegmentPopup({ graphic: { attributes, markup } }: Step, point: Point): void {
    const start = new Graphic(point, null, attributes, this.segmentInfoTemplate)
    start.markup = markup
    void openPopupFor(this.map, [start])
  }

  #getNearestStep(index: number): [step: Step, index: number] {
    const validIndex = Math.max(0, Math.min(this.#steps.length - 1, index))
    const step = this.#steps[validIndex]
    if (!step) throw new Error('No directions.')
    return [step, validIndex]
  }

  // Printing

  /** Opens the window right away, because browsers only allow that during the click. */
  async _openPrintPage(): Promise<void> {
    const { printPage, printTemplate, printTaskUrl, directions, map, theme } = this
    if (!directions) return
    const { width, height } = { width: screen.width / 2, height: screen.height / 1.5 }
    const position = `top=${(screen.height - height) / 2},left=${(screen.width - width) / 2}`
    if (printPage) Object.assign(window, { directions })
    const page = window.open(
      printPage,
      'directions_widget_print',
      `scrollbars=yes,resizable=yes,width=${width},height=${height},${position}`,
    )
    if (!page) {
      this._resultError(texts.error.popupBlocked)
      return
    }
    if (printPage) return
    const { default: writePrintPage, addMapImage } = await import('./printPage')
    if (printTemplate) {
      page.document.open()
      page.document.write(printTemplate)
      page.document.close()
    } else writePrintPage(page, this.#itinerary, theme)
    this.unhighlightSegment(true)
    // The map may pause behind the new window, so don't wait for it forever.
    await settleWithin(3000, [this.zoomToFullRoute()])
    const extent = this.mergedRouteGraphic?.geometry?.getExtent()
    await addMapImage(page, { map, extent, printTaskUrl })
  }
}
