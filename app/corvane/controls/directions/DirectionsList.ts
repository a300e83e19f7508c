import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import boldText from './boldText'
import maneuverIcon from './maneuverIcon'
import { together } from './measures'
import { maneuverTypes, type Step } from './mergeManeuvers'

const texts = jsapi.widgets.directions

/** The texts for a route. */
export interface Itinerary {
  routeName: string
  steps: readonly Step[]
  totalLength: string
  totalTime: string
  /** The texts for one step. */
  lengthOf: (step: Step) => string
  timeOf: (step: Step) => string
  /** The label of the stop where a step starts or ends. Empty if there is none. */
  labelOf: (step: Step) => string
}

interface Events {
  point: [index: number]
  leave: [index: number]
  /** Selecting the same step again unselects it. */
  choose: [index: number]
  blur: [index: number]
  'full-route': object
  print: object
}

/** Turn-by-turn directions. */
export default class DirectionsList extends Control<Events> {
  #rows: HTMLElement[] = []

  constructor(itinerary: Itinerary, { canPrint }: { canPrint: boolean }) {
    super()
    const { routeName, steps, totalLength, totalTime } = itinerary
    const name = make('div', 'corvaneResultsRouteName', { textContent: routeName, role: 'heading' })
    name.ariaLevel = '3'
    this.domNode.append(name)
    const summary = together(totalLength, totalTime)
    if (summary) this.domNode.append(make('div', 'corvaneResultsSummary', { textContent: summary }))
    this.domNode.append(this.#buttons(canPrint))

    const table = make('table', '', { summary: routeName })
    const body = make('tbody', '', { role: 'menu', ariaLabel: routeName })
    this.#rows = steps.map((step, index) => rowOf(step, index, itinerary))
    for (const row of this.#rows) row.tabIndex = row === this.#rows[0] ? 0 : -1
    body.append(...this.#rows)
    table.append(body)
    const routes = make('div', 'corvaneRoutes')
    routes.append(table)
    this.domNode.append(routes)

    const tell = (type: 'point' | 'leave' | 'choose' | 'blur') => (event: Event) => {
      const index = this.#rows.indexOf(event.target as HTMLElement)
      if (index >= 0) this.emit(type, index)
    }
    for (const row of this.#rows) {
      this.listen(row, 'mouseenter', tell('point'))
      this.listen(row, 'mouseleave', tell('leave'))
      this.listen(row, 'blur', tell('blur'))
      this.listen(row, 'click', () => this.emit('choose', this.#rows.indexOf(row)))
    }
    this.listen(body, 'keydown', (event) => this.#press(event))
  }

  focus(index: number): void {
    for (const row of this.#rows) row.tabIndex = -1
    const row = this.#rows[index]
    if (!row) return
    row.tabIndex = 0
    row.focus()
  }

  blur(index: number): void {
    this.#rows[index]?.blur()
  }

  #buttons(canPrint: boolean): HTMLElement {
    const buttons = make('div', 'corvaneResultsButtonsContainer')
    const full = make('button', 'corvaneLinkButton corvaneResultsViewFullRoute', { type: 'button' })
    full.textContent = texts.viewFullRoute
    full.dataset['fullRoute'] = 'true'
    this.listen(full, 'click', () => this.emit('full-route', {}))
    buttons.append(full)
    if (!canPrint) return buttons
    const print = make('button', 'corvaneResultsPrint', { type: 'button', title: texts.print })
    print.ariaLabel = texts.print
    print.dataset['printDirections'] = 'true'
    this.listen(print, 'click', () => this.emit('print', {}))
    buttons.append(print)
    return buttons
  }

  #press(event: KeyboardEvent): void {
    const at = this.#rows.indexOf(event.target as HTMLElement)
    const last = this.#rows.length - 1
    const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: last }[event.key]
    if (at < 0) return
    if (event.key === 'Enter' || event.key === ' ') this.emit('choose', at)
    else if (to !== undefined) this.focus(Math.max(0, Math.min(last, to)))
    else return
    event.preventDefault()
  }
}

/** One step as a row; the map's pop-ups and tooltips show it, too. */
export function rowOf(step: Step, index: number, itinerary: Itinerary): HTMLTableRowElement {
  const { steps, lengthOf, timeOf, labelOf } = itinerary
  const type = String(step.graphic.attributes['maneuverType'] ?? '')
  const isLast = index === steps.length - 1
  const place = !index && step.stop ? 'corvaneDMTStopOrigin' : isLast ? 'corvaneDMTStopDestination' : ''
  const classes = ['corvaneRoute', type, place, isLast && 'corvaneDMTStopLast', 'corvaneRouteZoom']
  const row = make('tr', classes.filter(Boolean).join(' '), { role: 'menuitem' })
  row.dataset['segment'] = String(index)

  const iconColumn = make('td', 'corvaneRouteIconColumn')
  const icon = make('div', 'corvaneRouteIcon')
  const label = labelOf(step)
  icon.append(label || maneuverIcon(type) || '')
  icon.classList.toggle('isStop', !!label)
  iconColumn.append(icon)

  const textColumn = make('td', 'corvaneRouteTextColumn')
  const info = make('div', 'corvaneRouteInfo')
  const text = make('div', 'corvaneRouteText')
  text.append(...numberedText(step, index))
  info.append(text)
  const length = lengthOf(step)
  if (length) info.append(make('div', 'corvaneRouteLength', { textContent: together(length, timeOf(step)) }))
  textColumn.append(info)
  row.append(iconColumn, textColumn)
  return row
}

export function numberedText(step: Step, index: number): (string | HTMLElement)[] {
  const number = make('strong', '', { textContent: `${numberFormat({}).format(index + 1)}.` })
  return [number, ' ', ...textOf(step)]
}

/** The service's text, with names of streets and stops in bold. */
export function textOf({ graphic, strings, stop }: Step): (string | HTMLElement)[] {
  const { text, maneuverType } = graphic.attributes
  const isAtStop = maneuverType === maneuverTypes.arrival || maneuverType === maneuverTypes.departure
  return boldText(String(text ?? ''), isAtStop && stop ? [...strings, stop.name] : strings)
}
