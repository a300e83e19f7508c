/*
 * Lets the user pick a measuring operation, draw on the map and read the values that the image
 * service returns. The constructor creates the tool first, because the operations and units it
 * reports decide what the chosen layout builds. Selecting an operation activates the tool; the end
 * of a drawing adds a graphic to the map and requests its values, which appear in the control or
 * in the map's pop-up. A unit change repeats the request for the same graphic. The current graphic
 * and operation are shared by all these steps, so a new selection or drawing clears the earlier
 * result first.
 */
import '../css/ImageServiceMeasure.css'
import Control from 'toolkit/Control'
import { numberFormat } from 'toolkit/formats'
import make from 'toolkit/make'
import { toLocalNotation } from 'toolkit/numbers'
import showMarkup from 'toolkit/showMarkup'
import { escapeHTML } from 'toolkit/template'
import { abortable } from '../deferredUtils'
import type Geometry from '../geometry/Geometry'
import Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import type ImageServiceLayerMixin from '../layers/ImageServiceLayerMixin'
import type CorvaneMap from '../map'
import jsapi from '../nls/jsapi'
import PopupBase from '../PopupBase'
import type { MeasuredValue, MeasureResponse } from '../tasks/ImageServiceMeasureTask'
import ImageServiceMeasureTool, {
  type MeasureSymbols,
  type MeasureUnits,
  operationName,
  type UnitKind,
} from '../toolbars/ImageServiceMeasureTool'

/**
 * The whole object is also passed on to the tool, which is how the symbols reach it. Without both
 * a map and a layer there is no tool, and the control shows a message instead of buttons.
 */
export interface ImageServiceMeasureOptions extends MeasureSymbols {
  map?: CorvaneMap | null
  layer?: ImageServiceLayerMixin | null
  /** Shows results in the map's pop-up instead of in the control. The text "false" counts as false. */
  displayMeasureResultInPopup?: boolean | string
  layout?: 'toolbar' | 'dropDown'
  /**
   * The three units take effect if the tool lists them as supported. Otherwise the unit that the
   * tool already has stays in use.
   */
  linearUnit?: string
  angularUnit?: string
  areaUnit?: string
  /** The values of the operations to offer. By default, all that the layer's service supports. */
  displayOperations?: string[] | null
}

interface Events {
  /** Fires when the control starts or stops handling the map's clicks. */
  'active-change': { active: boolean }
}

const texts = jsapi.widgets.imageServiceMeasure
type Texts = Record<string, string>

/**
 * The containers start hidden, and each layout reveals the ones it fills. The attach point names
 * must match those passed to attached().
 */
const template = `
  <div class="corvaneImageServiceMeasure">
    <div class="corvaneImageServiceMeasureToggleButton" data-attach-point="toggleButtonDiv" hidden></div>
    <div class="corvaneImageServiceMeasureDropdownContainer" data-attach-point="measureDropDownContainer" hidden></div>
    <div data-attach-point="measureButtonContainer" hidden></div>
  </div>`

/**
 * Gives the base name that a flat operation and its 3D variant share: "A_3D" becomes "A", and "A"
 * stays as it is. Buttons, hints and the 3D lookup are keyed by this base name.
 */
const without3D = (name: string) => name.replace('_3D', '')

/** Measures in the images of an image service. The user selects an operation and draws on the map. */
export default class ImageServiceMeasure extends Control<Events> {
  readonly declaredClass = 'corvane.controls.ImageServiceMeasure'
  map: CorvaneMap | null
  layer: ImageServiceLayerMixin | null
  displayMeasureResultInPopup: boolean
  layout: 'toolbar' | 'dropDown'
  /**
   * Stays null unless both a map and a layer were given. Methods that use it without a check run
   * after the layout was built, which requires supported operations and therefore a tool.
   */
  measureToolbar: ImageServiceMeasureTool | null = null
  /**
   * Stays null when results go to the pop-up. #updateResult and #clear rely on this to tell the
   * two ways of showing results apart.
   */
  measureResultStringDiv: HTMLElement | null = null

  onActiveChange = this.hook<[active: boolean]>('active-change', 'active')

  /**
   * Base names without duplicates. An empty list means that no layout was built.
   */
  _supportedMeasureOperations: string[] = []
  _has3DOperations = false
  /** The 3D variant of each operation. */
  _map3DOperations: Record<string, string> = {}
  _enabled3DCheckbox = false
  _supportedUnits: MeasureUnits | null = null
  /**
   * Can be the name of a 3D variant, so strip the suffix before using it as a key. In the toolbar
   * layout it is null until the first selection.
   */
  _currentOperation: string | null = null
  _currentGraphic: Graphic | null = null

  #buttons = new Map<string, HTMLButtonElement>()
  /**
   * Tells whether an operation is switched on. It stays true while another tool has the map's
   * clicks, so it is not the same as the highlighted state of the buttons.
   */
  #isActive = false
  #hint = make('p', 'corvaneMeasureNextStep', { role: 'status' })
  #toggleButton: HTMLButtonElement | null = null

  constructor(options: ImageServiceMeasureOptions = {}, node?: HTMLElement | string | null) {
    super({ template }, node)
    const { map = null, layer = null, layout = 'toolbar', displayMeasureResultInPopup: inPopup } = options
    this.map = map
    this.layer = layer
    this.layout = layout
    // The text "false" needs its own test because any non-empty string is truthy.
    this.displayMeasureResultInPopup = !!inPopup && inPopup !== 'false'
    if (map && layer) this.#createTool(map, layer, options)
    // Covers both a missing tool and a tool without a usable operation. Setting the text replaces
    // the template's elements, so no layout may be built afterwards.
    if (!this._supportedMeasureOperations.length) {
      this.domNode.textContent = texts.mensurationCapabilitiesAbsentText
      return
    }
    if (layout === 'dropDown') this._populateMeasureDropdown()
    else this._populateMeasureButtons()
  }

  #createTool(map: CorvaneMap, layer: ImageServiceLayerMixin, options: ImageServiceMeasureOptions): void {
    const tool = (this.measureToolbar = new ImageServiceMeasureTool({
      ...options,
      map,
      layer,
      node: this.domNode,
    }))
    const supported = tool.getSupportedMeasureOperations()
    // An empty list counts as no list, so everything supported is offered. Requested values that
    // the service doesn't support are dropped, and the order is the tool's, not the caller's.
    const selected = options.displayOperations?.length
      ? supported.filter((value) => options.displayOperations!.includes(value))
      : supported
    const names = selected.map((value) => operationName(value)!)
    // A flat operation and its 3D variant share one button. The names A, A_3D and B give the list
    // A, B here and the lookup A to A_3D below.
    this._supportedMeasureOperations = [...new Set(names.map(without3D))]
    this._map3DOperations = Object.fromEntries(
      names.filter((name) => name.endsWith('_3D')).map((name) => [without3D(name), name]),
    )
    this._has3DOperations = Object.keys(this._map3DOperations).length > 0
    // If there are only 3D operations, the user has no choice.
    this._enabled3DCheckbox = this._has3DOperations && names.every((name) => name.endsWith('_3D'))
    const units = (this._supportedUnits = tool.getSupportedUnits())
    const selectUnit = (requested: string | undefined, supportedUnits: string[], defaultUnit: string) =>
      requested && supportedUnits.includes(requested) ? requested : defaultUnit
    tool.setLinearUnit(selectUnit(options.linearUnit, units.linearUnits, tool.linearUnit))
    tool.setAreaUnit(selectUnit(options.areaUnit, units.areaUnits, tool.areaUnit))
    tool.setAngularUnit(selectUnit(options.angularUnit, units.angularUnits, tool.angularUnit))
    // Losing the clicks to another tool changes just the highlighting. The operation stays
    // selected, so the highlight can come back with the clicks.
    this.own(tool.on('active-change', ({ isReceivingClicks }) => this.#updateOperation(isReceivingClicks)))
    this.own(tool.on('draw-start', () => this.#clear()))
    this.own(tool.on('draw-end', ({ geometry }) => this.#measure(geometry)))
    this.own(tool.on('unit-change', () => this.#updateResult()))
    // Wraps deactivation as a handle, so that releasing what the control owns also removes the
    // drawing and stops the tool.
    this.own({ remove: () => this.deactivate() })
  }

  /**
   * The units are read from the tool rather than stored here, so they reflect what the user has
   * chosen in the settings. Without a tool they are empty strings.
   */
  get linearUnit(): string {
    return this.measureToolbar?.linearUnit ?? ''
  }

  get angularUnit(): string {
    return this.measureToolbar?.angularUnit ?? ''
  }

  get areaUnit(): string {
    return this.measureToolbar?.areaUnit ?? ''
  }

  // The two layouts

  /** One button for each operation, side by side. */
  _populateMeasureButtons(): void {
    const container = this.attached('measureButtonContainer')
    container.hidden = false
    this.domNode.classList.add('corvaneImageServiceMeasureToolbarLayout')
    container.classList.add('corvaneImageServiceMeasureButtonContainer')
    container.role = 'toolbar'
    container.ariaLabel = texts.operations
    for (const name of this._supportedMeasureOperations) {
      const button = this.#createOperationButton(name)
      button.ariaPressed = 'false'
      // The pressed state decides what a click does: a pressed button switches its operation off.
      // If another tool has taken the clicks, the button is no longer pressed, so a click
      // activates the operation again.
      this.listen(button, 'click', () => this.#selectOperation(name, button.ariaPressed !== 'true'))
      container.append(button)
    }
    const settings = this.#createSettings()
    container.append(make('span', 'corvaneMeasureSeparator', { textContent: '|', ariaHidden: 'true' }))
    container.append(
      this.#createPanelButton('corvaneMeasureSettingsButton corvaneMensurationSettingsIcon', settings),
    )
    this.domNode.append(settings, this.#hint)
    if (!this.displayMeasureResultInPopup) this.#addResultContainer()
    this.#updateHint()
  }

  /** One button for the current operation, and a list for choosing another one. */
  _populateMeasureDropdown(): void {
    // The cast holds because the constructor returns before this call if the list is empty.
    const [first] = this._supportedMeasureOperations as [string]
    // Set before anything is active, because #updateOperation needs a current operation to give
    // the toggle button its icon and label.
    this._currentOperation = first
    const toggleButton = (this.#toggleButton = make('button', '', { type: 'button', ariaPressed: 'false' }))
    this.listen(toggleButton, 'click', () =>
      this.#selectOperation(without3D(this._currentOperation!), toggleButton.ariaPressed !== 'true'),
    )
    const menu = make('div', 'corvaneMeasureMenu', { hidden: true })
    for (const name of this._supportedMeasureOperations) {
      const button = this.#createOperationButton(name)
      button.append(this.#createLabel(name))
      this.listen(button, 'click', () => {
        // Closes the menu through its own button, which keeps the expanded state correct. The
        // focus then moves to the toggle button, since the clicked one is now hidden.
        menuButton.click()
        toggleButton.focus()
        this.#selectOperation(name, true)
      })
      menu.append(button)
    }
    // The settings are always visible within the menu; hiding the menu hides them as well.
    menu.append(Object.assign(this.#createSettings(), { hidden: false }))
    const menuButton = this.#createPanelButton('corvaneMeasureMenuButton', menu, texts.chooseOperation)
    const [toggleDiv, container] = [
      this.attached('toggleButtonDiv'),
      this.attached('measureDropDownContainer'),
    ]
    toggleDiv.hidden = container.hidden = false
    toggleDiv.append(toggleButton)
    container.append(menuButton)
    this.domNode.append(menu, this.#hint)
    if (!this.displayMeasureResultInPopup) this.#addResultContainer()
    // The toggle button is still empty at this point. This call fills it and shows the first hint.
    this.#updateOperation()
  }

  #createOperationButton(name: string): HTMLButtonElement {
    const label = (texts.operationLabel as Texts)[name]!
    const button = make('button', 'corvaneMeasureButton', { type: 'button', title: label, ariaLabel: label })
    button.append(this.#createIcon(name))
    this.#buttons.set(name, button)
    return button
  }

  #createIcon(name: string): HTMLElement {
    const values = this.measureToolbar!.getSupportedMeasureOperations()
    // The operation's value doubles as the CSS class of its icon. If the service offers just the
    // 3D variant, the base name matches nothing and a class made from the name is used.
    const value = values.find((operation) => operationName(operation) === name) ?? ''
    return make('span', `corvaneMeasureIcon ${value || `corvaneMensuration${name}`}`, { ariaHidden: 'true' })
  }

  #createLabel(name: string): HTMLElement {
    return make('span', '', { textContent: (texts.operationLabel as Texts)[name]! })
  }

  /** A button that shows and hides a part of the control. */
  #createPanelButton(
    className: string,
    panel: HTMLElement,
    label: string = texts.settings,
  ): HTMLButtonElement {
    const button = make('button', `corvaneMeasureButton ${className}`, {
      type: 'button',
      title: label,
      ariaLabel: label,
      ariaExpanded: 'false',
    })
    // The panel's hidden property is the state, and the button's expanded attribute follows it.
    // Change both here so that they can't drift apart.
    const toggle = (isOpen: boolean) => {
      panel.hidden = !isOpen
      button.ariaExpanded = String(isOpen)
    }
    this.listen(button, 'click', () => toggle(!!panel.hidden))
    this.listen(panel, 'keydown', (event) => {
      if (event.key !== 'Escape') return
      // Keeps elements around the control from reacting to the same key press. The focus returns
      // to the button because the focused element may have just been hidden.
      event.stopPropagation()
      toggle(false)
      button.focus()
    })
    return button
  }

  #createSettings(): HTMLElement {
    const settings = make('div', 'corvaneMeasureSettings', { hidden: true })
    // The checkbox makes sense when flat and 3D operations are both on offer. With 3D operations
    // alone, the choice is already fixed to 3D.
    const canChoose3D = this._has3DOperations && !this._enabled3DCheckbox
    if (canChoose3D) {
      const checkbox = make('input', '', { type: 'checkbox' })
      const label = make('label', 'corvaneMeasure3D')
      label.append(checkbox, texts.measure3DLabel)
      this.listen(checkbox, 'change', () => {
        this._enabled3DCheckbox = checkbox.checked
        // The running tool still has the other variant, so the operation is selected again, which
        // also clears the drawing. If nothing is active, the next selection picks up the new
        // setting.
        if (this.#isActive) this.#selectOperation(without3D(this._currentOperation!), true)
      })
      settings.append(label)
    }
    const { angularUnits, linearUnits, areaUnits } = this._supportedUnits!
    settings.append(
      this.#createUnitSelect('angularUnit', texts.angularUnits, angularUnits),
      this.#createUnitSelect('linearUnit', texts.linearUnits, linearUnits),
      this.#createUnitSelect('areaUnit', texts.areaUnits, areaUnits),
    )
    return settings
  }

  #createUnitSelect(kind: UnitKind, caption: string, units: string[]): HTMLElement {
    const select = make('select')
    const tool = this.measureToolbar!
    for (const unit of units) {
      // A unit without a translated label is shown under its own identifier.
      const name = (texts.unitLabel as Texts)[unit] ?? unit
      select.append(new Option(name, unit, false, unit === tool[kind]))
    }
    this.listen(select, 'change', () => {
      if (kind === 'linearUnit') tool.setLinearUnit(select.value)
      else if (kind === 'areaUnit') tool.setAreaUnit(select.value)
      else tool.setAngularUnit(select.value)
    })
    const label = make('label')
    label.append(make('span', '', { textContent: caption }), select)
    return label
  }

  #addResultContainer(): void {
    const container = make('div', 'measureResultContainer')
    const label = make('div', 'corvaneMeasurementResultLabel', { textContent: texts.infoWindowTitle })
    this.measureResultStringDiv = make('div', 'corvaneMeasurementResultString', { ariaLive: 'polite' })
    container.append(label, this.measureResultStringDiv)
    this.domNode.append(container)
  }

  // Choosing, drawing, measuring

  #selectOperation(name: string, isOn: boolean): void {
    const tool = this.measureToolbar!
    // Clears the result and drawing of the previous operation before the current operation
    // changes.
    this.#clear()
    // Uses the 3D variant if it is switched on and exists, and the flat operation otherwise. With
    // 3D on and a lookup of A to A_3D, A becomes A_3D while B stays B.
    const operation3D = this._enabled3DCheckbox ? this._map3DOperations[name] : undefined
    this._currentOperation = operation3D ?? name
    if (isOn) {
      tool.activate(
        tool
          .getSupportedMeasureOperations()
          .find((value) => operationName(value) === this._currentOperation)!,
      )
      tool.showDrawTooltip()
    } else tool.deactivate()
    this.#setActive(isOn)
    this.#updateOperation()
  }

  #setActive(isActive: boolean): void {
    // Switching directly from one operation to another keeps the control active, so listeners
    // aren't notified again.
    if (this.#isActive === isActive) return
    this.#isActive = isActive
    this.onActiveChange(isActive)
  }

  /** Highlights the current operation if it is active, and no other tool has the map's clicks. */
  #updateOperation(hasClicks = true): void {
    const isActive = this.#isActive && hasClicks
    const current = this._currentOperation && without3D(this._currentOperation)
    for (const [name, button] of this.#buttons) {
      const isOn = name === current && isActive
      // In the drop-down layout these buttons are menu choices without a pressed state; the toggle
      // button carries it instead.
      if (this.layout === 'toolbar') button.ariaPressed = String(isOn)
      button.classList.toggle('corvaneSelectedOption', isOn)
    }
    if (this.#toggleButton && current) {
      this.#toggleButton.replaceChildren(
        this.#createIcon(current),
        this.#createLabel(this._currentOperation!),
      )
      this.#toggleButton.ariaPressed = String(isActive)
      this.#toggleButton.classList.toggle('corvaneCheckedMeasureButton', isActive)
    }
    this.#updateHint()
  }

  #updateHint(): void {
    // The step is false while inactive and undefined if an operation has no text. Both cases fall
    // back to the request to choose an operation.
    const step = this.#isActive && (texts.nextStep as Texts)[without3D(this._currentOperation!)]
    this.#hint.textContent = step || texts.chooseOperation
  }

  #measure(geometry: Geometry): void {
    const tool = this.measureToolbar!
    const symbol =
      geometry instanceof Point
        ? tool.markerSymbol
        : geometry instanceof Polyline
          ? tool.lineSymbol
          : tool.fillSymbol
    // Must come before the new graphic is stored. Otherwise the reference to the old one would be
    // lost and it would stay on the map.
    this._removeDraws()
    this._currentGraphic = this.map!.graphics.add(new Graphic(geometry, symbol))
    this.#updateResult()
  }

  /** Also called when a unit has changed. */
  #updateResult(): void {
    const { measureToolbar: tool, _currentGraphic: graphic, _currentOperation: operation } = this
    // A unit can change before anything is drawn, and then there is nothing to measure.
    if (!graphic || !tool) return
    const container = this.measureResultStringDiv ?? this.#openPopup(graphic)
    container.replaceChildren()
    // The container identifies the request: #clear and the pop-up's hide handler pass the same
    // element to stopLoading.
    void this.load(
      async (signal) => {
        try {
          const response = await abortable(tool.measure(graphic.geometry!, operation), signal)
          // A response whose values are all empty counts as a failure. This error has no message,
          // so the trim below leaves just the general text.
          if (!Object.values(response ?? {}).some(Boolean)) throw new Error()
          return response
        } catch (error) {
          // The service's own message follows the general one.
          const reason = (error as Error).message
          throw new Error(`${texts.measurementErrorGeneric} ${reason}`.trim(), { cause: error })
        }
      },
      (response) => {
        showMarkup(container, this._measureResultString(response))
      },
      container,
    )
  }

  /** Opens the map's pop-up at the drawing. When the user closes it, the drawing is removed, too. */
  #openPopup(graphic: Graphic): HTMLElement {
    const { infoWindow } = this.map!
    const content = make('div', 'corvaneMeasurementResultString', { ariaLive: 'polite' })
    // The features of an earlier click aren't at this location.
    if (infoWindow instanceof PopupBase) infoWindow.clearFeatures()
    infoWindow.setTitle(texts.infoWindowTitle)
    infoWindow.setContent(content)
    infoWindow.show(getAnchor(graphic.geometry!))
    // The handler removes itself, so it acts on one closing. If a newer drawing has become current
    // by then, it leaves that drawing and its request alone.
    const handle = infoWindow.on('hide', () => {
      handle.remove()
      if (this._currentGraphic !== graphic) return
      // On a phone, opening the content over the whole page also hides the pop-up, but loading has to continue.
      if (!content.checkVisibility()) this.stopLoading(content)
      this._removeDraws()
    })
    return content
  }

  /** The result as markup. Texts from the service are escaped. */
  _measureResultString(response: MeasureResponse | null): string {
    const labels = texts.measureDialog as Texts
    // Used for coordinates and uncertainties. The measured values themselves keep the precision
    // that the service gave them.
    const formatter = numberFormat({ minimumFractionDigits: 2, maximumFractionDigits: 2 })
    const lines = Object.entries(response ?? {}).flatMap(([name, value]) => {
      if (name === 'name' || name === 'sensorName' || !value) return []
      // The service returns a centroid under the name "point" too, so the current operation
      // decides the label. The pattern also matches the 3D variant.
      const key = name === 'point' && /centroid/i.test(this._currentOperation ?? '') ? 'centroid' : name
      // Label keys begin with a capital, so "area" looks up "Area". A name without a label is
      // shown in this form.
      const textKey = key.charAt(0).toUpperCase() + key.slice(1)
      const label = `<b>${escapeHTML(labels[textKey] ?? textKey)}</b>`
      if (name === 'point') {
        // Only 3D operations return a height.
        const coordinates = ['x', 'y', 'z'].flatMap((axis) => {
          // Compared with null rather than tested for truth, so that a coordinate of 0 is kept.
          // With x 12.5, y 0 and no z, there are two lines, with 12.50 and 0.00 in English
          // notation.
          const coordinate = (value as Record<string, number | undefined>)[axis]
          return coordinate == null
            ? []
            : `${labels[axis.toUpperCase()]} : ${formatter.format(coordinate)}<br>`
        })
        return `${label}<br>${coordinates.join('')}`
      }
      const { displayValue, value: rawValue, uncertainty = 0, unit = '' } = value as MeasuredValue
      // Prefers the text formatted by the service and falls back to the raw number, where 0 still
      // appears as "0".
      const valueText = escapeHTML(toLocalNotation(displayValue ?? String(rawValue ?? '')))
      // The sign is dropped because the text already has ±: an uncertainty of -0.256 is shown as
      // ±0.26.
      const uncertaintyText = formatter.format(Math.abs(uncertainty))
      const unitName = escapeHTML((texts.unitLabel as Texts)[unit] ?? unit)
      return `${label}: ${valueText} (±${uncertaintyText}) ${unitName}<br>`
    })
    return lines.join('') || escapeHTML(texts.measurementErrorGeneric)
  }

  // Cleanup

  /** Stops measuring and removes the drawing. */
  deactivate(): void {
    this.#clear()
    this.measureToolbar?.deactivate()
    this.#setActive(false)
    // Without operations the domNode holds the message about missing capabilities, and there are
    // no buttons to refresh.
    if (this._supportedMeasureOperations.length) this.#updateOperation()
  }

  #clear(): void {
    // In pop-up mode the pop-up is hidden while the graphic is still current, so that the hide
    // handler recognizes its own drawing and can stop the request. Removing the drawing afterwards
    // does no harm if the handler has already done it.
    const { measureResultStringDiv: result, map } = this
    if (result) {
      this.stopLoading(result)
      result.replaceChildren()
    } else if (this._currentGraphic) map?.infoWindow.hide()
    this._removeDraws()
  }

  _removeDraws(): void {
    if (this._currentGraphic) this.map!.graphics.remove(this._currentGraphic)
    // Null marks that nothing is drawn, which makes repeated calls harmless and keeps a later unit
    // change from measuring again.
    this._currentGraphic = null
  }
}

/** The point itself, the center of a line's first segment, or the center of an area. */
function getAnchor(geometry: Geometry): Point {
  if (geometry instanceof Point) return geometry
  if (geometry instanceof Polyline) {
    // Needs a first path with at least two points; later points and paths don't matter. A segment
    // from (0, 0) to (10, 4) gives (5, 2), which lies on the line, unlike the center of a bent
    // line's extent.
    const [[x1, y1], [x2, y2]] = geometry.paths[0] as [[number, number], [number, number]]
    return new Point((x1 + x2) / 2, (y1 + y2) / 2, geometry.spatialReference)
  }
  // The center of the extent serves when a polygon yields no centroid, and for other kinds of
  // geometry.
  return (geometry instanceof Polygon && geometry.getCentroid()) || geometry.getExtent()!.getCenter()
}
