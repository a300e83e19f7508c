import FeatureLayer from 'corvane/layers/FeatureLayer'
import FeatureSet from 'corvane/tasks/FeatureSet'
import FeaturelayerChooserFromMap from 'kesto/controls/FeaturelayerChooserFromMap'
import type { LayerChooserOptions } from 'kesto/controls/LayerChooserFromMap'
import readAll from 'kesto/export/readAll'
import { silentMonitor } from 'kesto/export/runExport'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import { getTypeByGeometryType } from 'kesto/utils/fields'
import BaseEditor, { type EditorArguments } from '../BaseEditor'
import type { RecordSetDescription } from '../GPWidgetConfig'

const template = `
<div>
  <button type="button" class="kesto-input chosen" aria-expanded="false" data-attach-point="dropArrowNode">
    <bdi class="kesto-ellipsis" data-attach-point="layerNameNode"></bdi>
  </button>
  <div class="layers" hidden data-attach-point="layerChooseNode"></div>
</div>`

/** Provides all features of a layer that the user selects on the map. */
export default class SelectFeatureSetFromLayer extends BaseEditor {
  override editorName = 'SelectFeatureSetFromLayer'
  selectedLayer: FeatureLayer | null = null
  layerChooserFromMap: FeaturelayerChooserFromMap
  /** Whether slow layers or results of other tools were added to the map, or layers were removed. */
  #isStale = false

  constructor(args: EditorArguments) {
    super(args, { template, baseClass: 'kesto-gp-editor-sffl' })
    const { geometryType } = (this.param.defaultValue ?? {}) as RecordSetDescription
    const type = getTypeByGeometryType(geometryType ?? '')
    this.layerChooserFromMap = this.own(
      new FeaturelayerChooserFromMap({
        multiple: false,
        createMapResponse: this.map.webMapResponse as LayerChooserOptions['createMapResponse'],
        showLayerFromFeatureSet: true,
        types: type ? [type] : ['point', 'polyline', 'polygon'],
      }),
    ).placeAt(this.attached('layerChooseNode'))
    // The tool's own results are removed as soon as it runs again.
    const { map, widgetUID, config, layerChooserFromMap } = this
    const ownIds = (config?.outputParams ?? []).map(({ name }) => widgetUID + name)
    const { filter } = layerChooserFromMap
    layerChooserFromMap.filter = async (info) => !ownIds.includes(info.id) && filter(info)
    LayerInfos.getInstance(map, map.itemInfo).then(
      (model) =>
        this.own(
          model.on('layerInfosChanged', (info) => {
            if (info && !ownIds.includes(info.id)) this.#isStale = true
          }),
        ),
      (error) => console.error(error),
    )
    this.layerChooserFromMap.on('tree-click', () => this.#selectLayer())
    const button = this.attached('dropArrowNode')
    button.ariaLabel = this.label
    this.listen(button, 'click', () => this.#setOpen(button.ariaExpanded !== 'true'))
    this.listen(this.domNode, 'keydown', (event) => {
      if (event.key !== 'Escape' || button.ariaExpanded !== 'true') return
      event.stopPropagation()
      this.#setOpen(false)
      button.focus()
    })
  }

  override startup(): void {
    super.startup()
    this.layerChooserFromMap.startup()
  }

  override getValue(): FeatureLayer | null {
    return this.selectedLayer
  }

  override async getGPValue(signal = silentMonitor.signal): Promise<FeatureSet | null> {
    const { selectedLayer, map } = this
    if (!selectedLayer) return null
    // A task that runs again replaces its result with a new layer that has the same ID.
    const currentLayer = map.getLayer(selectedLayer.id)
    const layer = currentLayer instanceof FeatureLayer ? currentLayer : selectedLayer
    const timeExtent = layer._time
    if (!layer.hasService) {
      const { features } = await layer.queryFeatures({ timeExtent })
      return Object.assign(new FeatureSet(), { features })
    }
    const where = layer.getDefinitionExpression() || '1=1'
    const query = { where, timeExtent, returnGeometry: true, outSpatialReference: map.spatialReference }
    return readAll(layer.url!, query, { ...silentMonitor, signal })
  }

  #selectLayer(): void {
    const [item] = this.layerChooserFromMap.getSelectedItems()
    const layer = item?.layerInfo.layerObject
    if (!(layer instanceof FeatureLayer)) return
    this.selectedLayer = layer
    this.attached('layerNameNode').textContent = item!.name
    this.attached('dropArrowNode').ariaLabel = `${this.label}: ${item!.name}`
    this.#setOpen(false)
    this.attached('dropArrowNode').focus()
    this.emit('change')
  }

  #setOpen(isOpen: boolean): void {
    // Listing the layers again closes all branches and clears the selection, so only do this after a change.
    if (isOpen && this.#isStale) {
      this.#isStale = false
      this.layerChooserFromMap.listLayers()
    }
    this.attached('layerChooseNode').hidden = !isOpen
    this.attached('dropArrowNode').ariaExpanded = String(isOpen)
  }
}
