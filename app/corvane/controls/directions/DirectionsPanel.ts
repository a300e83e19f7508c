import '../../css/Directions.css'
import type Control from 'toolkit/Control'
import { loadingTexts } from 'toolkit/Loading'
import make from 'toolkit/make'
import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import type { NetworkAttribute } from '../../tasks/NAServiceDescription'
import type { RouteSolveResult } from '../../tasks/RouteTask'
import type TravelMode from '../../tasks/TravelMode'
import units from '../../units'
import _StatefulWidget from '../_StatefulWidget'
import type Search from '../Search'
import type { SourceIndex } from '../Search'
import { kindOfUnits } from './formatCost'
import type { DirectionsSettings } from './options'

export interface DirectionsEvents {
  load: object
  'directions-start': object
  'directions-finish': { result: RouteSolveResult | Error }
  'directions-clear': object
  error: { error: string }
  activate: object
  deactivate: object
  'map-click-active': { mapClickActive: boolean }
  'segment-select': { graphic: Graphic }
  'segment-highlight': { graphic: Graphic }
}

const texts = jsapi.widgets.directions

const renderCheckbox = (name: string, className: string, textKey: string) => `
<label class="${className}" data-attach-point="${name}Item">
  <input type="checkbox" data-attach-point="${name}"> <span>\${${textKey}}</span>
</label>`

const template = `
<div class="corvaneDirectionsContainer">
  <div class="corvaneSearchSourceContainer" data-attach-point="sourceContainer" hidden></div>
  <div class="corvaneTravelModesContainer" data-attach-point="travelModesContainer" hidden></div>
  <div class="corvaneStopsContainer">
    <div class="corvaneStopsTableContainer" data-attach-point="tableContainer">
      <div class="corvaneStopReverseColumn" data-reverse-td="true" data-attach-point="reverseColumn">
        <button type="button" class="corvaneStopsReverse" data-reverse-stops="true" title="\${reverseDirections}" aria-label="\${reverseDirections}" data-attach-point="reverseButton"></button>
      </div>
    </div>
    <div class="corvaneStopsButtons">
      <button type="button" class="corvaneDirectionsButton corvaneActivateButton" aria-pressed="false" title="\${activate}" aria-label="\${activate}" data-attach-point="activateButton"></button>
      <button type="button" class="corvaneLinkButton corvaneStopsAddDestinationBtn" data-attach-point="addButton">\${addDestination}</button>
      <button type="button" class="corvaneLinkButton corvaneStopsOptionsButton" aria-expanded="false" data-attach-point="optionsButton">\${options}</button>
    </div>
    <div class="corvaneStopsOptionsMenu" data-attach-point="optionsMenu" hidden>
      <div class="corvaneOptionsCheckboxes">
        ${renderCheckbox('optimal', 'corvaneFindOptimalOrderOption', 'findOptimalOrder')}
        ${renderCheckbox('returns', 'corvaneReturnToStartOption', 'returnToStart')}
        ${renderCheckbox('usesTraffic', 'corvaneUseTrafficOption', 'useTraffic')}
      </div>
      <div class="corvaneOptionsUnitsContainer" role="group" aria-label="\${unitsOfLength}" data-attach-point="unitsContainer">
        <button type="button" class="corvaneDirectionsButton corvaneDirectionsTabButton corvaneOptionsUnitsMi" data-attach-point="miles">\${units.MILES.name}</button>
        <button type="button" class="corvaneDirectionsButton corvaneDirectionsTabLastButton corvaneOptionsUnitsKm" data-attach-point="kilometers">\${units.KILOMETERS.name}</button>
      </div>
    </div>
    <div class="corvaneStopsGetDirectionsContainer">
      <button type="button" class="corvaneDirectionsButton corvaneStopsGetDirections" data-attach-point="getButton">\${getDirections}</button>
      <button type="button" class="corvaneDirectionsButton corvaneStopsClearDirections" data-attach-point="clearButton">\${clearDirections}</button>
    </div>
  </div>
  <div role="alert" data-attach-point="errorNode"></div>
  <div class="corvaneResultsLoading" role="status" data-attach-point="loading"></div>
  <div class="toolkit-only-said" role="status" data-attach-point="found"></div>
  <div class="corvaneResultsContainer" data-attach-point="results"></div>
</div>`

/** The settings are properties of the control. Two of them have their own setters. */
const Settings = _StatefulWidget as unknown as new (
  ...args: ConstructorParameters<typeof Control>
) => _StatefulWidget<DirectionsEvents> & Omit<DirectionsSettings, 'directionsLengthUnits' | 'routeParams'>

/** The visible part of the directions: buttons, options, error messages, and room for the rest. */
export default abstract class DirectionsPanel extends Settings {
  /** The error messages that are shown. */
  errors: string[] = []
  _errorNode = this.attached('errorNode')

  protected tableContainer = this.attached('tableContainer')
  protected results = this.attached('results')
  #travelModes: HTMLSelectElement | null = null

  onError = this.hook<[error: string]>('error', 'error')

  constructor(node: HTMLElement | string) {
    super({ template, texts }, node)
    const onClick = (name: string, action: () => unknown) =>
      this.listen(this.attached(name), 'click', () => void action())
    onClick('activateButton', () => {
      // The button isn't pressed while another tool has the map's clicks.
      if (this.attached('activateButton').ariaPressed === 'true') this.deactivate()
      else this.activate()
    })
    onClick('addButton', () => this._addStopButton())
    onClick('optionsButton', () => this._toggleOptionsMenu())
    onClick('reverseButton', () => ignoreErrors(this._changeStopOrder()))
    onClick('getButton', () => this.requestRoute())
    onClick('clearButton', () => ignoreErrors(this.clearDirections()))
    onClick('miles', () => (this.directionsLengthUnits = units.MILES))
    onClick('kilometers', () => (this.directionsLengthUnits = units.KILOMETERS))
    const onToggle = (name: string, set: (isChecked: boolean) => void) => {
      const box = this.attached<HTMLInputElement>(name)
      this.listen(box, 'change', () => {
        set(box.checked)
        this.handleOptionChange()
      })
    }
    onToggle('optimal', (isOn) => (this.optimalRoute = isOn))
    onToggle('returns', (isOn) => (this.returnToStart = isOn))
    onToggle('usesTraffic', (isOn) => (this.traffic = isOn))
  }

  abstract get directionsLengthUnits(): string | null
  abstract set directionsLengthUnits(unit: string | null)
  abstract get routeParams(): DirectionsSettings['routeParams']
  abstract set routeParams(fields: DirectionsSettings['routeParams'])
  abstract activate(): void
  abstract deactivate(): void
  abstract clearDirections(): Promise<void>
  abstract _addStopButton(): void
  abstract _changeStopOrder(from?: number, to?: number): Promise<void>
  abstract _solveAndZoom(): Promise<unknown>
  protected abstract requestRoute(): void
  protected abstract handleOptionChange(): void
  protected abstract selectTravelMode(name: string): void

  // Messages

  /** Adds an error message below the stops. */
  _resultError(message: string): void {
    this.errors = [...this.errors, message]
    const list = make('ul')
    list.append(...this.errors.map((textContent) => make('li', '', { textContent })))
    const block = make('div', 'corvaneRoutesError')
    block.append(list)
    this._errorNode.replaceChildren(block)
    this.onError(message)
  }

  clearErrors(): void {
    this.errors = []
    this._errorNode.replaceChildren()
  }

  _showLoadingSpinner(isLoading: boolean): void {
    const node = this.attached('loading')
    node.classList.toggle('isLoading', isLoading)
    node.textContent = isLoading ? texts.solving : ''
    this.results.ariaBusy = isLoading ? 'true' : null
  }

  // Options

  _toggleOptionsMenu(isOpen = this.attached('optionsMenu').hidden): void {
    this.attached('optionsMenu').hidden = !isOpen
    this.attached('optionsButton').ariaExpanded = String(isOpen)
  }

  /** Shows the options that make sense for the number of stops. */
  protected showOptions({ rowCount, stopCount, canUseTraffic }: OptionsState): void {
    const setVisible = (name: string, isShown: boolean) => (this.attached(name).hidden = !isShown)
    setVisible('optimalItem', this.showOptimalRouteOption && stopCount > 3)
    setVisible('returnsItem', this.showReturnToStartOption)
    setVisible('usesTrafficItem', !!this.showTrafficOption)
    setVisible('unitsContainer', this.showMilesKilometersOption)
    setVisible('clearButton', this.showClearButton)
    setVisible('activateButton', this.showActivateButton && this.canModifyStops)
    setVisible('addButton', this.canModifyStops)
    setVisible('reverseColumn', this.showReverseStopsButton && this.canModifyStops)
    setVisible(
      'optionsButton',
      ['optimalItem', 'returnsItem', 'usesTrafficItem', 'unitsContainer'].some(
        (name) => !this.attached(name).hidden,
      ),
    )
    this.attached<HTMLInputElement>('optimal').checked = this.optimalRoute
    this.attached<HTMLInputElement>('returns').checked = this.returnToStart
    const traffic = this.attached<HTMLInputElement>('usesTraffic')
    traffic.disabled = !canUseTraffic
    traffic.checked = this.traffic && canUseTraffic
    const hasEnough = rowCount >= this.minStops
    this.domNode.classList.toggle('corvaneStopsOptionsEnabled', hasEnough)
    if (!hasEnough) this._toggleOptionsMenu(false)
  }

  protected showUnits(unit: string | null): void {
    for (const [name, buttonUnit] of [
      ['miles', units.MILES],
      ['kilometers', units.KILOMETERS],
    ] as const) {
      const button = this.attached(name)
      button.classList.toggle('corvaneDirectionsPressedButton', buttonUnit === unit)
      button.ariaPressed = String(buttonUnit === unit)
    }
  }

  protected showActive(isActive: boolean): void {
    const button = this.attached('activateButton')
    button.classList.toggle('corvaneDirectionsPressedButton', isActive)
    button.ariaPressed = String(isActive)
  }

  /** Offers the travel modes, with an icon for the selected one. */
  protected showTravelModes(
    modes: readonly TravelMode[],
    selected: TravelMode | undefined,
    networkAttributes: readonly NetworkAttribute[],
  ): void {
    const container = this.attached('travelModesContainer')
    this.showTravelModesOption &&= modes.length > 0
    container.hidden = !this.showTravelModesOption
    if (container.hidden) return
    const icon = make('span')
    const select = make('select', 'corvaneTravelModesDDL', { ariaLabel: texts.travelMode })
    select.append(...modes.map(({ name }) => make('option', '', { value: name, textContent: name })))
    const updateIcon = () => {
      const mode = modes.find(({ name }) => name === select.value)
      const impedance = networkAttributes.find(({ name }) => name === mode?.impedanceAttributeName)
      const kind = kinds[mode?.type ?? ''] ?? 'Other'
      icon.className = `corvaneTravelModesDirectionsIcon corvaneTravelModesType${kind}${kindOfUnits(impedance?.units)}`
      icon.dataset['kind'] = kind
    }
    if (selected) select.value = selected.name
    updateIcon()
    this.listen(select, 'change', () => {
      updateIcon()
      this.selectTravelMode(select.value)
    })
    this.#travelModes = select
    container.replaceChildren(icon, select)
  }

  protected setSelectedTravelMode(name: string): void {
    if (this.#travelModes && this.#travelModes.value !== name) this.#travelModes.value = name
  }

  /** Lets the user select where to search for stops, if there are several sources. */
  protected showSources({ sources }: Search, selectSource: (index: SourceIndex) => void): void {
    const container = this.attached('sourceContainer')
    container.hidden = sources.length < 2
    if (container.hidden) return
    const select = make('select', 'corvaneSearchSourcesDDL', { ariaLabel: texts.searchIn })
    const allOption = make('option', '', { value: 'all', textContent: jsapi.widgets.Search.main.all })
    const sourceOptions = sources.map(({ name = '' }, i) =>
      make('option', '', { value: String(i), textContent: name }),
    )
    select.append(allOption, ...sourceOptions)
    this.listen(select, 'change', () => selectSource(select.value === 'all' ? 'all' : Number(select.value)))
    container.replaceChildren(select)
    selectSource('all')
  }

  /** Adds a button to try again after the start has failed. */
  protected offerRetry(retry: () => void): void {
    const button = make('button', 'corvaneLinkButton', { type: 'button', textContent: loadingTexts.tryAgain })
    this.listen(button, 'click', retry)
    this._errorNode.append(button)
  }
}

interface OptionsState {
  /** The number of rows in the list of stops. */
  rowCount: number
  /** The number of stops, without waypoints and empty rows. */
  stopCount: number
  canUseTraffic: boolean
}

const kinds: Record<string, string> = { AUTOMOBILE: 'Driving', TRUCK: 'Trucking', WALK: 'Walking' }

/** Ignores the errors of a task that reports them itself. */
export function ignoreErrors(promise: Promise<unknown>): void {
  promise.catch(() => undefined)
}
