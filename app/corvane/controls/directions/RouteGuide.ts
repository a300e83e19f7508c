import metresOf from 'rules/units/metresOf'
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
import DirectionsList, { type Itinerary, rowOf, textOf } from './DirectionsList'
import DirectionsPanel, { quiet } from './DirectionsPanel'
import { formatDistance, formatTime, offeredUnits } from './measures'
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
  #unit: string | null = null
  /** The unit of the lengths in the service's response. */
  #toldUnit: string = units.MILES
  #steps: readonly Step[] = []
  #list: DirectionsList | null = null
  /**
   * The index of the selected maneuver, or -1. While there is one, the map doesn't highlight others under the pointer.
   */
  #focused = -1

  abstract get stops(): Stops
  /** The label on a stop's marker. */
  protected abstract letterOf(stop: ListedStop): string

  protected showGuide(answer: RouteSolveResult, steps: readonly Step[], lengthUnit: string): void {
    const [result] = answer.routeResults
    const directions = result!.directions!
    this.#steps = steps
    this.#toldUnit = lengthUnit
    directions.features = steps.map((step, index) => {
      const { graphic } = step
      const parts = textOf(step).map((part) => (typeof part === 'string' ? escapeHTML(part) : part.outerHTML))
      graphic.markup = ['formattedText']
      return graphic.setAttributes({ ...graphic.attributes, step: index + 1, formattedText: parts.join('') })
    })
    directions.strings = steps.map(({ strings }) => strings.map((string) => ({ string })))
    const attributes = { Name: directions.routeName }
    this.mergedRouteGraphic = new Graphic(directions.mergedGeometry, this.routeSymbol, attributes)
    // Callers look for the line here, whether it was requested or not.
    result!.route ??= new Graphic(directions.mergedGeometry, null, { ...attributes })
    this.drawing.showRoute(steps, this.stops, (step) => this.tooltipOf(step))
    directions.featuresWithWaypoints = this.drawing.routeGraphics
    // Set these last, so that watchers get complete values.
    this.solveResult = answer
    this.directions = directions
    this._renderDirections()
    this.changed()
  }

  protected clearGuide(): void {
    this.drawing.clearRoute()
    this.attached('found').textContent = ''
    this.#list?.destroy()
    this.#list = null
    this.#focused = -1
    this.#steps = []
    this.solveResult = null
    this.directions = null
    this.mergedRouteGraphic = null
    this.changed()
  }

  // Units

  protected get shownUnit(): string {
    const { directionsLengthUnits: own } = this.routeParams
    return this.#unit ?? (own && metresOf(own) ? own : units.MILES)
  }

  get directionsLengthUnits(): string | null {
    return this.#unit
  }

  set directionsLengthUnits(unit: string | null) {
    void this._applyLengthUnits(unit).catch(() => undefined)
  }

  /** Also updates the lengths that are already shown. */
  async _applyLengthUnits(unit: string | null): Promise<string | null> {
    this.showUnits(unit ?? units.MILES)
    if (unit && !offeredUnits.includes(unit)) throw unit
    this.#unit = unit
    this.changed()
    if (this.#list) this._renderDirections()
    return unit
  }

  // Directions

  _renderDirections(): void {
    this.#list?.destroy()
    this.#focused = -1
    const list = new DirectionsList(this.#itinerary, { canPrint: this.showPrintPage })
    this.#list = list
    this.results.append(list.domNode)
    // Announce the result to screen readers.
    const summary = list.domNode.querySelector('.corvaneResultsSummary')
    this.attached('found').textContent = summary?.textContent ?? ''
    list.on('point', (index) => this.highlightSegment(index))
    list.on('leave', () => this.unhighlightSegment())
    list.on('blur', (index) => {
      if (this.#focused !== index) return
      this.#focused = -1
      this.unhighlightSegment(true)
    })
    list.on('choose', (index) => {
      if (index !== this.#focused) this.selectSegment(index)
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
      lengthOf: ({ graphic }) => this._formatDistance(Number(graphic.attributes['length'] ?? 0)),
      timeOf: ({ graphic }) => formatTime(Number(graphic.attributes['time'] ?? 0)),
      labelOf: ({ stop }) => (stop ? this.letterOf(stop) : ''),
    }
  }

  _formatDistance(length: number, isLong = false): string {
    return formatDistance(length, { unit: this.shownUnit, from: this.#toldUnit, isLong })
  }

  protected tooltipOf(step: Step): HTMLElement {
    const table = document.createElement('table')
    table.className = 'corvaneRoutesTooltip'
    table.append(rowOf(step, this.#steps.indexOf(step), this.#itinerary))
    return table
  }

  async zoomToFullRoute(): Promise<void> {
    if (this.mergedRouteGraphic) await goTo(this.map, this.mergedRouteGraphic, { expand: 1.3 })
  }

  // One maneuver

  /** Selects a maneuver, and moves the map to its start. */
  selectSegment(index: number): void {
    const step = this.#steps[index]
    if (!step || index === this.#focused) return
    this.#list?.focus(index)
    this.#focused = index
    quiet(this.centerAtSegmentStart(index))
    this.onSegmentSelect(step.graphic)
  }

  highlightSegment(index = 0, isForced = false): void {
    const step = this.#steps[index]
    if (!step || (this.#focused >= 0 && !isForced)) return
    step.graphic.attributes['_index'] = index
    this.drawing.showHighlight(this.#steps, index)
    this.onSegmentHighlight(step.graphic)
  }

  unhighlightSegment(isForced = false): void {
    if (this.#focused < 0 || isForced) this.drawing.unhighlight()
  }

  async zoomToSegment(index = 0): Promise<void> {
    const [step, at] = this.#stepNear(index)
    await goTo(this.map, step.graphic).catch(console.error)
    if (this.#steps[at] === step) this.highlightSegment(at)
  }

  async centerAtSegmentStart(index = 0): Promise<void> {
    const [step, at] = this.#stepNear(index)
    const { geometry } = step.graphic
    const start = geometry instanceof Polyline && geometry.paths[0]?.[0]
    const place = start && new Point(start[0]!, start[1]!, geometry.spatialReference)
    if (place) await this.map.centerAt(place).catch(console.error)
    // By now, there may be another route.
    if (this.#steps[at] !== step) return
    this.highlightSegment(at, true)
    if (place && this.showSegmentPopup) this._showSegmentPopup(step, place)
  }

  _showSegmentPopup({ graphic: { attributes, markup } }: Step, place: Point): void {
    const start = new Graphic(place, null, attributes, this.segmentInfoTemplate)
    start.markup = markup
    void openPopupFor(this.map, [start])
  }

  #stepNear(index: number): [step: Step, index: number] {
    const at = Math.max(0, Math.min(this.#steps.length - 1, index))
    const step = this.#steps[at]
    if (!step) throw new Error('No directions.')
    return [step, at]
  }

  // Printing

  /** Opens the window right away, because browsers only allow that during the click. */
  async _openPrintPage(): Promise<void> {
    const { printPage, printTemplate, printTaskUrl, directions, map, theme } = this
    if (!directions) return
    const { width, height } = { width: screen.width / 2, height: screen.height / 1.5 }
    const place = `top=${(screen.height - height) / 2},left=${(screen.width - width) / 2}`
    if (printPage) Object.assign(window, { directions })
    const page = window.open(
      printPage,
      'directions_widget_print',
      `scrollbars=yes,resizable=yes,width=${width},height=${height},${place}`,
    )
    if (!page) {
      this._resultError(texts.error.popupBlocked)
      return
    }
    if (printPage) return
    const { default: writePrintPage, addMapPicture } = await import('./printPage')
    if (printTemplate) {
      page.document.open()
      page.document.write(printTemplate)
      page.document.close()
    } else writePrintPage(page, this.#itinerary, theme)
    this.unhighlightSegment(true)
    // The map may pause behind the new window, so don't wait for it forever.
    await settleWithin(3000, [this.zoomToFullRoute()])
    const extent = this.mergedRouteGraphic?.geometry?.getExtent()
    await addMapPicture(page, { map, extent, printTaskUrl })
  }
}
