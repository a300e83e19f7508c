import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import Message from 'kesto/controls/Message'
import type Popup from 'kesto/controls/Popup'
import SymbolField from 'kesto/controls/SymbolField'
import TabContainer3 from 'kesto/controls/TabContainer3'
import findRouteServices from 'kesto/places/findRouteServices'
import { updateWithoutRenderer } from 'kesto/places/layerDetails'
import RouteFields from 'kesto/places/RouteFields'
import SettingForm from 'kesto/SettingForm'
import make from 'toolkit/make'
import defaults from '../config.json'
import type DistrictLookupConfig from '../DistrictLookupConfig'
import type { DistrictLayerInfo, SymbolKey } from '../DistrictLookupConfig'
import LayerChooser, { type LayerPair } from './LayerChooser'
import type texts from './nls/strings.json'

export default class Setting extends SettingForm<DistrictLookupConfig, typeof texts> {
  static override baseClass = 'kesto-widget-districtlookup-setting'
  static override defaults = defaults

  declare defaults: typeof defaults
  private units = { MILES: this.nls.units.miles, KILOMETERS: this.nls.units.kilometers }
  private routeFields = this.own(
    new RouteFields(
      {
        map: this.map,
        portalUrl: this.appConfig.portalUrl,
        units: this.units,
        nls: {
          ...this.nls.routeSetting,
          set: this.nls.set,
          lengthUnit: this.nls.routeSetting.directionLengthUnitText,
        },
        defaultSymbol: this.createDefaultSymbol('routeSymbol'),
      },
      this.attached('directionTabNode'),
    ),
  )
  routeService = this.bound('routeService', this.routeFields.routeService)
  travelModeService = this.bound('travelModeService', this.routeFields.travelModeService)
  private layers: Partial<LayerPair> = {}
  private dialog: Popup | null = null

  override postCreate(): void {
    super.postCreate()
    const { nls, routeFields, units } = this
    const tabs = [
      { title: nls.layerSetting.layerSettingTabTitle, content: this.attached('searchTabNode') },
      { title: nls.routeSetting.routeSettingTabTitle, content: routeFields.domNode },
    ]
    this.own(new TabContainer3({ tabs }, this.attached('tabDiv'))).startup()
    this.bindLayer('precinctLayerInfo')
    this.bindLayer('pollingPlaceLayerInfo')
    const createSymbolField = (key: SymbolKey, attachPoint: string) =>
      this.own(new SymbolField(this.createDefaultSymbol(key), this.attached(attachPoint)))
    this.bindSymbol('precinctSymbol', createSymbolField('precinctSymbol', 'precinctSymbolNode'))
    this.bindSymbol('graphicLocationSymbol', createSymbolField('graphicLocationSymbol', 'pointSymbolNode'))
    this.bindSymbol('routeSymbol', routeFields.routeSymbol)
    this.bound('directionLengthUnit', routeFields.lengthUnit, {
      show: (unit?: DistrictLookupConfig['directionLengthUnit']) => unit?.value,
      store: (value: keyof typeof units) => ({ value, label: units[value] }),
    })
    this.listen(this.attached('setPrecinctLayerBtnNode'), 'click', () => this._showLayerChooser())
    this.own({ remove: () => this.dialog?.close() })
  }

  /** Returns false, and shows a message, unless both layers are selected. */
  override getConfig(): DistrictLookupConfig | false {
    const { errorInSelectingPolygonLayer, errorInSelectingRelatedLayer } = this.nls.layerSelector
    const { precinctLayerInfo, pollingPlaceLayerInfo } = this.layers
    if (!this.isFilled || (precinctLayerInfo && pollingPlaceLayerInfo)) return super.getConfig()
    new Message({ text: precinctLayerInfo ? errorInSelectingRelatedLayer : errorInSelectingPolygonLayer })
    return false
  }

  private createDefaultSymbol(key: SymbolKey) {
    return fromJson(this.defaults.symbols[key])
  }

  /** Updates the stored layers with their current titles and other details in the web map. */
  protected override complete(config: DistrictLookupConfig): DistrictLookupConfig {
    const keys = (['precinctLayerInfo', 'pollingPlaceLayerInfo'] as const).filter((key) => config[key])
    const infos = keys.map((key): DistrictLayerInfo => config[key]!)
    const refreshed = updateWithoutRenderer(this.map, infos).map((info, index) => [keys[index], info])
    return { ...config, ...Object.fromEntries(refreshed) }
  }

  protected override async onFilled(): Promise<void> {
    const { config } = this
    const { routeService, travelModeService } = await findRouteServices(config, this.appConfig.portalUrl)
    if (config !== this.config) return
    this.fillInDefault(this.routeService, routeService)
    this.fillInDefault(this.travelModeService, travelModeService)
  }

  private bindLayer(key: keyof LayerPair): void {
    this.bound(key, {
      getValue: () => this.layers[key],
      setValue: (info: LayerPair[typeof key] | undefined) =>
        this._setLayerInfos({ ...this.layers, [key]: info }),
    })
  }

  /** Only stores a symbol if the author has selected one. */
  private bindSymbol(key: SymbolKey, field: SymbolField): void {
    this.bound(`symbols.${key}`, field, { store: (symbol: SymbolJSON | null) => symbol ?? undefined })
  }

  private _setLayerInfos(layers: Partial<LayerPair>): void {
    this.layers = layers
    const { precinctLayerInfo, pollingPlaceLayerInfo } = layers
    const selected = [precinctLayerInfo, pollingPlaceLayerInfo].filter((info) => !!info)
    this.attached('layerListNode').replaceChildren(
      ...selected.map(({ title, url }) => make('li', '', { dir: 'auto', textContent: title || (url ?? '') })),
    )
  }

  private _showLayerChooser(): void {
    const { map, appConfig, nls } = this
    const { layerSelector: selectorTexts } = nls
    const chooser = new LayerChooser({
      map,
      appConfig,
      nls: {
        ...selectorTexts,
        relatedLabel: selectorTexts.selectRelatedPointLayerLabel,
        relatedHint: selectorTexts.selectRelatedPointLayerHintText,
        nothingRelated: selectorTexts.polygonLayerNotHavingRelatedLayer,
        ok: selectorTexts.okButton,
        cancel: selectorTexts.cancelButton,
      },
    })
    this.dialog = chooser.openDialog({
      title: nls.layerSetting.selectLayersLabel,
      width: 830,
      onOk: () => {
        const pair = chooser.getLayerDetails()
        if (!pair) return
        this._setLayerInfos(pair)
        chooser.popup?.close()
      },
    })
  }
}
