import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import jsapi from '../../nls/jsapi'
import boldText from './boldText'
import createManeuverIcon from './createManeuverIcon'
import { joinWithDots } from './measures'
import { maneuverTypes, type Step } from './mergeManeuvers'

const texts = jsapi.widgets.directions

/** The texts for a route. */
export interface Itinerary {
  routeName: string
  steps: readonly Step[]
  totalLength: string
  totalTime: string
  /** The texts for one step. */
  getLength: (step: Step) => string
  getTime: (step: Step) => string
  /** The label of the stop where a step starts or ends. Empty if there is none. */
  getLabel: (step: Step) => string
}

interface Events {
  hover: [index: number]
  leave: [index: number]
  /** Selecting the same step again unselects it. */
  select: [index: number]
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
    const heading = make('div', 'corvaneResultsRouteName', { textContent: routeName, role: 'heading' })
    heading.ariaLevel = '3'
    this.domNode.append(heading)
    const summary = joinWithDots(totalLength, totalTime)
    if (summary) this.domNode.append(make('div', 'corvaneResultsSummary', { textContent: summary }))
    this.domNode.append(this.#createButtons(canPrint))

    const table = make('table', '', { summary: routeName })
    const body = make('tbody', '', { role: 'menu', ariaLabel: routeName })
    this.#rows = steps.map((step, index) => createRow(step, index, itinerary))
    for (const row of this.#rows) row.tabIndex = row === this.#rows[0] ? 0 : -1
    body.append(...this.#rows)
    table.append(body)
    const container = make('div', 'corvaneRoutes')
    container.append(table)
    this.domNode.append(container)

    const createListener = (type: 'hover' | 'leave' | 'select' | 'blur') => (event: Event) => {
      const index = this.#rows.indexOf(event.target as HTMLElement)
      if (index >= 0) this.emit(type, index)
    }
    for (const row of this.#rows) {
      this.listen(row, 'mouseenter', createListener('hover'))
      this.listen(row, 'mouseleave', createListener('leave'))
      this.listen(row, 'blur', createListener('blur'))
      this.listen(row, 'click', () => this.emit('select', this.#rows.indexOf(row)))
    }
    this.listen(body, 'keydown', (event) => this.#handleKey(event))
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

  #createButtons(canPrint: boolean): HTMLElement {
    const buttons = make('div', 'corvaneResultsButtonsContainer')
    const fullRouteButton = make('button', 'corvaneLinkButton corvaneResultsViewFullRoute', {
      type: 'button',
    })
    fullRouteButton.textContent = texts.viewFullRoute
    fullRouteButton.dataset['fullRoute'] = 'true'
    this.listen(fullRouteButton, 'click', () => this.emit('full-route', {}))
    buttons.append(fullRouteButton)
    if (!canPrint) return buttons
    const printButton = make('button', 'corvaneResultsPrint', { type: 'button', title: texts.print })
    printButton.ariaLabel = texts.print
    printButton.dataset['printDirections'] = 'true'
    this.listen(printButton, 'click', () => this.emit('print', {}))
    buttons.append(printButton)
    return buttons
  }

  #handleKey(event: KeyboardEvent): void {
    const index = this.#rows.indexOf(event.target as HTMLElement)
    const lastIndex = this.#rows.length - 1
    const targetIndex = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: lastIndex }[event.key]
    if (index < 0) return
    if (event.key === 'Enter' || event.key === ' ') this.emit('select', index)
    else if (targetIndex !== undefined) this.focus(Math.max(0, Math.min(lastIndex, targetIndex)))
    else return
    event.preventDefault()
  }
}

/** One step as a row; the map's pop-ups and tooltips show it, too. */
export function createRow(step: Step, index: number, itinerary: Itinerary): HTMLTableRowElement {
  const { steps, getLength, getTime, getLabel } = itinerary
  const type = String(step.graphic.attributes['maneuverType'] ?? '')
  const isLast = index === steps.length - 1
  const stopClass = !index && step.stop ? 'corvaneDMTStopOrigin' : isLast ? 'corvaneDMTStopDestination' : ''
  const classes = ['corvaneRoute', type, stopClass, isLast && 'corvaneDMTStopLast', 'corvaneRouteZoom']
  const row = make('tr', classes.filter(Boolean).join(' '), { role: 'menuitem' })
  row.dataset['segment'] = String(index)

  const iconColumn = make('td', 'corvaneRouteIconColumn')
  const icon = make('div', 'corvaneRouteIcon')
  const label = getLabel(step)
  icon.append(label || createManeuverIcon(type) || '')
  icon.classList.toggle('isStop', !!label)
  iconColumn.append(icon)

  const textColumn = make('td', 'corvaneRouteTextColumn')
  const info = make('div', 'corvaneRouteInfo')
  const text = make('div', 'corvaneRouteText')
  text.append(...createNumberedText(step, index))
  info.append(text)
  const length = getLength(step)
  if (length)
    info.append(make('div', 'corvaneRouteLength', { textContent: joinWithDots(length, getTime(step)) }))
  textColumn.append(info)
  row.append(iconColumn, textColumn)
  return row
}

export function createNumberedText(step: Step, index: number): (string | HTMLElement)[] {
  const number = make('strong', '', { textContent: `${numberFormat({}).format(index + 1)}.` })
  return [number, ' ', ...createStepText(step)]
}

/** The service's text, with names of streets and stops in bold. */
export function createStepText({ graphic, strings, stop }: Step): (string | HTMLElement)[] {
  const { text, maneuverType } = graphic.attributes
  const isAtStop = maneuverType === maneuverTypes.arrival || maneuverType === maneuverTypes.departure
  return boldText(String(text ?? ''), isAtStop && stop ? [...strings, stop.name] : strings)
}
