import { getRouteServiceUrl } from 'corvane/controls/directions/options'
import worldGeocoder from 'corvane/tasks/worldGeocoder'
import Message from 'kesto/controls/Message'
import ServiceURLInput from 'kesto/controls/ServiceURLInput'
import findRouteLayer from 'kesto/findRouteLayer'
import loadPortalServices, { type PortalServices } from 'kesto/loadPortalServices'
import SettingForm from 'kesto/SettingForm'
import { removeSuffixSlashes } from 'kesto/utils/texts'
import { locale } from 'toolkit/i18n'
import type { DirectionsConfig } from '../DirectionsConfig'
import getDefaultLengthUnit from '../getDefaultLengthUnit'
import type texts from './nls/strings.json'

const exampleFolderUrl = 'https://myserver/orlune/rest/services/World'

export default class Setting extends SettingForm<DirectionsConfig, typeof texts> {
  static override baseClass = 'kesto-widget-directions-setting'

  routeUrl = this.serviceBox('routeUrl', /\/rest\/services\/.+\/NAServer/i, 'corvaneNAServerRouteLayer')
  travelModesUrl = this.serviceBox('travelModesUrl', /\/rest\/services\/.+\/GPServer/i)
  trafficLayerUrl = this.serviceBox('trafficLayerUrl', /\/rest\/services\/.+\/MapServer/i)
  locatorUrl = this.serviceBox('locatorUrl', /\/rest\/services\/.+\/GeocodeServer/i)
  placeholder = this.textBox('placeholder', 'placeholder')
  autoComplete = this.bound(
    'geocoderOptions.autoComplete',
    this.checkBox('autoComplete', 'autoComplete', { checked: true }),
    { show: (isOn) => (isOn === undefined ? undefined : isOn === true) },
  )
  maxLocations = this.geocoderNumberBox('maxLocations', 1, 6)
  minCharacters = this.geocoderNumberBox('minCharacters', 1, 1)
  searchDelay = this.geocoderNumberBox('searchDelay', 0, 100)
  directionsLanguage = this.bound(
    'routeOptions.directionsLanguage',
    this.textBox('directionsLanguage', 'directionsLanguage', {
      trim: true,
      invalidMessage: this.nls.parametersTip,
      validator: (text) => /^[a-z]{2,3}([-_][a-z\d]{2,8})*$/i.test(text),
    }),
  )
  directionsLengthUnits = this.routeOptionSelect('directionsLengthUnits')
  directionsOutputType = this.routeOptionSelect('directionsOutputType')
  impedanceAttribute = this.bound(
    'routeOptions.impedanceAttribute',
    this.textBox('impedanceAttribute', 'impedanceAttribute', { trim: true }),
  )

  #defaultUnit = ''

  override postCreate(): void {
    super.postCreate()
    const urlOptions = { store: removeSuffixSlashes }
    this.bound('routeTaskUrl', this.routeUrl, urlOptions)
    this.bound('travelModesUrl', this.travelModesUrl, urlOptions)
    this.bound('trafficLayerUrl', this.trafficLayerUrl, urlOptions)
    this.bound('geocoderOptions.orluneGeocoder', { value: false }, { show: () => false })
    this.bound('geocoderOptions.geocoders.0.url', this.locatorUrl, urlOptions)
    this.bound('geocoderOptions.geocoders.0.placeholder', this.placeholder)
  }

  /** Returns false if a service is invalid, or is still being checked. */
  override getConfig(): DirectionsConfig | false {
    const { routeUrl, locatorUrl, travelModesUrl, trafficLayerUrl } = this
    const invalidBox = [routeUrl, locatorUrl, travelModesUrl, trafficLayerUrl].find(
      (box) => (box.required || box.value) && box.getStatus() !== 'valid' && !this.showsDefault(box),
    )
    if (!this.isFilled || !invalidBox) return super.getConfig()
    invalidBox.reportValidity()
    invalidBox.focus()
    new Message({ text: `${this.nls.parametersTip}\n\n${invalidBox.inputNode.ariaLabel}` })
    return false
  }

  protected override complete(config: DirectionsConfig) {
    if (config.routeOptions?.directionsLengthUnits) return config
    return async (): Promise<DirectionsConfig> => {
      this.#defaultUnit = await getDefaultLengthUnit(this.appConfig.portalUrl)
      return config
    }
  }

  protected override onFilled(): void {
    const { config, nls } = this
    if (!config.routeOptions?.directionsLengthUnits) {
      // Clear the list first. It shows its first option by default, and `fillInDefault` only fills empty fields.
      this.directionsLengthUnits.value = ''
      this.fillInDefault(this.directionsLengthUnits, this.#defaultUnit)
    }
    this.fillInDefault(this.directionsLanguage, locale.current || 'en_us')
    if (!config.routeTaskUrl) this.fillInDefault(this.placeholder, nls.searchPlaceholder)
    void this.showDefaults()
  }

  private loadServices(): Promise<PortalServices> {
    return loadPortalServices(this.appConfig.portalUrl).catch((error) => {
      console.error(error)
      return {}
    })
  }

  /** Shows the default services in the empty fields, or examples. */
  private async showDefaults(): Promise<void> {
    const { route = '', geocoder = '', travelModes, traffic } = await this.loadServices()
    if (this.destroyed) return
    const examplePrefix = `${kestoNls.basicServiceChooser.example} : `
    this.routeUrl.placeHolder = route
    this.locatorUrl.placeHolder = geocoder
    this.travelModesUrl.placeHolder =
      examplePrefix + (travelModes || `${exampleFolderUrl}/Utilities/GPServer`)
    this.trafficLayerUrl.placeHolder = examplePrefix + (traffic || `${exampleFolderUrl}/Traffic/MapServer`)
    this.fillInDefault(this.locatorUrl, geocoder || worldGeocoder.url)
    if (!this.routeUrl.value)
      this.fillInDefault(this.routeUrl, route ? await findRouteLayer(route) : getRouteServiceUrl())
  }

  private serviceBox(
    name: string & keyof typeof texts,
    urlPattern: RegExp,
    layerType?: string,
  ): ServiceURLInput {
    const required = name === 'routeUrl' || name === 'locatorUrl'
    const { invalidUrl: invalidMessage } = kestoNls.urlInput
    const options = { label: this.nls[name], trim: true, required, invalidMessage }
    const box = this.own(new ServiceURLInput(options, this.attached(name)))
    box.setProcessFunction(
      ({ url, data }) =>
        urlPattern.test(removeSuffixSlashes(url)) && (!layerType || data?.layerType === layerType),
      // An optional field may be empty.
      () => !required && !box.value && box.domNode.classList.remove('kesto-serviceurl-input-invalid'),
    )
    return box
  }

  private geocoderNumberBox(name: string & keyof typeof texts, min: number, value: number) {
    const invalidMessage = this.nls.parametersTip
    const box = this.numberBox(name, name, { min, value, step: 1, required: true, invalidMessage })
    return this.bound(`geocoderOptions.${name}`, box)
  }

  private routeOptionSelect(name: string): HTMLSelectElement {
    // A configured value that isn't in the list is kept until the author selects another one.
    const store = (value: string) => value || undefined
    return this.bound(`routeOptions.${name}`, this.attached<HTMLSelectElement>(name), { store })
  }
}
