import type CorvaneMap from 'corvane/map'
import readDescription from 'corvane/readDescription'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { SelectedItem } from '../controls/_BasicServiceBrowser'
import type SourcePicker from '../controls/_SourcePicker'
import GpSource from '../controls/GpSource'
import Message from '../controls/Message'
import NetworkServiceChooser from '../controls/NetworkServiceChooser'
import Popup from '../controls/Popup'
import SymbolField from '../controls/SymbolField'
import allowsRouting from './allowsRouting'
import template from './RouteFields.html?raw'
import './css/routeFields.css'

type RouteTexts = Record<
  | ('set' | 'routingDisabledMsg' | 'routeServiceUrl' | 'travelModeServiceUrl')
  | ('lengthUnit' | 'selectRouteSymbol' | 'invalidTravelmodeServiceUrl'),
  string
> &
  Partial<
    Record<
      | ('routeServiceUrlHintText' | 'travelModeServiceUrlHintText')
      | ('unitsForRouteHintText' | 'routeSymbolHintText'),
      string
    >
  >

export interface RouteFieldsOptions {
  map: CorvaneMap
  portalUrl?: string
  nls: RouteTexts
  /** The names of units, by their values. */
  units: Record<string, string>
  /** The default symbol of routes. */
  defaultSymbol: MapSymbol | null
}

/** How long to wait for a task to return the travel modes, in milliseconds. */
const requestTimeout = 15_000

/**
 * The fields for directions on a settings page. If the web map doesn't allow routing, they are replaced with a note.
 */
export default class RouteFields extends Control {
  routeService: ValidationTextBox
  travelModeService: ValidationTextBox
  lengthUnit = this.attached<HTMLSelectElement>('lengthUnit')
  routeSymbol: SymbolField
  private dialog: Popup | null = null

  constructor(
    private options: RouteFieldsOptions,
    node?: HTMLElement | null,
  ) {
    const { map, nls, units, defaultSymbol } = options
    super({ template, texts: nls, baseClass: 'kesto-route-fields' }, node)
    this.attached(allowsRouting(map) ? 'routeSettingsNode' : 'routingDisabledMsg').hidden = false
    const makeUrlBox = (label: string, attachPoint: string) =>
      this.own(new ValidationTextBox({ label, trim: true }, this.attached(attachPoint)))
    this.routeService = makeUrlBox(nls.routeServiceUrl, 'routeService')
    this.travelModeService = makeUrlBox(nls.travelModeServiceUrl, 'travelModeService')
    this.lengthUnit.append(
      ...Object.entries(units).map(([value, textContent]) => make('option', '', { value, textContent })),
    )
    this.routeSymbol = this.own(new SymbolField(defaultSymbol, this.attached('routeSymbol')))
    this.listen(this.attached('setRouteService'), 'click', () => this.selectRouteService())
    this.listen(this.attached('setTravelModeService'), 'click', () => this.selectTravelModeService())
    this.own({ remove: () => this.dialog?.close() })
  }

  private selectRouteService(): void {
    const chooser = new NetworkServiceChooser({ portalUrl: this.options.portalUrl ?? '' })
    this.openChooser(this.options.nls.routeServiceUrl, chooser, (url) => {
      if (url) this.routeService.value = url
      return !!url
    })
  }

  private selectTravelModeService(): void {
    const { travelModeServiceUrl, invalidTravelmodeServiceUrl } = this.options.nls
    const chooser = new GpSource({ portalUrl: this.options.portalUrl })
    this.openChooser(travelModeServiceUrl, chooser, async (url) => {
      const isValid = !!url && (await returnsTravelModes(url))
      if (chooser.destroyed) return false
      if (isValid) this.travelModeService.value = url
      else new Message({ text: invalidTravelmodeServiceUrl })
      return isValid
    })
  }

  /** Opens a dialog, which stays open until `accept` accepts a service. */
  private openChooser(
    title: string,
    chooser: SourcePicker<SelectedItem>,
    accept: (url?: string) => boolean | Promise<boolean>,
  ): void {
    const popup = new Popup({ title, content: chooser, width: 830, height: 600 })
    this.dialog = popup
    popup.own(chooser)
    chooser.on('ok', async ([item]) => {
      if (await accept(item?.url)) popup.close()
    })
    chooser.on('cancel', () => popup.close())
    chooser.startup()
  }
}

async function returnsTravelModes(url: string): Promise<boolean> {
  try {
    const { results } = await readDescription<{ results?: { paramName?: string }[] }>(`${url}/execute`, {
      timeout: requestTimeout,
    })
    return !!results?.some(({ paramName }) => paramName === 'supportedTravelModes')
  } catch (error) {
    console.error(error)
    return false
  }
}
