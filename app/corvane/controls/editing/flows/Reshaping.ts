import type Graphic from '../../../graphic'
import type FeatureLayer from '../../../layers/FeatureLayer'
import Highlight from '../../../map/Highlight'
import Edit from '../../../toolbars/edit'
import textSymbolOf from '../../../toolbars/edit/textSymbolOf'
import type EditorSettings from '../EditorSettings'

/** Lets users move and reshape one feature on the map, with the tools that fit it. */
export default class Reshaping {
  feature: Graphic | null = null
  /** Lines and areas can be scaled and rotated first. The next click switches to editing their vertices. */
  #resizesNext = true
  /** Whether the feature has a new shape that still has to be saved. */
  #isChanged = false
  /** Marks an edited point, which is hard to tell from the points around it. */
  #highlight: Highlight

  constructor(private settings: EditorSettings) {
    this.#highlight = new Highlight(settings.map)
    this.#highlight.setVisible(true)
  }

  /** Call this after the user has changed the feature with the edit toolbar. */
  handleChange(): void {
    this.#isChanged = this.settings.editToolbar.getCurrentState().isModified
    this.updateHighlight()
  }

  /** Returns the feature if it has to be saved, which is then up to the caller. */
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
    this.updateHighlight()
  }

  end(): void {
    this.feature = null
    this.updateHighlight()
    this.settings.editToolbar.deactivate()
  }

  /** Moves the highlight to the edited point, or hides it while the point is being dragged. */
  updateHighlight(isDragged = false): void {
    const isPoint = /point$/.test(this.feature?.geometry?.type ?? '')
    this.#highlight.moveTo(isPoint && !isDragged ? this.feature! : undefined)
  }

  destroy(): void {
    this.#highlight.remove()
  }

  activate(feature: Graphic): void {
    const { editToolbar, layerInfos, userIds } = this.settings
    const layer = layerOf(feature)
    const layerInfo = layerInfos.find(({ featureLayer }) => featureLayer === layer)
    const { canUpdate } = layer?.getEditCapabilities({ feature, userId: userIds[layer.id] }) ?? {}
    const tools = this.#getTools(feature, layer)
    // The page doesn't load M values, so a new shape would lose them.
    if (!canUpdate || layerInfo?.disableGeometryUpdate || !layer?.allowGeometryUpdates || layer.hasM) {
      editToolbar.deactivate()
      return
    }
    editToolbar.activate(tools, feature)
    if (!(tools & Edit.EDIT_TEXT)) return
    editToolbar._textEditor?._addTextBox(feature)
    editToolbar._textSymbolEditor?.hide()
  }

  #getTools(feature: Graphic, layer: FeatureLayer | null): number {
    // Points and multipoints can't be scaled.
    const isResizing = !/point$/i.test(layer?.geometryType ?? '') && (isNote(layer) || this.#resizesNext)
    // Services don't store text symbols: the text comes from the feature's values.
    const isText = !isResizing && !layer?.url && !!textSymbolOf(feature)
    this.#resizesNext = !isResizing && !isText
    if (isResizing) return Edit.MOVE | Edit.ROTATE | Edit.SCALE
    return isText ? Edit.MOVE | Edit.ROTATE | Edit.SCALE | Edit.EDIT_TEXT : Edit.MOVE | Edit.EDIT_VERTICES
  }
}

/** Map notes can only be moved, rotated, and scaled. */
function isNote(layer: FeatureLayer | null): boolean {
  return !!layer && !layer.url && layer.id.startsWith('mapNotes')
}

/** The editor's features are always in feature layers. */
export function layerOf(feature: Graphic): FeatureLayer | null {
  return feature.getLayer() as FeatureLayer | null
}
