import { getJsonType } from 'corvane/geometry/jsonUtils'
import { graphicsExtent } from 'corvane/graphicsUtils'
import InfoTemplate from 'corvane/InfoTemplate'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type { LayerDefinitionJSON } from 'corvane/layers/features/description'
import fieldText from 'corvane/layers/fieldText'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type Renderer from 'corvane/renderers/Renderer'
import SimpleRenderer from 'corvane/renderers/SimpleRenderer'
import type FeatureSet from 'corvane/tasks/FeatureSet'
import { hidePopupOf } from 'kesto/utils/popups'
import { escapeHTML } from 'toolkit/template'
import BaseResultRenderer, { type RendererArguments } from '../BaseResultRenderer'
import type { RecordSetDescription, ShownField } from '../GPWidgetConfig'
import LayerOrderUtil from '../LayerOrderUtil'
import defaultSymbol from './defaultSymbol'
import goToResults from './goToResults'

const template = `
<div>
  <span role="status" data-attach-point="labelNode">\${nls.drawnOnMap}</span>
  <button type="button" class="tool export" title="\${nls.exportOutput}" hidden data-attach-point="exportNode"></button>
  <button type="button" class="tool clear" title="\${nls.clear}" hidden data-attach-point="clearNode"></button>
</div>`

const symbolKeys: Record<string, keyof typeof defaultSymbol> = {
  corvaneGeometryPoint: 'pointSymbol',
  corvaneGeometryMultipoint: 'pointSymbol',
  corvaneGeometryPolyline: 'lineSymbol',
  corvaneGeometryPolygon: 'polygonSymbol',
  corvaneGeometryEnvelope: 'polygonSymbol',
}

/** Shows features as a layer of the map, in the configured order among the widget's layers. */
export default class FeatureSetRenderer extends BaseResultRenderer {
  #layer: GraphicsLayer | FeatureLayer | null = null
  #controller = this.own(new AbortController())

  constructor(args: RendererArguments & { value: FeatureSet }) {
    super(args, { template, baseClass: 'kesto-gp-renderer-draw-feature' })
    const { value } = args
    if (!value.features.length) {
      this.attached('labelNode').textContent = kestoNls.itemSelector.noItems
      return
    }
    const clearNode = this.attached('clearNode')
    clearNode.hidden = false
    this.listen(clearNode, 'click', () => this.clear())
    const { name } = this.param
    this.offerExport(this.attached('exportNode'), { type: 'FeatureSet', data: value, filename: name })
    this.#draw(value, args.keepsView)
    this.own({ remove: () => this.#removeLayer() })
  }

  clear(): void {
    this.#removeLayer()
    this.attached('exportNode').hidden = this.attached('clearNode').hidden = true
    this.attached('labelNode').textContent = this.nls.cleared
  }

  #draw(value: FeatureSet, keepsView = false): void {
    const { param, config, map, widgetUID } = this
    const { features } = value
    const layer = this.#makeLayer(value)
    this.#layer = layer
    param.popup ??= { enablePopup: true, title: '', fields: [] }
    if (param.popup.enablePopup) layer.setInfoTemplate(this.#popupFor(value))
    layer.fullExtent = graphicsExtent(features)?.expand(1.4) ?? null
    const { signal } = this.#controller
    void new LayerOrderUtil(config, map).addLayer(layer, param.name, widgetUID, signal)
    if (!keepsView && layer.fullExtent)
      goToResults(this, layer.fullExtent).catch((error) => console.error(error))
  }

  #makeLayer(value: FeatureSet): GraphicsLayer | FeatureLayer {
    const { param, config, widgetUID } = this
    const options = { id: widgetUID + param.name }
    const title = param.label || param.name
    const renderer = this.#rendererFor(value)
    if (!config.shareResults || config.useDynamicSchema) {
      const layer = Object.assign(new GraphicsLayer(options), { title })
      for (const feature of value.features) layer.add(feature)
      layer.setRenderer(renderer)
      return layer
    }
    const definition = param.defaultValue as (RecordSetDescription & LayerDefinitionJSON) | null | undefined
    if (!definition?.geometryType) {
      throw new Error(
        'Output parameter default value does not provide enough information to draw feature layer.',
      )
    }
    definition.name = param.name
    // Results can have more fields than the task describes.
    const described = definition.fields ?? []
    const isDescribed = (name: string) => described.some((field) => field.name === name)
    const fields = [...described, ...(value.fields ?? []).filter(({ name }) => !isDescribed(name))]
    // The layer uses the graphics themselves, not copies.
    const { features, spatialReference } = value as FeatureSet & { features: never[] }
    const layerDefinition = { ...definition, fields }
    const collection = { layerDefinition, featureSet: { features, spatialReference } }
    const layer = new FeatureLayer(collection, options)
    void whenLoaded(layer).then(() => layer.setRenderer(renderer))
    return Object.assign(layer, { title })
  }

  #rendererFor({ geometryType, features }: FeatureSet): Renderer | null {
    const configured = this.config.useDynamicSchema ? null : fromJson(this.param.renderer)
    if (configured) return configured
    const geometry = features.find((feature) => feature.geometry)?.geometry
    const type = geometryType ?? (geometry ? getJsonType(geometry) : '')
    return new SimpleRenderer(defaultSymbol[symbolKeys[type] ?? 'pointSymbol'])
  }

  /** A pop-up with a table of fields and values. */
  #popupFor(value: FeatureSet): InfoTemplate {
    const { title, fields } = this.param.popup!
    const configuredFields: ShownField[] | null =
      !this.config.useDynamicSchema && fields.length ? fields : value.fields
    return new InfoTemplate(title || '${Non-Exist-Field}', ({ attributes }) => {
      const visibleFields = configuredFields?.length
        ? configuredFields
        : Object.keys(attributes).map((name) => ({ name }) as ShownField)
      const rows = visibleFields.map(
        ({ name, alias }) => `<tr valign="top"><td class="attr-name">${escapeHTML(alias || name)}</td>
          <td class="attr-value">${escapeHTML(fieldText(attributes, name, value))}</td></tr>`,
      )
      return `<div class="geoprocessing-popup"><table class="geoprocessing-popup-table" cellspacing="0" cellpadding="0">
        ${rows.join('')}</table></div>`
    })
  }

  #removeLayer(): void {
    this.#controller.abort()
    if (this.#layer) hidePopupOf(this.map, this.#layer)
    this.#layer?.clear()
    if (this.#layer) this.map.removeLayer(this.#layer)
    this.#layer = null
  }
}
