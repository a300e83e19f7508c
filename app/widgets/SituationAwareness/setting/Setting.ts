import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { WebMapJSON } from 'corvane/orlune/webMap/WebMap'
import Message from 'kesto/controls/Message'
import findLayersOnMap, { getStoredNames, namesOf } from 'kesto/findLayersOnMap'
import type { LayerNames } from 'kesto/findStoredLayers'
import type IncidentConfig from 'kesto/incident/IncidentConfig'
import IncidentSetting from 'kesto/incident/setting/IncidentSetting'
import { advStatFormat } from 'kesto/incident/setting/tabFormats'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import defaults from '../config.json'
import type texts from './nls/strings.json'
import SaveOptions, { type SaveLayer } from './SaveOptions'

export default class Setting extends IncidentSetting<typeof texts> {
  protected override tabFormat = advStatFormat
  static override defaults = defaults
  saving = this.own(new SaveOptions({ nls: this.nls }, this.attached('moreNode')))

  override postCreate(): void {
    super.postCreate()
    const { saving } = this
    saving.postCreate()
    saving.on('allow-ok', (isComplete) => this.allowOk(isComplete))
    this.bound('saveEnabled', {
      getValue: () => saving.chk_save.getValue(),
      setValue: () => saving.show(this.config),
    })
    this.bound('csvAllFields', saving.chk_csv, { show: (isOn) => isOn === true || isOn === 'true' })
    this.bound('summaryDisplayEnabled', saving.chk_display)
  }

  /** Returns false if incidents are to be saved without a template, after telling the user why. */
  override getConfig(): IncidentConfig | false {
    if (this.isFilled && !this.saving.isComplete) {
      new Message({ text: this.nls.must_select_template })
      return false
    }
    const config = super.getConfig()
    return config && this.isFilled ? Object.assign(config, this.saving.getSaveSettings()) : config
  }

  protected override setLayers(infos: LayerInfo[]): void {
    const unsupported = infos.filter((info) => info.isLeaf() && info.getUrl()?.includes('ImageServer'))
    super.setLayers(infos.filter((info) => !unsupported.includes(info)))
    if (unsupported.length) {
      const urls = unsupported.map((info) => info.getUrl()).join(', ')
      this.attached('layerStatus').append(this.nls.layer_type_not_supported + urls)
    }
    const layers = this.layers.flatMap((info): SaveLayer[] => {
      const layer = info.layerObject as FeatureLayer
      return canStorePolygons(layer) ? [{ id: info.id, names: namesOf(info), layer }] : []
    })
    const { editLayer: id = '', editLayerNames } = this.config
    const names = getStoredNames(id, editLayerNames)
    const [found] = findLayersOnMap([names], this.layers, namesOf, this.map)
    // Keep the configured layer even if the map doesn't have it at the moment.
    let stored = layers.find((layer) => layer.id === found?.id)
    if (id && !found) {
      stored = { id, names: { ...this.namesInMap(id), ...names }, isMissing: found !== null }
      layers.push(stored)
    }
    this.saving.listLayers(layers, stored)
  }

  private namesInMap(id: string): LayerNames {
    const { operationalLayers = [] } = (this.map.itemInfo?.itemData ?? {}) as WebMapJSON
    const { title, url } = operationalLayers.find((layer) => layer.id === id) ?? {}
    return { title, url }
  }
}

function canStorePolygons({ geometryType, capabilities }: FeatureLayer): boolean {
  return geometryType === 'corvaneGeometryPolygon' && /Edit|Create/.test(capabilities ?? '')
}
