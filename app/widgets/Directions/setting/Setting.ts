import { usualRouteService } from 'corvane/controls/directions/options'
import worldGeocoder from 'corvane/tasks/worldGeocoder'
import Message from 'kesto/controls/Message'
import ServiceURLInput from 'kesto/controls/ServiceURLInput'
import portalServices, { type PortalServices } from 'kesto/portalServices'
import routeLayerAt from 'kesto/routeLayerAt'
import SettingForm from 'kesto/SettingForm'
import { removeSuffixSlashes } from 'kesto/utils/texts'
import { locale } from 'toolkit/i18n'
import type { DirectionsConfig } from '../DirectionsConfig'
import usualLengthUnit from '../usualLengthUnit'
import type texts from './nls/strings.json'

const examples = 'https://myserver/orlune/rest/services/World'

export default class Setting extends SettingForm<DirectionsConfig, typeof texts> {
  static override baseClass = 'kesto-widget-directions-setting'

  routeUrl = this.service('routeUrl', /\/rest\/services\/.+\/NAServer/i, 'corvaneNAServerRouteLayer')
  travelModesUrl = this.service('travelModesUrl', /\/rest\/services\/.+\/GPServer/i)
  trafficLayerUrl = this.service('trafficLayerUrl', /\/rest\/services\/.+\/MapServer/i)
  locatorUrl = this.service('locatorUrl', /\/rest\/services\/.+\/GeocodeServer/i)
  placeholder = this.textBox('placeholder', 'placeholder')
  autoComplete = this.bound(
    'geocoderOptions.autoComplete',
    this.checkBox('autoComplete', 'autoComplete', { checked: true }),
    { show: (isOn) => (isOn === undefined ? undefined : isOn === true) },
  )
  maxLocations = this.number('maxLocations', 1, 6)
  minCharacters = this.number('minCharacters', 1, 1)
  searchDelay = this.number('searchDelay', 0, 100)
  directionsLanguage = this.bound(
    'routeOptions.directionsLanguage',
    this.textBox('directionsLanguage', 'directionsLanguage', {
      trim: true,
      invalidMessage: this.nls.parametersTip,
      validator: (text) => /^[a-z]{2,3}([-_][a-z\d]{2,8})*$/i.test(text),
    }),
  )
  directionsLengthUnits = this.list('directionsLengthUnits')
  directionsOutputType = this.list('directionsOutputType')
  impedanceAttribute = this.bound(
    'routeOptions.impedanceAttribute',
    this.textBox('impedanceAttribute', 'impedanceAttribute', { trim: true }),
  )

  #usualUnit = ''

  override postCreate(): void {
    super.postCreate()
    const address = { store: removeSuffixSlashes }
    this.bound('routeTaskUrl', this.routeUrl, address)
    this.bound('travelModesUrl', this.travelModesUrl, address)
    this.bound('trafficLayerUrl', this.trafficLayerUrl, address)
    this.bound('geocoderOptions.orluneGeocoder', { value: false }, { show: () => false })
    this.bound('geocoderOptions.geocoders.0.url', this.locatorUrl, address)
    this.bound('geocoderOptions.geocoders.0.placeholder', this.placeholder)
  }

  /** Returns false if a service is invalid, or is still being checked. */
  override getConfig(): DirectionsConfig | false {
    const { routeUrl, locatorUrl, travelModesUrl, trafficLayerUrl } = this
    const wrong = [routeUrl, locatorUrl, travelModesUrl, trafficLayerUrl].find(
      (box) => (box.required || box.value) && box.getStatus() !== 'valid' && !this.isProposed(box),
    )
    if (!this.isFilled || !wrong) return super.getConfig()
    wrong.reportValidity()
    wrong.focus()
    new Message({ text: `${this.nls.parametersTip}\n\n${wrong.inputNode.ariaLabel}` })
    return false
  }

  protected override complete(config: DirectionsConfig) {
    if (config.routeOptions?.directionsLengthUnits) return config
    return async (): Promise<DirectionsConfig> => {
      this.#usualUnit = await usualLengthUnit(this.appConfig.portalUrl)
      return config
    }
  }

  protected override onFilled(): void {
    const { config, nls } = this
    if (!config.routeOptions?.directionsLengthUnits) {
      // Clear the list first. It shows its first option by default, and `propose` only fills empty fields.
      this.directionsLengthUnits.value = ''
      this.propose(this.directionsLengthUnits, this.#usualUnit)
    }
    this.propose(this.directionsLanguage, locale.current || 'en_us')
    if (!config.routeTaskUrl) this.propose(this.placeholder, nls.searchPlaceholder)
    void this.suggest()
  }

  private offered(): Promise<PortalServices> {
    return portalServices(this.appConfig.portalUrl).catch((error) => {
      console.error(error)
      return {}
    })
  }

  /** Shows the default services in the empty fields, or examples. */
  private async suggest(): Promise<void> {
    const { route = '', geocoder = '', travelModes, traffic } = await this.offered()
    if (this.destroyed) return
    const example = `${kestoNls.basicServiceChooser.example} : `
    this.routeUrl.placeHolder = route
    this.locatorUrl.placeHolder = geocoder
    this.travelModesUrl.placeHolder = example + (travelModes || `${examples}/Utilities/GPServer`)
    this.trafficLayerUrl.placeHolder = example + (traffic || `${examples}/Traffic/MapServer`)
    this.propose(this.locatorUrl, geocoder || worldGeocoder.url)
    if (!this.routeUrl.value)
      this.propose(this.routeUrl, route ? await routeLayerAt(route) : usualRouteService())
  }

  private service(place: string & keyof typeof texts, path: RegExp, layerType?: string): ServiceURLInput {
    const required = place === 'routeUrl' || place === 'locatorUrl'
    const { invalidUrl: invalidMessage } = kestoNls.urlInput
    const options = { label: this.nls[place], trim: true, required, invalidMessage }
    const box = this.own(new ServiceURLInput(options, this.attached(place)))
    box.setProcessFunction(
      ({ url, data }) => path.test(removeSuffixSlashes(url)) && (!layerType || data?.layerType === layerType),
      // An optional field may be empty.
      () => !required && !box.value && box.domNode.classList.remove('kesto-serviceurl-input-invalid'),
    )
    return box
  }

  private number(place: string & keyof typeof texts, min: number, value: number) {
    const invalidMessage = this.nls.parametersTip
    const box = this.numberBox(place, place, { min, value, step: 1, required: true, invalidMessage })
    return this.bound(`geocoderOptions.${place}`, box)
  }

  private list(place: string): HTMLSelectElement {
    // A configured value that isn't in the list is kept until the author selects another one.
    const store = (value: string) => value || undefined
    return this.bound(`routeOptions.${place}`, this.attached<HTMLSelectElement>(place), { store })
  }
}
