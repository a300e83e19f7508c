import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import Highlight from '../../../map/Highlight'
import Edit from '../../../toolbars/edit'
import textSymbolOf from '../../../toolbars/edit/textSymbolOf'
import type EditorSettings from '../EditorSettings'

/** The feature that can be moved and reshaped on the map, and the tools that it has for that. */
export default class Reshaping {
  feature: Graphic | null = null
  /** A line or an area is scaled and turned first, and reshaped after a further click. */
  #resizesNext = true
  /** It has another shape that nobody has taken to save it. */
  #isChanged = false
  /** A point is hard to tell from those around it. */
  #ring: Highlight

  constructor(private settings: EditorSettings) {
    this.#ring = new Highlight(settings.map)
    this.#ring.setVisible(true)
  }

  /** The tools have ended something. */
  changed(): void {
    this.#isChanged = this.settings.editToolbar.getCurrentState().isModified
    this.mark()
  }

  /** The feature if it has to be saved; whoever takes it does that. */
  takeChanged(): Graphic | null {
    const feature = this.#isChanged ? this.feature : null
    this.#isChanged = false
    return feature
  }

  begin(feature: Graphic): void {
    this.feature = feature
    this.#resizesNext = true
    feature.getShape()?.moveToFront()
    this.activate(feature)
    this.mark()
  }

  end(): void {
    this.feature = null
    this.mark()
    this.settings.editToolbar.deactivate()
  }

  /** Rings points where they are now, unless one is being dragged. */
  mark(isDragged = false): void {
    const isOfPoints = /point$/.test(this.feature?.geometry?.type ?? '')
    this.#ring.moveTo(isOfPoints && !isDragged ? this.feature! : undefined)
  }

  destroy(): void {
    this.#ring.remove()
  }

  activate(feature: Graphic): void {
    const { editToolbar, layerInfos, userIds } = this.settings
    const layer = layerOf(feature)
    const entry = layerInfos.find(({ featureLayer }) => featureLayer === layer)
    const { canUpdate } = layer?.getEditCapabilities({ feature, userId: userIds[layer.id] }) ?? {}
    const tools = this.#toolsFor(feature, layer)
    // Measures would be lost: the page doesn't know them.
    if (!canUpdate || entry?.disableGeometryUpdate || !layer?.allowGeometryUpdates || layer.hasM) {
      editToolbar.deactivate()
      return
    }
    editToolbar.activate(tools, feature)
    if (!(tools & Edit.EDIT_TEXT)) return
    editToolbar._textEditor?._addTextBox(feature)
    editToolbar._textSymbolEditor?.hide()
  }

  #toolsFor(feature: Graphic, layer: FeatureLayer | null): number {
    // Points have no size, several of them neither.
    const resizes = !/point$/i.test(layer?.geometryType ?? '') && (isNote(layer) || this.#resizesNext)
    // A service keeps no text symbols: there the text is one of the feature's values.
    const isText = !resizes && !layer?.url && !!textSymbolOf(feature)
    this.#resizesNext = !resizes && !isText
    if (resizes) return Edit.MOVE | Edit.ROTATE | Edit.SCALE
    return isText ? Edit.MOVE | Edit.ROTATE | Edit.SCALE | Edit.EDIT_TEXT : Edit.MOVE | Edit.EDIT_VERTICES
  }
}

/** Map notes are only moved, turned and scaled. */
function isNote(layer: FeatureLayer | null): boolean {
  return !!layer && !layer.url && layer.id.startsWith('mapNotes')
}

/** Features of the editor lie in feature layers. */
export function layerOf(feature: Graphic): FeatureLayer | null {
  return feature.getLayer() as FeatureLayer | null
}
