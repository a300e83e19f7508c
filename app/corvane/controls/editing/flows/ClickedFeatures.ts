import type Graphic from '../../../graphic'
import FeatureLayer from '../../../layers/FeatureLayer'
import type { MapPointerEvent } from '../../../map/events'
import nearestFirst from '../../../map/nearestFirst'
import type EditorSettings from '../EditorSettings'
import type SelectionHelper from '../SelectionHelper'
import type EditSaver from '../saving/EditSaver'
import { layerOf } from './Reshaping'

/** The minimum tolerance for touch, in pixels. */
const fingerReach = 14

/**
 * Selects the features at a click. If the user clicks again before the response arrives, only the later click counts.
 */
export default class ClickedFeatures {
  constructor(
    private settings: EditorSettings,
    private helper: SelectionHelper,
    private saves: EditSaver,
  ) {}

  /**
   * Returns the feature that was hit, then the nearest ones, and areas last. Null if the selection has changed since.
   */
  async find({ mapPoint, graphic, pointerType }: MapPointerEvent): Promise<Graphic[] | null> {
    const { settings, helper } = this
    const { layers, singleSelectionTolerance } = settings
    const hit = graphic?.getLayer() ? graphic : null
    const layer = hit && layerOf(hit)
    if (layer && !layers.includes(layer)) return []
    const mayBeOld = this.saves.watch()
    const tolerance = pointerType === 'touch' ? Math.max(fingerReach, singleSelectionTolerance) : undefined
    const { SELECTION_NEW, SELECTION_ADD } = FeatureLayer
    const selecting = helper.selectFeaturesByGeometry(layers, mapPoint, SELECTION_NEW, null, tolerance)
    const { turn } = helper
    let found = await selecting
    if (turn !== helper.turn) return null
    // A large symbol or a text may extend beyond the tolerance around its location.
    if (hit && layer && !found.includes(hit) && !helper.silent.includes(layer)) {
      const objectIds = [hit.attributes[layer.objectIdField] as number]
      found = [...found, ...(await helper.selectFeatures([layer], { objectIds }, SELECTION_ADD))]
      if (turn !== helper.turn) return null
    }
    if (mayBeOld()) void this.saves.inTurn(() => this.#readAgain(found))
    // Layers return features in drawing order, so reverse them to start with the topmost.
    const lists = layers.map((one) => found.filter((feature) => layerOf(feature) === one).reverse())
    // Put areas last, because they would hide the features on top of them.
    const isArea = ({ geometry }: Graphic) => Number(geometry?.type === 'polygon')
    found = nearestFirst(lists, mapPoint, settings.map.getResolution()).sort((a, b) => isArea(a) - isArea(b))
    const first = pointerType === 'touch' && hit && isArea(hit) ? (this.#markAbove(hit, found) ?? hit) : hit
    return first && found.includes(first) ? [first, ...found.filter((feature) => feature !== first)] : found
  }

  /** The first point or line that is drawn above an area. A touch close to it selects it instead of the area. */
  #markAbove(area: Graphic, found: Graphic[]): Graphic | undefined {
    const { graphicsLayerIds } = this.settings.map
    const levelOf = (feature: Graphic) => graphicsLayerIds.indexOf(layerOf(feature)?.id ?? '')
    return found.find((feature) => feature.geometry?.type !== 'polygon' && levelOf(feature) > levelOf(area))
  }

  async #readAgain(features: Graphic[]): Promise<void> {
    for (const feature of features) {
      const layer = layerOf(feature)
      const objectIds = [feature.attributes[layer?.objectIdField ?? ''] as number]
      if (layer?.isSelected(feature)) await layer.selectFeatures({ objectIds }, FeatureLayer.SELECTION_ADD)
    }
  }
}
