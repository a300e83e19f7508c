import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import besideOf from '../../../geometry/besideOf'
import type Geometry from '../../../geometry/Geometry'
import { simplify } from '../../../geometry/geometryEngine'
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
import type KeptFile from '../../../unsaved/KeptFile'
import keepWork from '../../../unsaved/keepWork'
import { addressOf } from '../../../unsaved/keptLayer'
import offerRetry from '../../../unsaved/offerRetry'
import { createToolFor } from '../drawTools'
import type Editor from '../Editor'
import type EditorSettings from '../EditorSettings'
import { type KeptEdit, recordOf } from '../saving/keptEdits'
import type LayerEdit from '../saving/LayerEdit'
import PendingEdit from '../saving/PendingEdit'
import { attend } from '../saving/unattended'
import type { SelectedTemplate } from '../TemplatePicker'

const texts = jsapi.widgets.editor.saving

/** The newest instance for each map. Drawings outlive their editor, so another one may have to ask for their values. */
const latest = new WeakMap<CorvaneMap, NewFeatures>()

/** Draws new features from templates, and saves them. */
export default class NewFeatures {
  /** The current drawing tool: the template's own, or the one that the user selected instead. */
  drawingTool: string | null = null
  /** New features that are saved once the user has filled in the first one's values. The others get the same values. */
  unsaved: { graphics: Graphic[]; layer: FeatureLayer; files: KeptFile[]; kept: Handle } | null = null
  #drawing: Handle | null = null

  constructor(
    private editor: Editor,
    private settings: EditorSettings,
  ) {
    latest.set(settings.map, this)
  }

  /** Whether the user is drawing a feature. */
  get isBusy(): boolean {
    return !!this.#drawing
  }

  begin(selected: SelectedTemplate): void {
    const { settings, editor } = this
    const { featureLayer: layer, template } = selected
    if (!layer) return
    this.end()
    this.drawingTool = template?.drawingTool ?? null
    const taking = (geometry: Geometry) => {
      const isBetween = this.drawingTool === FeatureTemplate.TOOL_AUTO_COMPLETE_POLYGON
      return () => void this.#take(geometry, selected, layer, isBetween)
    }
    this.#drawing = handles(
      settings.drawToolbar.on('draw-end', ({ geometry }) => {
        const take = taking(geometry)
        // End this drawing before it is saved, so that saving doesn't disturb what the user does next.
        editor.templatePicker.clearSelection()
        take()
      }),
      // An unfinished drawing stays on the map when the user switches to something else.
      settings.drawToolbar.on('leave', ({ geometry }) => {
        const text = substitute({ layer: layer.name, reason: '' }, texts.NLS_notAdded).trim()
        offerRetry(settings.map, text, [geometry], taking(geometry), undefined, true)
      }),
    )
    const { drawingToolbar } = editor
    if (drawingToolbar)
      drawingToolbar.activateEditing(createToolFor(this.drawingTool, layer, settings.createOptions), layer)
    else settings.drawToolbar.activate(editor._toDrawTool(this.drawingTool, layer))
  }

  end(): void {
    this.settings.drawToolbar.deactivate()
    this.#drawing?.remove()
    this.#drawing = null
    this.drawingTool = null
  }

  async #take(
    geometry: Geometry,
    selected: SelectedTemplate,
    layer: FeatureLayer,
    isBetween: boolean,
  ): Promise<void> {
    const { map } = this.settings
    // If the user has zoomed and the layer isn't visible anymore, they wouldn't see the new feature.
    if (layer.getMap() && !layer._isMapAtVisibleScale) {
      const reason = jsapi.widgets.templatePicker.outOfScale
      const text = substitute({ layer: layer.name, reason }, texts.NLS_notAdded)
      offerRetry(map, text, [geometry], () => void this.#take(geometry, selected, layer, isBetween))
      return
    }
    const sound = geometry instanceof Polygon ? soundOf(geometry) : geometry
    let shapes = sound ? [sound] : []
    if (isBetween && sound instanceof Polygon) {
      try {
        shapes = await showNoticeWhile(map, texts.NLS_working, this.#fit(sound, layer))
      } catch (error) {
        const text = substitute({ reason: (error as Error).message }, texts.NLS_notCompleted)
        offerRetry(map, text, [sound], () => void this.#take(sound, selected, layer, true))
        return
      }
    }
    const attributes = valuesOf(selected)
    const graphics = shapes.map((shape) => new Graphic(shape, null, structuredClone(attributes)))
    if (!graphics.length) showMapNotice(map, texts.NLS_nothingLeft)
    else if (!this.#hasForm(layer) || !this.#lacksValues(layer, attributes)) await this.#save(graphics, layer)
    else if (!this.#askInOpenEditor(graphics, layer)) {
      const text = substitute({ layer: layer.name, reason: texts.NLS_openEditor }, texts.NLS_notAdded)
      const retry = () => void this.#take(geometry, selected, layer, isBetween)
      offerRetry(map, text, [geometry], retry, undefined, true)
    }
  }

  #hasForm(layer: FeatureLayer): boolean {
    const { layerInfos } = this.settings
    return !layerInfos.find(({ featureLayer }) => featureLayer === layer)?.disableAttributeUpdate
  }

  /** Whether required values are missing, or values can't be changed once the feature is saved. */
  #lacksValues(layer: FeatureLayer, attributes: Attributes): boolean {
    const isMissing = ({ name, nullable, editable, defaultValue }: Field) =>
      !nullable && editable && (attributes[name] === undefined ? defaultValue : attributes[name]) == null
    return !!this.settings.createOnlyLayer[layer.id] || layer.fields.some(isMissing)
  }

  async #save(
    adds: Graphic[],
    layer: FeatureLayer,
    { files = [], isUnready }: Pick<LayerEdit, 'files' | 'isUnready'> = {},
  ): Promise<void> {
    const putRight = () => {
      const editor = this.#askInOpenEditor(adds, layer, files)
      editor?.attributeInspector.validate()
      return !!editor
    }
    const saved = await this.editor._applyEdits([{ layer, adds, files: [...files], isUnready, putRight }])
    if (saved.length && (layer.renderer?.type as string) === 'heatmap') layer.refresh()
  }

  /** Saves the new features after the user has closed their form or the editor. */
  saveUnsaved(): void {
    const { unsaved, editor } = this
    if (!unsaved) return
    const { graphics, layer } = unsaved
    const { attributeInspector: inspector } = editor
    inspector.commit()
    const isUnready = !inspector.isValid()
    const files = this.#endUnsaved()
    const [first, ...others] = graphics
    for (const graphic of others) graphic.attributes = structuredClone(first!.attributes)
    // The user has already filled in the form, so don't open the features again once they are saved.
    attend(graphics, false)
    void this.#save(graphics, layer, { files, isUnready })
  }

  /** Opens the form for a new feature's values. Returns the editor that shows it, or null if none can. */
  #askInOpenEditor(graphics: Graphic[], layer: FeatureLayer, files?: KeptFile[]): Editor | null {
    const { map } = this.settings
    // While another tool is in use, the map doesn't show the editor's window.
    const canAsk = ({ editor, settings }: NewFeatures) =>
      !editor.destroyed && map.infoWindow === settings.infoWindow && settings.layers.includes(layer)
    const open = [this, latest.get(map)!].find((one) => canAsk(one) && one.#hasForm(layer))
    if (!open) return null
    // The window may show another feature.
    open.editor._clearSelection()
    open.#ask(graphics, layer, files)
    return open.editor
  }

  /** Asks for values before saving, because some are required, or none can be changed later. */
  #ask(graphics: Graphic[], layer: FeatureLayer, files: KeptFile[] = []): void {
    const { editor, settings } = this
    const edit = new PendingEdit({ layer, adds: graphics })
    for (const graphic of graphics)
      settings.map.graphics.add(graphic.setSymbol(layer.renderer?.getSymbol(graphic) ?? null))
    editor._showUnsaved(graphics[0]!, layer)
    const { attributeInspector: inspector } = editor
    const kept = keepWork<KeptEdit>({
      address: addressOf(layer),
      read() {
        const record = recordOf(edit)
        for (const { attributes } of record?.adds ?? []) Object.assign(attributes!, inspector.entered.after)
        const all = [...files, ...inspector.attachmentEditor.files]
        return record && { ...record, files: all.map(({ key }) => key), isDraft: true }
      },
      letGo: () => this.#leaveUnsaved(),
    })
    this.unsaved = { graphics, layer, files, kept }
    editor.drawingToolbar?._updateUI()
    this.#offerWayOut()
  }

  /** Explains that closing the window saves the feature, and adds a button to discard it. */
  #offerWayOut(): void {
    const { editor } = this
    const { deleteBtn, domNode } = editor.attributeInspector
    const onclick = () => {
      for (const file of this.#leaveUnsaved()) void file.forget()
    }
    const type = 'button'
    const textContent = texts.NLS_discard
    deleteBtn.domNode.after(make('button', 'atiButton', { type, textContent, onclick }))
    domNode.before(make('p', 'corvaneEditorNote', { textContent: texts.NLS_savedOnClose }))
  }

  #leaveUnsaved(): KeptFile[] {
    const files = this.#endUnsaved()
    this.editor._hideAttributeInspector()
    return files
  }

  /** Removes the unsaved features from the map, and returns the files that were selected for them. */
  #endUnsaved(): KeptFile[] {
    const { graphics, files, kept } = this.unsaved!
    this.unsaved = null
    this.editor.drawingToolbar?._updateUI()
    kept.remove()
    this.settings.map.graphics.removeAll(graphics)
    for (const graphic of graphics) graphic.setSymbol(null)
    return [...files, ...this.editor.attributeInspector.attachmentEditor.takeFiles()]
  }

  /** The parts of a drawn area that fit between the existing areas. */
  async #fit(area: Polygon, layer: FeatureLayer): Promise<Polygon[]> {
    const { rings: paths, spatialReference } = area
    const { features } = await layer.queryFeatures({ geometry: area })
    const around = features.flatMap(({ geometry }) =>
      geometry instanceof Polygon ? besideOf(geometry, area) : [],
    )
    const outline = new Polyline({ paths, spatialReference: spatialReference.toJson() })
    if (!this.settings.geometryService) throw new Error(texts.NLS_noService)
    return this.settings.geometryService.autoComplete(around, [outline])
  }
}

/** The initial values of a new feature: those of its template, or the value of the selected class. */
function valuesOf({ template, symbolInfo, featureLayer }: SelectedTemplate): Attributes {
  const { renderer } = featureLayer!
  const field = renderer instanceof UniqueValueRenderer && renderer.attributeField
  const ofClass = typeof field === 'string' && symbolInfo?.value != null ? { [field]: symbolInfo.value } : {}
  return template?.prototype?.attributes ?? ofClass
}

/** Repairs a polygon. A valid one is returned unchanged, and one without any area becomes null. */
export function soundOf(polygon: Polygon): Polygon | null {
  const sound = simplify(polygon)
  // Sides include their direction, because services use it to recognize holes.
  const sides = ({ rings }: Polygon) =>
    rings.flatMap((ring) => ring.slice(1).map(([x, y], index) => `${ring[index]!.slice(0, 2)} ${x},${y}`))
  const known = sides(polygon)
  const own = new Set(known)
  const isSame = sound && sides(sound).length === known.length && sides(sound).every((side) => own.has(side))
  return isSame ? polygon : sound
}
