import PopupTemplate from 'corvane/controls/PopupTemplate'
import Extent from 'corvane/geometry/Extent'
import type Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import goTo from 'corvane/map/goTo'
import readDescription from 'corvane/readDescription'
import request from 'corvane/request'
import FeatureSet from 'corvane/tasks/FeatureSet'
import offerExport from 'kesto/export/offerExport'
import type { DataSourceOptions } from 'kesto/exportUtils'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import portalUrlUtils from 'kesto/portalUrlUtils'
import portalUtils from 'kesto/portalUtils'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'

import type { ToolSetting } from './AnalysisConfig'
import type { CollectionResult, ItemResult, JobResult, OutputName, ServiceRecord } from './results'
import type Widget from './Widget'

const template = `
<div class="results" hidden>
  <p class="outputtip" data-attach-point="outputtip"></p>
  <ul class="output-section" data-attach-point="outputSection"></ul>
</div>`

/** Adds the results of a tool's jobs to the map, and lists them, with buttons to export them if that is allowed. */
export default class ResultList extends Control {
  /** The name under which the portal saves the running job's result. */
  output: OutputName | null = null
  #outputSection = this.attached('outputSection')

  constructor(
    private widget: Widget,
    private setting: ToolSetting,
  ) {
    super({ template })
  }

  get isEmpty(): boolean {
    return !this.#outputSection.childElementCount
  }

  /** If the extracted file has a name, says that it was saved in the portal. */
  _onExtracted(): void {
    if (this.output) this.#showMessage(this.widget.nls.outputSaveInPortal)
  }

  _onJobResultData({ paramName, value: rawValue }: JobResult): void {
    // If a tool didn't produce an output, services send nothing or an empty string.
    const value = Object(rawValue) as JobResult['value']
    const isFile = this.setting.controlID.includes('ExtractData')
    const { itemId, layerInfo, url } = value as Partial<ItemResult>
    const listItem = make('li', 'output-item')
    this.#outputSection.append(listItem)
    this.domNode.hidden = false
    const name = this.#nameOf(paramName, itemId)
    if (itemId) listItem.append(this.#createItemLink(itemId, name))
    else listItem.append(make('span', '', { textContent: name }))
    if (isFile) {
      if (url) listItem.append(createFileLink(url))
    } else if (itemId) this._fetchResultByItemId(name, itemId, layerInfo?.popupInfo ?? null, listItem)
    else if ('layerDefinition' in value) this.#showCollection(name, value, listItem)
  }

  #showMessage(text: string): void {
    this.domNode.hidden = false
    this.attached('outputtip').textContent = stripHTML(text)
  }

  #nameOf(paramName = 'output', itemId?: string): string {
    const { itemProperties, serviceProperties } = this.output ?? {}
    return (itemId && itemId === itemProperties?.itemId && serviceProperties?.name) || paramName
  }

  #createItemLink(itemId: string, name: string): HTMLElement {
    const href = portalUrlUtils.getItemDetailsPageUrl(this.widget.userPortalUrl, itemId)
    return make('a', '', { href, target: '_blank', rel: 'noopener', textContent: stripHTML(name) })
  }

  #showCollection(name: string, value: CollectionResult, listItem: HTMLElement): void {
    const data = new FeatureSet({ ...value.featureSet, fields: value.layerDefinition.fields })
    if (!data.features.length) {
      showNoResults(listItem)
      return
    }
    this.#showMessage(this.widget.nls.outputtip)
    const infoTemplate = createPopupTemplate(name, value.layerDefinition)
    const layer = new FeatureLayer(value as ConstructorParameters<typeof FeatureLayer>[0], { infoTemplate })
    layer.title = name
    this.widget.map.addLayer(layer)
    this.#goTo(data.features)
    this._createExportNode(listItem, { type: 'FeatureSet', filename: name, data })
  }

  /** Shows the layers and tables of the item's service on the map. */
  _fetchResultByItemId(name: string, itemId: string, popupInfo: object | null, listItem: HTMLElement): void {
    const { map, userPortalUrl } = this.widget
    const loadLayers = async (signal: AbortSignal) => {
      const item = await portalUtils.getPortal(userPortalUrl)!.getItemById(itemId)
      const url = String(item['url'])
      const service = await readDescription<ServiceRecord>(url, { signal })
      const layersAndTables = [service.layers ?? [], service.tables ?? []].flat()
      const haveRecords = await Promise.all(
        layersAndTables.map(({ id }) => hasRecords(`${url}/${id}`, signal)),
      )
      if (!haveRecords.includes(true)) return null
      const layerRecords = [...(service.layers ?? [])].reverse()
      const isOnlyLayer = layerRecords.length === 1
      const layers = layerRecords.map(async ({ id, name: layerName }) => {
        const title = isOnlyLayer ? name : layerName
        const layerPopupInfo = isOnlyLayer ? popupInfo : null
        const layer = await this._buildFeatureLayer(title, `${url}/${id}`, layerPopupInfo, itemId)
        return { id, title, layer: await whenLoaded(layer) }
      })
      return {
        url,
        service,
        layers: await Promise.all(layers),
        model: await LayerInfos.getInstance(map, map.itemInfo),
      }
    }
    void this.load(
      loadLayers,
      (result) => {
        if (!result) return showNoResults(listItem)
        const { url, service, layers, model } = result
        const isOnlyLayer = layers.length + (service.tables?.length ?? 0) === 1
        this.#showMessage(this.widget.nls.outputtip)
        for (const table of [...(service.tables ?? [])].reverse()) {
          const tableUrl = `${url}/${table.id}`
          model.addTable({ url: tableUrl, title: `${name} - ${table.name}`, options: { outFields: ['*'] } })
          this.#addExport(
            listItem,
            table.name,
            { type: 'table', filename: table.name, url: tableUrl },
            isOnlyLayer,
          )
        }
        for (const { title: filename, id, layer } of layers) {
          map.addLayer(layer)
          this.#addExport(
            listItem,
            filename,
            { type: 'FeatureSet', filename, url: `${url}/${id}` },
            isOnlyLayer,
          )
        }
        if (service.initialExtent) this.#goTo(new Extent(service.initialExtent))
      },
      listItem,
    )
  }

  /** Doesn't move the map if the user has closed the widget in the meantime. */
  #goTo(target: Extent | Graphic[]): void {
    const { map, state } = this.widget
    if (state !== 'closed') goTo(map, target).catch((error) => console.error(error))
  }

  async _buildFeatureLayer(
    name: string,
    url: string,
    popupInfo: object | null,
    itemId: string,
  ): Promise<FeatureLayer> {
    const popupTemplate = popupInfo
      ? new PopupTemplate({ ...popupInfo, title: escapeHTML(name) })
      : await readDescription<CollectionResult['layerDefinition']>(url).then(
          (definition) => createPopupTemplate(name, definition),
          () => null,
        )
    const options = popupTemplate && {
      mode: FeatureLayer.MODE_SNAPSHOT,
      infoTemplate: popupTemplate,
      outFields: ['*'],
    }
    const layer = new FeatureLayer(url, options ?? {})
    return Object.assign(layer, { title: name, _itemId: itemId })
  }

  /** Adds an export button next to the layer's name, or next to the result's name if there is only one layer. */
  #addExport(listItem: HTMLElement, name: string, source: DataSourceOptions, isOnlyLayer: boolean): void {
    if (!this.setting.allowToExport) return
    if (isOnlyLayer) {
      this._createExportNode(listItem, source)
      return
    }
    const container = make('div', 'output-layer')
    container.append(make('span', '', { textContent: stripHTML(name) }))
    listItem.append(container)
    this._createExportNode(container, source)
  }

  _createExportNode(container: HTMLElement, source: DataSourceOptions): void {
    if (!this.setting.allowToExport) return
    const title = substitute({ name: source.filename }, this.widget.nls.exportResult)
    const button = make('button', 'export-node', { type: 'button', title, ariaLabel: title })
    container.append(button)
    offerExport(this, button, source)
  }
}

/** Whether a layer has records. If the service can't count them, assumes that it does. */
async function hasRecords(url: string, signal: AbortSignal): Promise<boolean> {
  const content = { f: 'json', where: '1=1', returnCountOnly: true }
  try {
    const response = request<{ count?: number }>({ url: `${url}/query`, content, signal })
    return (await response).count !== 0
  } catch {
    return true
  }
}

function showNoResults(listItem: HTMLElement): void {
  listItem.append(make('p', 'nothing', { textContent: kestoNls.itemSelector.noItems }))
}

function createFileLink(href: string): HTMLElement {
  const textContent = kestoNls.layerInfosMenu.itemDownload
  return make('a', 'file', { href, download: '', target: '_blank', rel: 'noopener', textContent })
}

/** Creates a pop-up with all fields except the object ID. */
function createPopupTemplate(
  title: string,
  { fields, objectIdField }: CollectionResult['layerDefinition'],
): PopupTemplate {
  const visibleFields = fields.filter(({ name }) => name !== objectIdField)
  return new PopupTemplate({
    title: escapeHTML(title),
    fieldInfos: visibleFields.map(({ name: fieldName, alias }) => ({
      fieldName,
      visible: true,
      label: alias,
      isEditable: false,
    })),
  })
}
