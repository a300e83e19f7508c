import type CorvaneMap from 'corvane/map'
import readDescription from 'corvane/readDescription'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import ValidationTextBox from 'toolkit/ValidationTextBox'
import type { ChosenItem } from '../controls/_BasicServiceBrowser'
import type SourcePicker from '../controls/_SourcePicker'
import GpSource from '../controls/GpSource'
import Message from '../controls/Message'
import NetworkServiceChooser from '../controls/NetworkServiceChooser'
import Popup from '../controls/Popup'
import SymbolField from '../controls/SymbolField'
import allowsRouting from './allowsRouting'
import template from './RouteFields.html?raw'
import './css/routeFields.css'

type Words = Record<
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
  words: Words
  /** The names of units, by their values. */
  units: Record<string, string>
  /** The default symbol of routes. */
  usualSymbol: MapSymbol | null
}

/** How long to wait for a task to return the travel modes, in milliseconds. */
const patience = 15_000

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
    const { map, words, units, usualSymbol } = options
    super({ template, texts: words, baseClass: 'kesto-route-fields' }, node)
    this.attached(allowsRouting(map) ? 'routeSettingsNode' : 'routingDisabledMsg').hidden = false
    const address = (label: string, place: string) =>
      this.own(new ValidationTextBox({ label, trim: true }, this.attached(place)))
    this.routeService = address(words.routeServiceUrl, 'routeService')
    this.travelModeService = address(words.travelModeServiceUrl, 'travelModeService')
    this.lengthUnit.append(
      ...Object.entries(units).map(([value, textContent]) => make('option', '', { value, textContent })),
    )
    this.routeSymbol = this.own(new SymbolField(usualSymbol, this.attached('routeSymbol')))
    this.listen(this.attached('setRouteService'), 'click', () => this.chooseRouteService())
    this.listen(this.attached('setTravelModeService'), 'click', () => this.chooseTravelModeService())
    this.own({ remove: () => this.dialog?.close() })
  }

  private chooseRouteService(): void {
    const chooser = new NetworkServiceChooser({ portalUrl: this.options.portalUrl ?? '' })
    this.choose(this.options.words.routeServiceUrl, chooser, (url) => {
      if (url) this.routeService.value = url
      return !!url
    })
  }

  private chooseTravelModeService(): void {
    const { travelModeServiceUrl, invalidTravelmodeServiceUrl } = this.options.words
    const chooser = new GpSource({ portalUrl: this.options.portalUrl })
    this.choose(travelModeServiceUrl, chooser, async (url) => {
      const isRight = !!url && (await tellsTravelModes(url))
      if (chooser.destroyed) return false
      if (isRight) this.travelModeService.value = url
      else new Message({ text: invalidTravelmodeServiceUrl })
      return isRight
    })
  }

  /** Opens a dialog, which stays open until `take` accepts a service. */
  private choose(
    title: string,
    chooser: SourcePicker<ChosenItem>,
    take: (url?: string) => boolean | Promise<boolean>,
  ): void {
    const popup = new Popup({ title, content: chooser, width: 830, height: 600 })
    this.dialog = popup
    popup.own(chooser)
    chooser.on('ok', async ([item]) => {
      if (await take(item?.url)) popup.close()
    })
    chooser.on('cancel', () => popup.close())
    chooser.startup()
  }
}

async function tellsTravelModes(url: string): Promise<boolean> {
  try {
    const { results } = await readDescription<{ results?: { paramName?: string }[] }>(`${url}/execute`, {
      timeout: patience,
    })
    return !!results?.some(({ paramName }) => paramName === 'supportedTravelModes')
  } catch (error) {
    console.error(error)
    return false
  }
}
