import Color from 'corvane/Color'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import ColorPicker from 'kesto/controls/ColorPicker'
import Message from 'kesto/controls/Message'
import type Popup from 'kesto/controls/Popup'
import SymbolField from 'kesto/controls/SymbolField'
import TabContainer3 from 'kesto/controls/TabContainer3'
import findRouteServices from 'kesto/places/findRouteServices'
import { updateFromWebMap } from 'kesto/places/layerDetails'
import RouteFields from 'kesto/places/RouteFields'
import SettingForm from 'kesto/SettingForm'
import make from 'toolkit/make'
import NumberBox from 'toolkit/NumberBox'
import defaults from '../config.json'
import type NearMeConfig from '../NearMeConfig'
import type { NearMeSearchLayer, NearMeUnit, SymbolKey } from '../NearMeConfig'
import checkDistances, { type BoxContent } from './checkDistances'
import LayerChooser from './LayerChooser'
import type texts from './nls/strings.json'

const serviceUnits = {
  miles: ['UNIT_STATUTE_MILE', 'MILES'],
  kilometers: ['UNIT_KILOMETER', 'KILOMETERS'],
  meters: ['UNIT_METER', 'METERS'],
  feet: ['UNIT_FOOT', 'FEET'],
} as const

const icons: Record<string, string> = {
  corvaneGeometryPoint: 'point_layer1.png',
  corvaneGeometryPolyline: 'line_layer1.png',
  corvaneGeometryPolygon: 'polygon_layer1.png',
}

export default class Setting extends SettingForm<NearMeConfig, typeof texts> {
  static override baseClass = 'kesto-widget-nearme-setting'
  static override defaults = defaults

  declare defaults: typeof defaults
  _unitsDetails = createUnits(this.nls)
  defaultBufferDistance = this.distanceBox('defaultBufferDistance')
  maxBufferDistance = this.distanceBox('maxBufferDistance')
  private routeFields = this.own(
    new RouteFields(
      {
        map: this.map,
        portalUrl: this.appConfig.portalUrl,
        nls: {
          ...this.nls.routeSetting,
          set: this.nls.routeSetting.buttonSet,
          lengthUnit: this.nls.routeSetting.directionLengthUnit,
        },
        units: this.unitLabels,
        defaultSymbol: this.createDefaultSymbol('routeSymbol'),
      },
      this.attached('directionTabNode'),
    ),
  )
  routeService = this.bound('routeService', this.routeFields.routeService)
  travelModeService = this.bound('travelModeService', this.routeFields.travelModeService)
  private searchLayers: NearMeSearchLayer[] = []
  private fontColor = ''
  private dialog: Popup | null = null

  override postCreate(): void {
    super.postCreate()
    const { nls, routeFields } = this
    const tabs = [
      { title: nls.searchSetting.searchSettingTabTitle, content: this.attached('searchTabNode') },
      { title: nls.routeSetting.routeSettingTabTitle, content: routeFields.domNode },
    ]
    this.own(new TabContainer3({ tabs }, this.attached('tabDiv'))).startup()
    this.bound('searchLayers', {
      getValue: () => this.searchLayers,
      setValue: (layers: NearMeSearchLayer[]) => this._setSearchLayers(layers),
    })
    this.listen(this.attached('addLayerButton'), 'click', () => this._showLayerChooserPopup())
    const unitSelect = this.attached<HTMLSelectElement>('bufferDistanceUnit')
    unitSelect.append(
      ...Object.entries(this.unitLabels).map(([value, textContent]) =>
        make('option', '', { value, textContent }),
      ),
    )
    this.bindUnit('bufferDistanceUnit', unitSelect)
    this.bindUnit('directionLengthUnit', routeFields.lengthUnit)
    // A symbol is stored only if the author has selected one.
    const symbolOptions = { store: (symbol: SymbolJSON | null) => symbol ?? undefined }
    const locationSymbol = this.createDefaultSymbol('graphicLocationSymbol')
    this.bound(
      'symbols.graphicLocationSymbol',
      this.own(new SymbolField(locationSymbol, this.attached('locationSymbol'))),
      symbolOptions,
    )
    this.bound('symbols.routeSymbol', routeFields.routeSymbol, symbolOptions)
    this.bindColor()
    this.own({ remove: () => this.dialog?.close() })
  }

  /** Returns false and shows a message if no layer is selected or a distance is invalid. */
  override getConfig(): NearMeConfig | false {
    if (!this.isFilled) return super.getConfig()
    const { errorStrings } = this.nls
    const { maxBufferDistance: maximumBox, defaultBufferDistance: defaultBox } = this
    const problem = this.searchLayers.length ? checkDistances(readBox(maximumBox), readBox(defaultBox)) : null
    if (this.searchLayers.length && !problem) return super.getConfig()
    // The focus returns here when the message is closed.
    if (problem) (problem[1] === 'maximum' ? maximumBox : defaultBox).focus()
    else this.attached('addLayerButton').focus()
    new Message({ text: errorStrings[problem?.[0] ?? 'selectLayerErrorString'] })
    return false
  }

  /** Updates the layers from the web map. */
  protected override complete(config: NearMeConfig): NearMeConfig {
    return { ...config, searchLayers: updateFromWebMap(this.map, config.searchLayers ?? []) }
  }

  protected override async onFilled(): Promise<void> {
    const { config } = this
    const { routeService, travelModeService } = await findRouteServices(config, this.appConfig.portalUrl)
    if (config !== this.config) return
    this.fillInDefault(this.routeService, routeService)
    this.fillInDefault(this.travelModeService, travelModeService)
  }

  private createDefaultSymbol(key: SymbolKey) {
    return fromJson(this.defaults.symbols[key])
  }

  private get unitLabels(): Record<string, string> {
    return Object.fromEntries(Object.values(this._unitsDetails).map(({ value, label }) => [value, label]))
  }

  private distanceBox(key: 'defaultBufferDistance' | 'maxBufferDistance'): NumberBox {
    const { searchSetting, errorStrings } = this.nls
    const box = new NumberBox(
      { label: searchSetting[`${key}Label`], invalidMessage: errorStrings.bufferErrorString },
      this.attached(key),
    )
    // A stored 0 is useless, so the field stays empty.
    return this.bound(key, this.own(box), { show: (distance) => distance || undefined, store: Math.round })
  }

  private bindUnit(key: 'bufferDistanceUnit' | 'directionLengthUnit', list: HTMLSelectElement): void {
    this.bound(key, list, {
      show: (unit?: NearMeUnit) => unit?.value,
      store: (value: NearMeUnit['value']) => this._unitsDetails[value],
    })
  }

  private bindColor(): void {
    const picker = this.own(
      new ColorPicker({ label: this.nls.searchSetting.fontColorLabel }, this.attached('fontColor')),
    )
    this.bound('fontColor', {
      getValue: () => this.fontColor || undefined,
      setValue: (color = '') => {
        if (color) picker.setColor(new Color(color))
        this.fontColor = color
      },
    })
    picker.on('change', (color) => {
      this.fontColor = color.toHex()
    })
  }

  _setSearchLayers(layers: NearMeSearchLayer[] = []): void {
    this.searchLayers = layers
    this.attached('layerListNode').replaceChildren(
      ...layers.map(({ title, url, geometryType = '' }) => {
        const text = title || url
        const item = make('li', 'corvaneCTLayerList', { title: text })
        const icon = icons[geometryType]
        if (icon)
          item.append(make('img', 'corvaneCTGeometryTypeIcon', { src: `kesto/css/images/${icon}`, alt: '' }))
        item.append(make('span', 'corvaneCTLayerListItem', { textContent: text, dir: 'auto' }))
        return item
      }),
    )
  }

  _showLayerChooserPopup(): void {
    const { map, appConfig, nls } = this
    const { selectLayerLabel, okButton, cancelButton } = nls.layerSelector
    const chooser = new LayerChooser({ map, appConfig, nls: { ok: okButton, cancel: cancelButton } })
    this.dialog = chooser.openDialog({
      title: selectLayerLabel,
      width: 640,
      onOk: () => {
        this._setSearchLayers(chooser.getSearchLayers())
        chooser.popup?.close()
      },
    })
  }
}

function readBox(box: NumberBox): BoxContent {
  return { value: box.getValue(), isEmpty: !box.value }
}

function createUnits({ units }: typeof texts): Record<NearMeUnit['value'], NearMeUnit> {
  const entries = Object.entries(serviceUnits).map(([name, [bufferUnit, routeUnit]]) => {
    const value = name as NearMeUnit['value']
    const { displayText: label, acronym } = units[value]
    return [value, { value, bufferUnit, routeUnit, distanceUnit: value, label, acronym }]
  })
  return Object.fromEntries(entries)
}
