import type Graphic from '../../../graphic'
import FeatureLayer from '../../../layers/FeatureLayer'
import type { MapPointerEvent } from '../../../map/events'
import sortNearestFirst from '../../../map/sortNearestFirst'
import type EditorSettings from '../EditorSettings'
import type SelectionHelper from '../SelectionHelper'
import type EditSaver from '../saving/EditSaver'
import { layerOf } from './Reshaping'

/** The minimum tolerance for touch, in pixels. */
const minTouchTolerance = 14

/**
 * Selects the features at a click. If the user clicks again before the response arrives, only the later click counts.
 */
export default class ClickSelector {
  constructor(
    private settings: EditorSettings,
    private helper: SelectionHelper,
    private saver: EditSaver,
  ) {}

  /**
   * Returns the feature that was hit, then the nearest ones, and areas last. Null if the selection has changed since.
   */
  async find({ mapPoint, graphic, pointerType }: MapPointerEvent): Promise<Graphic[] | null> {
    const { settings, helper } = this
    const { layers, singleSelectionTolerance } = settings
    // Ignore what other tools have drawn above the features, such as a search area or the marker of a selected row.
    // Drawings and results can be feature layers, too, but have no service.
    const source = graphic?.getLayer()
    const hit =
      source instanceof FeatureLayer && (source.hasService || layers.includes(source)) ? graphic : null
    const layer = hit && layerOf(hit)
    if (layer && !layers.includes(layer)) return []
    const mayBeOutdated = this.saver.trackSaving()
    const tolerance =
      pointerType === 'touch' ? Math.max(minTouchTolerance, singleSelectionTolerance) : undefined
    const { SELECTION_NEW, SELECTION_ADD } = FeatureLayer
    const selecting = helper.selectFeaturesByGeometry(layers, mapPoint, SELECTION_NEW, null, tolerance)
    const { changeId } = helper
    let found = await selecting
    if (changeId !== helper.changeId) return null
    // A large symbol or a text may extend beyond the tolerance around its location.
    if (hit && layer && !found.includes(hit) && !helper.failedLayers.includes(layer)) {
      const objectIds = [hit.attributes[layer.objectIdField] as number]
      found = [...found, ...(await helper.selectFeatures([layer], { objectIds }, SELECTION_ADD))]
      if (changeId !== helper.changeId) return null
    }
    if (mayBeOutdated()) void this.saver.enqueue(() => this.#reload(found))
    // Layers return features in drawing order, so reverse them to start with the topmost.
    const lists = layers.map((queriedLayer) =>
      found.filter((feature) => layerOf(feature) === queriedLayer).reverse(),
    )
    // Put areas last, because they would hide the features on top of them.
    const isArea = ({ geometry }: Graphic) => Number(geometry?.type === 'polygon')
    found = sortNearestFirst(lists, mapPoint, settings.map.getResolution()).sort(
      (a, b) => isArea(a) - isArea(b),
    )
    const first =
      pointerType === 'touch' && hit && isArea(hit) ? (this.#findFeatureAbove(hit, found) ?? hit) : hit
    return first && found.includes(first) ? [first, ...found.filter((feature) => feature !== first)] : found
  }

  /** The first point or line that is drawn above an area. A touch close to it selects it instead of the area. */
  #findFeatureAbove(area: Graphic, found: Graphic[]): Graphic | undefined {
    const { graphicsLayerIds } = this.settings.map
    const getLayerIndex = (feature: Graphic) => graphicsLayerIds.indexOf(layerOf(feature)?.id ?? '')
    return found.find(
      (feature) => feature.geometry?.type !== 'polygon' && getLayerIndex(feature) > getLayerIndex(area),
    )
  }

  async #reload(features: Graphic[]): Promise<void> {
    for (const feature of features) {
      const layer = layerOf(feature)
      const objectIds = [feature.attributes[layer?.objectIdField ?? ''] as number]
      if (layer?.isSelected(feature)) await layer.selectFeatures({ objectIds }, FeatureLayer.SELECTION_ADD)
    }
  }
}
