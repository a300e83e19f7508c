import type InfoTemplate from 'corvane/InfoTemplate'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type Layer from 'corvane/layers/layer'
import loadLayerClass from 'corvane/orlune/webMap/loadLayerClass'
import shareRequest from 'toolkit/shareRequest'
import type LayerInfo from './LayerInfo'
import { whenLoaded } from './LayerInfo'
import LayerInfoForDefault from './LayerInfoForDefault'
import { popupTemplateOf } from './popups'
import type { Placeholder, SublayerSettings, SupportTableInfo } from './records'

/** A layer in a map service. Its layer object is created only on demand. */
export default abstract class LayerInfoForDefaultService extends LayerInfoForDefault {
  #placeholder = this.layerObject as Placeholder
  #load = shareRequest(() => this.load())

  protected get mapService() {
    return this.originOperLayer.mapService!
  }

  private get definition() {
    return this.mapService.layerInfo._getSublayerDefinition(this.mapService.subId)
  }

  override async getLayerType(): Promise<string | null> {
    return (await this.definition)?.type.replaceAll(' ', '') ?? null
  }

  override getLayerObject(): Promise<Layer | null> {
    return this.#load().catch((error) => {
      console.error(error)
      return null
    })
  }

  private async load(): Promise<Layer> {
    const definition = await this.definition
    if (!definition) throw new Error(`The layer "${this.title}" can't be read.`)
    const url = this.#placeholder.url!
    const { layerInfo, subId } = this.mapService
    if (definition.type === 'Raster Layer') {
      const RasterLayer = await loadLayerClass('RasterLayer')
      this.layerObject = new RasterLayer(url, { id: this.id })
    } else {
      const drawnBy = { service: layerInfo.service, id: subId }
      this.layerObject = new FeatureLayer(url, {
        id: this.id,
        outFields: ['*'],
        resourceInfo: definition,
        drawnBy,
      })
    }
    const layer = await whenLoaded(this.layerObject)
    if (layer) return layer
    this.layerObject = this.#placeholder
    throw new Error(`The layer "${this.title}" can't be read.`)
  }

  override async getSupportTableInfo(): Promise<SupportTableInfo> {
    const info: SupportTableInfo = { isSupportedLayer: false, isSupportQuery: false, layerType: null }
    const definition = await this.definition
    if (!definition) return info
    info.layerType = definition.type.replaceAll(' ', '')
    info.isSupportedLayer = ['FeatureLayer', 'Table'].includes(info.layerType)
    info.isSupportQuery = (definition.capabilities ?? '').includes('Data')
    return info
  }

  private get settings(): SublayerSettings | undefined {
    const { layerInfo, subId } = this.mapService
    return layerInfo.originOperLayer.layers?.find((layer) => layer.id === subId)
  }

  protected override get popupInfoOfWebMap(): object | null {
    return this.settings?.popupInfo ?? null
  }

  override getFilterOfWebmap(): string | null {
    return this.settings?.layerDefinition?.definitionExpression ?? null
  }

  /** The service's pop-up templates, which determine what a click shows. */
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
    const savedTemplates = this.mapService.layerInfo.controlPopupInfo.infoTemplates
    const template = savedTemplates?.[this.mapService.subId]
    if (template) this.templates[this.mapService.subId] = template
  }

  override disablePopup(): void {
    this.controlPopupInfo.enablePopup = false
    delete this.templates[this.mapService.subId]
  }

  private get cachedTemplate(): InfoTemplate | undefined {
    const { layerInfo, subId } = this.mapService
    return layerInfo.controlPopupInfo.infoTemplates?.[subId]?.infoTemplate
  }

  override getInfoTemplate(): InfoTemplate | null {
    return (this.controlPopupInfo.enablePopup && this.cachedTemplate) || null
  }

  override async loadInfoTemplate(): Promise<InfoTemplate | null> {
    if (this.cachedTemplate) return this.cachedTemplate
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

  protected override getRelationCandidates(): LayerInfo[] {
    return this.mapService.layerInfo.subtree
  }

  override async _initLegendsNode(node: HTMLElement): Promise<void> {
    const { layerInfo, subId } = this.mapService
    const [legends, { default: createServiceTables }] = await Promise.all([
      layerInfo.getLegendInfo(),
      import('corvane/controls/legend/createServiceTables'),
    ])
    const sublayerLegend = legends.find(({ layerId }) => layerId === subId)
    const legend = sublayerLegend?.legend?.filter(({ label }) => label !== '<all other values>')
    const tables = sublayerLegend ? createServiceTables({ ...sublayerLegend, legend }, layerInfo.service) : []
    for (const table of tables) addClassNames(table)
    node.replaceChildren(...tables)
  }

  override _getShowLegendOfWebmap(): boolean {
    return this.mapService.layerInfo._getSublayerShowLegendOfWebmap(this.mapService.subId)
  }

  override _resetLayerObjectVisiblityBeforeInit(): void {}
  override _onVisibilityChanged(): void {}
  override _bindEvent(): void {}
}

/** Adds the class names that themes use for a sublayer's legend. */
function addClassNames(table: HTMLTableElement): void {
  table.classList.add('legend-table')
  const names = {
    tr: 'legend-tr',
    '.corvaneLegendSymbol': 'legend-symbol-td',
    img: 'legend-symbol-image',
    '.corvaneLegendLabel': 'legend-label-td',
  }
  for (const [selector, name] of Object.entries(names))
    for (const part of table.querySelectorAll(selector)) part.classList.add(name)
}
