import { usualRouteService } from 'corvane/controls/directions/options'
import request from 'corvane/request'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type { ChosenItem } from 'kesto/controls/_BasicServiceBrowser'
import type SourcePicker from 'kesto/controls/_SourcePicker'
import GpSource from 'kesto/controls/GpSource'
import Message from 'kesto/controls/Message'
import NetworkServiceChooser from 'kesto/controls/NetworkServiceChooser'
import Popup from 'kesto/controls/Popup'
import SymbolField from 'kesto/controls/SymbolField'
import TabContainer3 from 'kesto/controls/TabContainer3'
import { layerDetails } from 'kesto/places/layerDetails'
import portalServices, { type PortalServices } from 'kesto/portalServices'
import routeLayerAt from 'kesto/routeLayerAt'
import SettingForm from 'kesto/SettingForm'
import make from 'toolkit/make'
import allowsRouting from '../allowsRouting'
import usual from '../config.json'
import type DistrictLookupConfig from '../DistrictLookupConfig'
import type { DistrictLayerInfo, SymbolKey } from '../DistrictLookupConfig'
import LayerChooser, { type LayerPair } from './LayerChooser'
import type texts from './nls/strings.json'

/** Milliseconds that a task has to tell the travel modes. */
const patience = 15_000

export default class Setting extends SettingForm<DistrictLookupConfig, typeof texts> {
  static override baseClass = 'kesto-widget-districtlookup-setting'

  routeService = this.bound('routeService', this.address('routeServiceURLNode', 'routeServiceUrl'))
  travelModeService = this.bound(
    'travelModeService',
    this.address('travelModeServiceURLNode', 'travelModeServiceUrl'),
  )
  private layers: Partial<LayerPair> = {}
  private dialog: Popup | null = null

  override postCreate(): void {
    super.postCreate()
    const { nls, map } = this
    const tabs = [
      { title: nls.layerSetting.layerSettingTabTitle, content: this.attached('searchTabNode') },
      { title: nls.routeSetting.routeSettingTabTitle, content: this.attached('directionTabNode') },
    ]
    this.own(new TabContainer3({ tabs }, this.attached('tabDiv'))).startup()
    this.attached(allowsRouting(map) ? 'routeSettingsNode' : 'routingDisabledMsg').hidden = false
    this.bindLayer('precinctLayerInfo')
    this.bindLayer('pollingPlaceLayerInfo')
    this.bindSymbol('precinctSymbol', 'precinctSymbolNode')
    this.bindSymbol('routeSymbol', 'routeSymbolNode')
    this.bindSymbol('graphicLocationSymbol', 'pointSymbolNode')
    this.bound('directionLengthUnit', this.attached<HTMLSelectElement>('directionLengthUnitNode'), {
      show: (unit?: DistrictLookupConfig['directionLengthUnit']) => unit?.value,
      store: (value: string) => ({
        value,
        label: value === 'MILES' ? nls.units.miles : nls.units.kilometers,
      }),
    })
    this.listen(this.attached('setPrecinctLayerBtnNode'), 'click', () => this._showLayerChooser())
    this.listen(this.attached('onSetBtnClickNode'), 'click', () => this._showRouteChooser())
    this.listen(this.attached('travelModeSetBtnNode'), 'click', () => this._showGPServiceChooser())
    this.own({ remove: () => this.dialog?.close() })
  }

  /** False, and the user has been told why, without both layers. */
  override getConfig(): DistrictLookupConfig | false {
    const { errorInSelectingPolygonLayer, errorInSelectingRelatedLayer } = this.nls.layerSelector
    const { precinctLayerInfo, pollingPlaceLayerInfo } = this.layers
    if (!this.isFilled || (precinctLayerInfo && pollingPlaceLayerInfo)) return super.getConfig()
    new Message({ message: precinctLayerInfo ? errorInSelectingRelatedLayer : errorInSelectingPolygonLayer })
    return false
  }

  /** The web map knows best what its layers are called; the portal, which services there are. */
  protected override complete(config: DistrictLookupConfig) {
    const { precinctLayerInfo, pollingPlaceLayerInfo, routeService, travelModeService } = config
    const whole = {
      ...config,
      ...(precinctLayerInfo && { precinctLayerInfo: this.refreshed(precinctLayerInfo) }),
      ...(pollingPlaceLayerInfo && { pollingPlaceLayerInfo: this.refreshed(pollingPlaceLayerInfo) }),
    }
    if (routeService && travelModeService) return whole
    return async (): Promise<DistrictLookupConfig> => {
      const { route, travelModes } = await portalServices(this.appConfig.portalUrl).catch(
        (error): PortalServices => {
          console.error(error)
          return {}
        },
      )
      return {
        ...whole,
        routeService: routeService || (route ? await routeLayerAt(route) : usualRouteService()),
        travelModeService: travelModeService || travelModes || '',
      }
    }
  }

  private refreshed<Info extends DistrictLayerInfo>(info: Info): Info {
    const { renderer: _, ...details } = layerDetails(this.map, info.baseURL, info.layerId)
    return { ...info, ...details }
  }

  private address(place: string, text: 'routeServiceUrl' | 'travelModeServiceUrl') {
    return this.textBox(place, '', { label: this.nls.routeSetting[text], trim: true })
  }

  private bindLayer(key: keyof LayerPair): void {
    this.bound(key, {
      getValue: () => this.layers[key],
      setValue: (info: LayerPair[typeof key] | undefined) =>
        this._setLayerInfos({ ...this.layers, [key]: info }),
    })
  }

  /** Stored only where somebody chose one. */
  private bindSymbol(key: SymbolKey, place: string): void {
    this.bound(
      `symbols.${key}`,
      this.own(new SymbolField(fromJson(usual.symbols[key]), this.attached(place))),
      {
        store: (symbol: SymbolJSON | null) => symbol ?? undefined,
      },
    )
  }

  private _setLayerInfos(layers: Partial<LayerPair>): void {
    this.layers = layers
    const { precinctLayerInfo, pollingPlaceLayerInfo } = layers
    const shown = [precinctLayerInfo, pollingPlaceLayerInfo].filter((info) => !!info)
    this.attached('layerListNode').replaceChildren(
      ...shown.map(({ title, url }) => make('li', '', { textContent: title || (url ?? '') })),
    )
  }

  // Choosers

  private _showLayerChooser(): void {
    const { map, appConfig, nls } = this
    const { layerSelector: words } = nls
    const chooser = new LayerChooser({
      ...{ map, appConfig },
      nls: {
        ...words,
        ...{
          relatedLabel: words.selectRelatedPointLayerLabel,
          relatedHint: words.selectRelatedPointLayerHintText,
        },
        ...{ nothingRelated: words.polygonLayerNotHavingRelatedLayer },
        ...{ ok: words.okButton, cancel: words.cancelButton },
      },
    })
    this.dialog = chooser.openDialog({
      ...{ title: nls.layerSetting.selectLayersLabel, width: 830 },
      onOk: () => {
        const pair = chooser.getLayerDetails()
        if (!pair) return
        this._setLayerInfos(pair)
        chooser.popup?.close()
      },
    })
  }

  private _showRouteChooser(): void {
    const chooser = new NetworkServiceChooser({ portalUrl: this.appConfig.portalUrl ?? '' })
    this.choose(this.nls.routeSetting.routeServiceUrl, chooser, (url) => {
      if (url) this.routeService.value = url
      return !!url
    })
  }

  private _showGPServiceChooser(): void {
    const { travelModeServiceUrl, invalidTravelmodeServiceUrl } = this.nls.routeSetting
    const chooser = new GpSource({ portalUrl: this.appConfig.portalUrl })
    this.choose(travelModeServiceUrl, chooser, async (url) => {
      const isRight = !!url && (await tellsTravelModes(url))
      if (chooser.destroyed) return false
      if (isRight) this.travelModeService.value = url
      else new Message({ message: invalidTravelmodeServiceUrl })
      return isRight
    })
  }

  /** The dialog stays open until something is taken. */
  private choose(
    titleLabel: string,
    chooser: SourcePicker<ChosenItem>,
    take: (url?: string) => boolean | Promise<boolean>,
  ): void {
    const popup = new Popup({ titleLabel, content: chooser, width: 830, height: 560 })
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
    const { results } = await request<{ results?: { paramName?: string }[] }>({
      ...{ url: `${url}/execute`, content: { f: 'json' }, handleAs: 'json', timeout: patience },
    })
    return !!results?.some(({ paramName }) => paramName === 'supportedTravelModes')
  } catch (error) {
    console.error(error)
    return false
  }
}
