import type InfoTemplate from 'corvane/InfoTemplate'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type Layer from 'corvane/layers/layer'
import classOf from 'corvane/orlune/webMap/kinds'
import type LayerInfo from './LayerInfo'
import { findRelated, loaded, tableTypes } from './LayerInfo'
import LayerInfoForDefault from './LayerInfoForDefault'
import { popupTemplateOf } from './popups'
import type { Placeholder, SublayerSettings, SupportTableInfo } from './records'

/** A leaf in a map service; it gets a layer of its own only when somebody asks for one. */
export default abstract class LayerInfoForDefaultService extends LayerInfoForDefault {
  #placeholder = this.layerObject as Placeholder
  #loading?: Promise<Layer | null>

  protected get mapService() {
    return this.originOperLayer.mapService!
  }

  private get definition() {
    return this.mapService.layerInfo._getSublayerDefinition(this.mapService.subId)
  }

  override async getLayerType(): Promise<string | null> {
    return (await this.definition)?.type.replaceAll(' ', '') ?? null
  }

  /** All who ask wait for one layer; after a failure the next one tries again. */
  override getLayerObject(): Promise<Layer | null> {
    this.#loading ??= this.load().then(
      (layer) => {
        if (!layer) this.#loading = undefined
        return layer
      },
      (error) => {
        console.error(error)
        this.#loading = undefined
        return null
      },
    )
    return this.#loading
  }

  private async load(): Promise<Layer | null> {
    const definition = await this.definition
    if (!definition) return null
    const url = this.#placeholder.url!
    if (definition.type === 'Raster Layer') {
      const RasterLayer = await classOf('RasterLayer')
      this.layerObject = new RasterLayer(url, { id: this.id })
    } else
      this.layerObject = new FeatureLayer(url, { id: this.id, outFields: ['*'], resourceInfo: definition })
    const layer = await loaded(this.layerObject)
    if (!layer) this.layerObject = this.#placeholder
    return layer
  }

  override async getSupportTableInfo(): Promise<SupportTableInfo> {
    const info: SupportTableInfo = { isSupportedLayer: false, isSupportQuery: false, layerType: null }
    const definition = await this.definition
    if (!definition) return info
    info.layerType = definition.type.replaceAll(' ', '')
    info.isSupportedLayer = tableTypes.includes(info.layerType)
    info.isSupportQuery = (definition.capabilities ?? '').includes('Data')
    return info
  }

  private get setting(): SublayerSettings | undefined {
    const { layerInfo, subId } = this.mapService
    return layerInfo.originOperLayer.layers?.find((layer) => layer.id === subId)
  }

  override getPopupInfo(): object | null {
    return this.setting?.popupInfo ?? null
  }

  override getFilterOfWebmap(): string | null {
    return this.setting?.layerDefinition?.definitionExpression ?? null
  }

  /** The service's own templates, which decide what a click shows. */
  private get templates() {
    return (this.mapService.layerInfo.service.infoTemplates ??= {})
  }

  override _initControlPopup(): void {
    const { layerInfo, subId } = this.mapService
    this.controlPopupInfo = { enablePopup: !!layerInfo.service.infoTemplates?.[subId] }
  }

  override _afterSetInfoTemplates(): void {
    if (!this.controlPopupInfo.enablePopup) delete this.templates[this.mapService.subId]
  }

  override enablePopup(): void {
    this.controlPopupInfo.enablePopup = true
    const copy = this.mapService.layerInfo.controlPopupInfo.infoTemplates
    const own = copy?.[this.mapService.subId]
    if (own) this.templates[this.mapService.subId] = own
  }

  override disablePopup(): void {
    this.controlPopupInfo.enablePopup = false
    delete this.templates[this.mapService.subId]
  }

  override getInfoTemplate(): InfoTemplate | null {
    return (
      this.mapService.layerInfo.controlPopupInfo.infoTemplates?.[this.mapService.subId]?.infoTemplate ?? null
    )
  }

  override async loadInfoTemplate(): Promise<InfoTemplate | null> {
    const existing = this.getInfoTemplate()
    if (existing) return existing
    const definition = await this.definition
    if (!definition) return null
    const infoTemplate = popupTemplateOf(definition, this.title)
    const control = this.mapService.layerInfo.controlPopupInfo
    control.infoTemplates = {
      ...control.infoTemplates,
      [this.mapService.subId]: { infoTemplate, layerUrl: null },
    }
    return infoTemplate
  }

  override async getRelatedTableInfoArray(): Promise<LayerInfo[]> {
    const layer = (await this.getLayerObject()) as FeatureLayer | null
    if (!layer?.relationships?.length) return []
    const { default: LayerInfos } = await import('./LayerInfos')
    const model = await LayerInfos.getInstance(this.map, this.map.itemInfo)
    const siblings: LayerInfo[] = []
    this.mapService.layerInfo.traversal((info) => {
      siblings.push(info)
    })
    return findRelated(layer, [...model.getTableInfoArray(), ...siblings])
  }

  override async _initLegendsNode(node: HTMLElement): Promise<void> {
    const { layerInfo, subId } = this.mapService
    const [legends, { default: serviceRows }] = await Promise.all([
      layerInfo.getLegendInfo(),
      import('corvane/controls/legend/serviceRows'),
    ])
    const own = legends.find(({ layerId }) => layerId === subId)
    node.replaceChildren(...(own ? serviceRows(own, layerInfo.service) : []))
  }

  override _getShowLegendOfWebmap(): boolean {
    return this.mapService.layerInfo._getSublayerShowLegendOfWebmap(this.mapService.subId)
  }

  override _resetLayerObjectVisiblityBeforeInit(): void {}
  override _onVisibilityChanged(): void {}
  override _bindEvent(): void {}
}
