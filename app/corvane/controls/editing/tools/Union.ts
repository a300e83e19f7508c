import Graphic from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import readStored from '../../../layers/features/readStored'
import showMapNotice from '../../../map/showMapNotice'
import showNoticeWhile from '../../../map/showNoticeWhile'
import jsapi from '../../../nls/jsapi'
import { layerOf } from '../flows/Reshaping'
import { copyOf } from '../history/Change'
import type LayerEdit from '../saving/LayerEdit'
import removeDuplicates from '../selection/removeDuplicates'
import Util from '../Util'
import ButtonToolBase from './ButtonToolBase'
import findReshapableLayers from './findReshapableLayers'
import type { ToolOptions } from './ToolBase'

const texts = jsapi.widgets.editor.saving

/** Merges the selected areas of each layer into one. */
export default class Union extends ButtonToolBase {
  readonly declaredClass = 'corvane.controls.editing.tools.Union'
  #isBusy = false

  constructor(options: ToolOptions) {
    super({
      id: 'btnFeatureUnion',
      _enabledIcon: 'toolbarIcon unionIcon',
      _label: 'NLS_unionLbl',
      onClick: () => void this.#merge(),
      ...options,
    })
  }

  async #merge(): Promise<void> {
    const { settings, options } = this
    const { editor, map } = settings
    if (this.#isBusy) return
    const areaLayers = findReshapableLayers(settings).filter(
      ({ geometryType }) => geometryType === 'corvaneGeometryPolygon',
    )
    // If several layers show the same areas, merge them in the layer where most are selected.
    const countSelected = (layer: FeatureLayer) => layer.getSelectedFeatures().length
    const selected = removeDuplicates(
      Util.getSelection(areaLayers.toSorted((a, b) => countSelected(b) - countSelected(a))),
    )
    const getSelected = (layer: FeatureLayer) => selected.filter((feature) => layerOf(feature) === layer)
    const layers = areaLayers.filter((layer) => getSelected(layer).length > 1)
    if (!layers.length) {
      showMapNotice(map, texts.NLS_noMerge)
      return
    }
    this.#isBusy = true
    editor._activeTool = 'UNION'
    const merging = Promise.all(
      layers.map(async (layer) => {
        try {
          return await this.#mergeAreas(layer, getSelected(layer))
        } catch (error) {
          const reason = (error as Error).message
          showMapNotice(map, substitute({ layer: layer.name, reason }, texts.NLS_notMerged))
          return []
        }
      }),
    )
    const merged = (await showNoticeWhile(map, texts.NLS_working, merging)).flat()
    if (!merged.length) {
      this.#isBusy = false
      options.onFinished?.()
      return
    }
    options.onApplyEdits?.(merged, (saved) => {
      this.#isBusy = false
      if (saved.length) editor._clearSelection(false)
      options.onFinished?.()
    })
  }

  /** The last feature gets the combined shape of all, as they are stored now, and keeps its values. */
  async #mergeAreas(layer: FeatureLayer, selected: Graphic[]): Promise<LayerEdit[]> {
    const { geometryService } = this.settings
    if (!geometryService) throw new Error(texts.NLS_noService)
    const { objectIdField, hasService } = layer
    const idOf = ({ attributes }: Graphic) => attributes[objectIdField] as number
    const stored = await readStored(layer, { objectIds: selected.map(idOf) })
    // Update only the shapes. Deleting a feature with values that the user hasn't seen has to raise a question.
    const shapes = [...stored.values()].map(
      (current) => new Graphic(current.geometry, null, { [objectIdField]: idOf(current) }),
    )
    layer._updateSelected(shapes)
    const features = hasService ? selected.filter((feature) => stored.has(idOf(feature))) : selected
    // Someone else has deleted the others.
    if (features.length < 2) throw new Error('')
    const shape = await geometryService.union(features.map(({ geometry }) => geometry!))
    const last = features.at(-1)!
    const preUpdates = [copyOf(last)]
    return [{ layer, updates: [last.setGeometry(shape)], preUpdates, deletes: features.slice(0, -1) }]
  }
}
