import { missingValue } from 'rules/drawing/classes'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import type Geometry from '../../../geometry/Geometry'
import { simplify } from '../../../geometry/geometryEngine'
import moveNextTo from '../../../geometry/moveNextTo'
import Polygon from '../../../geometry/Polygon'
import Polyline from '../../../geometry/Polyline'
import Graphic, { type Attributes } from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import FeatureTemplate from '../../../layers/FeatureTemplate'
import type Field from '../../../layers/Field'
import type CorvaneMap from '../../../map'
import showMapNotice from '../../../map/showMapNotice'
import showNoticeWhile from '../../../map/showNoticeWhile'
import jsapi from '../../../nls/jsapi'
import UniqueValueRenderer from '../../../renderers/UniqueValueRenderer'
import { serviceUrlOf } from '../../../unsaved/layerWork'
import offerRetry from '../../../unsaved/offerRetry'
import type StoredFile from '../../../unsaved/StoredFile'
import trackWork from '../../../unsaved/trackWork'
import { getCreateTool } from '../drawTools'
import type Editor from '../Editor'
import type EditorSettings from '../EditorSettings'
import type LayerEdit from '../saving/LayerEdit'
import PendingEdit from '../saving/PendingEdit'
import { setAwaitedByUser } from '../saving/unattended'
import { toUnsavedEdit, type UnsavedEdit } from '../saving/unsavedEdits'
import type { SelectedTemplate } from '../TemplatePicker'

const texts = jsapi.widgets.editor.saving

/** The newest instance for each map. Drawings outlive their editor, so another one may have to ask for their values. */
const latestInstances = new WeakMap<CorvaneMap, NewFeatures>()

/** Draws new features from templates, and saves them. */
export default class NewFeatures {
  /** The current drawing tool: the template's own, or the one that the user selected instead. */
  drawingTool: string | null = null
  /** New features that are saved once the user has filled in the first one's values. The others get the same values. */
  unsaved: { graphics: Graphic[]; layer: FeatureLayer; files: StoredFile[]; trackedWork: Handle } | null =
    null
  #drawing: Handle | null = null

  constructor(
    private editor: Editor,
    private settings: EditorSettings,
  ) {
    latestInstances.set(settings.map, this)
  }

  get isDrawing(): boolean {
    return !!this.#drawing
  }

  begin(selected: SelectedTemplate): void {
    const { settings, editor } = this
    const { featureLayer: layer, template } = selected
    if (!layer) return
    this.end()
    this.drawingTool = template?.drawingTool ?? null
    const prepareAdding = (geometry: Geometry) => {
      const isAutoComplete = this.drawingTool === FeatureTemplate.TOOL_AUTO_COMPLETE_POLYGON
      return () => void this.#addFeatures(geometry, selected, layer, isAutoComplete)
    }
    this.#drawing = handles(
      settings.drawToolbar.on('draw-end', ({ geometry }) => {
        const addFeatures = prepareAdding(geometry)
        // End this drawing before it is saved, so that saving doesn't disturb what the user does next.
        editor.templatePicker.clearSelection()
        addFeatures()
      }),
      // An unfinished drawing stays on the map when the user switches to something else.
      settings.drawToolbar.on('leave', ({ geometry }) => {
        const text = substitute({ layer: layer.name, reason: '' }, texts.NLS_notAdded).trim()
        offerRetry(settings.map, text, [geometry], prepareAdding(geometry), undefined, true)
      }),
    )
    const { drawingToolbar } = editor
    if (drawingToolbar)
      drawingToolbar.activateEditing(getCreateTool(this.drawingTool, layer, settings.createOptions), layer)
    else settings.drawToolbar.activate(editor._toDrawTool(this.drawingTool, layer))
  }

  end(): void {
    this.settings.drawToolbar.deactivate()
    this.#drawing?.remove()
    this.#drawing = null
    this.drawingTool = null
  }

  async #addFeatures(
    geometry: Geometry,
    selected: SelectedTemplate,
    layer: FeatureLayer,
    isAutoComplete: boolean,
  ): Promise<void> {
    const { map } = this.settings
    // If the user has zoomed and the layer isn't visible anymore, they wouldn't see the new feature.
    if (layer.getMap() && !layer._isMapAtVisibleScale) {
      const reason = jsapi.widgets.templatePicker.outOfScale
      const text = substitute({ layer: layer.name, reason }, texts.NLS_notAdded)
      offerRetry(
        map,
        text,
        [geometry],
        () => void this.#addFeatures(geometry, selected, layer, isAutoComplete),
      )
      return
    }
    const validGeometry = geometry instanceof Polygon ? repairPolygon(geometry) : geometry
    let shapes = validGeometry ? [validGeometry] : []
    if (isAutoComplete && validGeometry instanceof Polygon) {
      try {
        shapes = await showNoticeWhile(map, texts.NLS_working, this.#autoComplete(validGeometry, layer))
      } catch (error) {
        const text = substitute({ reason: (error as Error).message }, texts.NLS_notCompleted)
        offerRetry(
          map,
          text,
          [validGeometry],
          () => void this.#addFeatures(validGeometry, selected, layer, true),
        )
        return
      }
    }
    const attributes = getInitialValues(selected)
    const graphics = shapes.map((shape) => new Graphic(shape, null, structuredClone(attributes)))
    if (!graphics.length) showMapNotice(map, texts.NLS_nothingLeft)
    else if (!this.#hasForm(layer) || !this.#needsInput(layer, attributes)) await this.#save(graphics, layer)
    else if (!this.#openForm(graphics, layer)) {
      const text = substitute({ layer: layer.name, reason: texts.NLS_openEditor }, texts.NLS_notAdded)
      const retry = () => void this.#addFeatures(geometry, selected, layer, isAutoComplete)
      offerRetry(map, text, [geometry], retry, undefined, true)
    }
  }

  #hasForm(layer: FeatureLayer): boolean {
    const { layerInfos } = this.settings
    return !layerInfos.find(({ featureLayer }) => featureLayer === layer)?.disableAttributeUpdate
  }

  /** Whether required values are missing, or values can't be changed once the feature is saved. */
  #needsInput(layer: FeatureLayer, attributes: Attributes): boolean {
    const isMissing = ({ name, nullable, editable, defaultValue }: Field) =>
      !nullable && editable && (attributes[name] === undefined ? defaultValue : attributes[name]) == null
    return !!this.settings.createOnlyLayer[layer.id] || layer.fields.some(isMissing)
  }

  async #save(
    adds: Graphic[],
    layer: FeatureLayer,
    { files = [], hasInvalidInput }: Pick<LayerEdit, 'files' | 'hasInvalidInput'> = {},
  ): Promise<void> {
    const reopenForm = () => {
      const editor = this.#openForm(adds, layer, files)
      editor?.attributeInspector.validate()
      return !!editor
    }
    const saved = await this.editor._applyEdits([
      { layer, adds, files: [...files], hasInvalidInput, reopenForm },
    ])
    if (saved.length && (layer.renderer?.type as string) === 'heatmap') layer.refresh()
  }

  /** Saves the new features after the user has closed their form or the editor. */
  saveUnsaved(): void {
    const { unsaved, editor } = this
    if (!unsaved) return
    const { graphics, layer } = unsaved
    const { attributeInspector: inspector } = editor
    inspector.commit()
    const hasInvalidInput = !inspector.isValid()
    const files = this.#removeUnsaved()
    const [first, ...others] = graphics
    for (const graphic of others) graphic.attributes = structuredClone(first!.attributes)
    // The user has already filled in the form, so don't open the features again once they are saved.
    setAwaitedByUser(graphics, false)
    void this.#save(graphics, layer, { files, hasInvalidInput })
  }

  /** Opens the form for a new feature's values. Returns the editor that shows it, or null if none can. */
  #openForm(graphics: Graphic[], layer: FeatureLayer, files?: StoredFile[]): Editor | null {
    const { map } = this.settings
    // While another tool is in use, the map doesn't show the editor's window.
    const canShowForm = ({ editor, settings }: NewFeatures) =>
      !editor.destroyed && map.infoWindow === settings.infoWindow && settings.layers.includes(layer)
    const instance = [this, latestInstances.get(map)!].find(
      (candidate) => canShowForm(candidate) && candidate.#hasForm(layer),
    )
    if (!instance) return null
    // The window may show another feature.
    instance.editor._clearSelection()
    instance.#showForm(graphics, layer, files)
    return instance.editor
  }

  /** Asks for values before saving, because some are required, or none can be changed later. */
  #showForm(graphics: Graphic[], layer: FeatureLayer, files: StoredFile[] = []): void {
    const { editor, settings } = this
    const edit = new PendingEdit({ layer, adds: graphics })
    for (const graphic of graphics)
      settings.map.graphics.add(graphic.setSymbol(layer.renderer?.getSymbol(graphic) ?? null))
    editor._showUnsaved(graphics[0]!, layer)
    const { attributeInspector: inspector } = editor
    const trackedWork = trackWork<UnsavedEdit>({
      address: serviceUrlOf(layer),
      read() {
        const record = toUnsavedEdit(edit)
        for (const { attributes } of record?.adds ?? [])
          Object.assign(attributes!, inspector.enteredValues.after)
        const allFiles = [...files, ...inspector.attachmentEditor.files]
        return record && { ...record, files: allFiles.map(({ key }) => key), isDraft: true }
      },
      release: () => this.#closeForm(),
    })
    this.unsaved = { graphics, layer, files, trackedWork }
    editor.drawingToolbar?._updateUI()
    this.#addDiscardButton()
  }

  /** Explains that closing the window saves the feature, and adds a button to discard it. */
  #addDiscardButton(): void {
    const { editor } = this
    const { deleteBtn, domNode } = editor.attributeInspector
    const onclick = () => {
      for (const file of this.#closeForm()) void file.delete()
    }
    const type = 'button'
    const textContent = texts.NLS_discard
    deleteBtn.domNode.after(make('button', 'atiButton', { type, textContent, onclick }))
    domNode.before(make('p', 'corvaneEditorNote', { textContent: texts.NLS_savedOnClose }))
  }

  #closeForm(): StoredFile[] {
    const files = this.#removeUnsaved()
    this.editor._hideAttributeInspector()
    return files
  }

  /** Removes the unsaved features from the map, and returns the files that were selected for them. */
  #removeUnsaved(): StoredFile[] {
    const { graphics, files, trackedWork } = this.unsaved!
    this.unsaved = null
    this.editor.drawingToolbar?._updateUI()
    trackedWork.remove()
    this.settings.map.graphics.removeAll(graphics)
    for (const graphic of graphics) graphic.setSymbol(null)
    return [...files, ...this.editor.attributeInspector.attachmentEditor.takeFiles()]
  }

  /** The parts of a drawn area that fit between the existing areas. */
  async #autoComplete(area: Polygon, layer: FeatureLayer): Promise<Polygon[]> {
    const { rings: paths, spatialReference } = area
    const { features } = await layer.queryFeatures({ geometry: area })
    const neighbors = features.flatMap(({ geometry }) =>
      geometry instanceof Polygon ? moveNextTo(geometry, area) : [],
    )
    const outline = new Polyline({ paths, spatialReference: spatialReference.toJson() })
    if (!this.settings.geometryService) throw new Error(texts.NLS_noService)
    return this.settings.geometryService.autoComplete(neighbors, [outline])
  }
}

/** The initial values of a new feature: those of its template, or the value of the selected class. */
function getInitialValues({ template, symbolInfo, featureLayer }: SelectedTemplate): Attributes {
  const { renderer } = featureLayer!
  const { value } = symbolInfo ?? {}
  // Classes by several fields have no single value to use.
  const field =
    renderer instanceof UniqueValueRenderer && !renderer.attributeField2 && renderer.attributeField
  const classValue =
    typeof field === 'string' && value != null ? { [field]: value === missingValue ? null : value } : {}
  return template?.prototype?.attributes ?? classValue
}

/** Repairs a polygon. A valid one is returned unchanged, and one without any area becomes null. */
export function repairPolygon(polygon: Polygon): Polygon | null {
  const repaired = simplify(polygon)
  // Sides include their direction, because services use it to recognize holes.
  const getSides = ({ rings }: Polygon) =>
    rings.flatMap((ring) => ring.slice(1).map(([x, y], index) => `${ring[index]!.slice(0, 2)} ${x},${y}`))
  const originalSides = getSides(polygon)
  const sideSet = new Set(originalSides)
  const isUnchanged =
    repaired &&
    getSides(repaired).length === originalSides.length &&
    getSides(repaired).every((side) => sideSet.has(side))
  return isUnchanged ? polygon : repaired
}
