import type Handle from 'toolkit/Handle'
import make from 'toolkit/make'
import type Geometry from '../../../geometry/Geometry'
import { simplify } from '../../../geometry/geometryEngine'
import Polygon from '../../../geometry/Polygon'
import Polyline from '../../../geometry/Polyline'
import Graphic, { type Attributes } from '../../../graphic'
import { substitute } from '../../../lang'
import type FeatureLayer from '../../../layers/FeatureLayer'
import FeatureTemplate from '../../../layers/FeatureTemplate'
import tellOnMap from '../../../map/tellOnMap'
import tellWhile from '../../../map/tellWhile'
import jsapi from '../../../nls/jsapi'
import UniqueValueRenderer from '../../../renderers/UniqueValueRenderer'
import type KeptFile from '../../../unsaved/KeptFile'
import keepWork from '../../../unsaved/keepWork'
import { addressOf } from '../../../unsaved/keptLayer'
import offerAgain from '../../../unsaved/offerAgain'
import type Editor from '../Editor'
import type EditorSettings from '../EditorSettings'
import { type KeptEdit, recordOf } from '../saving/keptEdits'
import type LayerEdit from '../saving/LayerEdit'
import PendingEdit from '../saving/PendingEdit'
import type { SelectedTemplate } from '../TemplatePicker'

const texts = jsapi.widgets.editor.saving

/** Draws features by their templates, and has them saved. */
export default class NewFeatures {
  /** How the present one is drawn: the template's tool, or one that was chosen instead. */
  drawingTool: string | null = null
  /** Drawn for a layer that can only be added to: it is saved when its values are filled in. */
  unsaved: { graphic: Graphic; layer: FeatureLayer; files: KeptFile[]; kept: Handle } | null = null
  #drawEnd: Handle | null = null

  constructor(
    private editor: Editor,
    private settings: EditorSettings,
  ) {}

  /** Whether one is being drawn. */
  get isBusy(): boolean {
    return !!this.#drawEnd
  }

  begin(selected: SelectedTemplate): void {
    const { settings, editor } = this
    const { featureLayer: layer, template } = selected
    if (!layer) return
    this.end()
    this.drawingTool = template?.drawingTool ?? null
    this.#drawEnd = settings.drawToolbar.on('draw-end', ({ geometry }) => {
      const isBetween = this.drawingTool === FeatureTemplate.TOOL_AUTO_COMPLETE_POLYGON
      // Whatever is begun next isn't disturbed by the saving of this one.
      editor.templatePicker.clearSelection()
      void this.#take(geometry, selected, layer, isBetween)
    })
    const tool = editor._toDrawTool(this.drawingTool, layer)
    if (editor.drawingToolbar) editor.drawingToolbar.activateEditing(tool, layer)
    else settings.drawToolbar.activate(tool)
  }

  end(): void {
    this.#drawEnd?.remove()
    this.#drawEnd = null
    this.drawingTool = null
    this.settings.drawToolbar.deactivate()
  }

  async #take(
    geometry: Geometry,
    selected: SelectedTemplate,
    layer: FeatureLayer,
    isBetween: boolean,
  ): Promise<void> {
    const { map, createOnlyLayer } = this.settings
    const sound = geometry instanceof Polygon ? soundOf(geometry) : geometry
    let shapes = sound ? [sound] : []
    if (isBetween && sound instanceof Polygon) {
      try {
        shapes = await tellWhile(map, texts.NLS_working, this.#fit(sound, layer))
      } catch (error) {
        const text = substitute({ reason: (error as Error).message }, texts.NLS_notCompleted)
        offerAgain(map, text, [sound], () => void this.#take(sound, selected, layer, true))
        return
      }
    }
    const attributes = valuesOf(selected)
    const graphics = shapes.map((shape) => new Graphic(shape, null, structuredClone(attributes)))
    const [first] = graphics
    if (!first) tellOnMap(map, texts.NLS_nothingLeft)
    else if (createOnlyLayer[layer.id]) this.#ask(first, layer)
    else await this.#save(graphics, layer)
  }

  async #save(adds: Graphic[], layer: FeatureLayer, more: LayerEdit = {}): Promise<void> {
    const saved = await this.editor._applyEdits([{ layer, adds, ...more }])
    if (saved.length && (layer.renderer?.type as string) === 'heatmap') layer.refresh()
  }

  /** Its values are filled in, or its editor goes: now it is saved. */
  saveUnsaved(): void {
    const { unsaved, editor } = this
    if (!unsaved) return
    const { graphic, layer } = unsaved
    const { attributeInspector: inspector } = editor
    inspector.commit()
    const isUnready = !inspector.isValid()
    const files = this.#endUnsaved()
    const putRight = () => {
      if (editor.destroyed) return false
      editor._clearSelection()
      this.#ask(graphic, layer, files)
      return true
    }
    void this.#save([graphic], layer, { files: [...files], isUnready, putRight })
  }

  /** Its values can't be changed once it is saved, so they come first. */
  #ask(graphic: Graphic, layer: FeatureLayer, files: KeptFile[] = []): void {
    const { editor, settings } = this
    const edit = new PendingEdit({ layer, adds: [graphic] })
    settings.map.graphics.add(graphic.setSymbol(layer.renderer?.getSymbol(graphic) ?? null))
    editor._showUnsaved(graphic, layer)
    const { attributeInspector: inspector } = editor
    const kept = keepWork<KeptEdit>({
      address: addressOf(layer),
      read() {
        const record = recordOf(edit)
        Object.assign(record?.adds[0]?.attributes ?? {}, inspector.entered.after)
        const all = [...files, ...inspector.attachmentEditor.files]
        return record && { ...record, files: all.map(({ key }) => key), isDraft: true }
      },
      letGo: () => this.#leaveUnsaved(),
    })
    this.unsaved = { graphic, layer, files, kept }
    this.#offerWayOut()
  }

  /** Closing the window saves it: that is said, and there is another way. */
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

  /** Hands over the files that were chosen for it. */
  #endUnsaved(): KeptFile[] {
    const { graphic, files, kept } = this.unsaved!
    this.unsaved = null
    kept.remove()
    this.settings.map.graphics.remove(graphic)
    graphic.setSymbol(null)
    return [...files, ...this.editor.attributeInspector.attachmentEditor.takeFiles()]
  }

  /** What of an area lies between those that are there already. */
  async #fit(area: Polygon, layer: FeatureLayer): Promise<Polygon[]> {
    const { rings: paths, spatialReference } = area
    const { features } = await layer.queryFeatures({ geometry: area })
    const around = features.flatMap(({ geometry }) => (geometry instanceof Polygon ? geometry : []))
    const outline = new Polyline({ paths, spatialReference: spatialReference.toJson() })
    if (!this.settings.geometryService) throw new Error(texts.NLS_noService)
    return this.settings.geometryService.autoComplete(around, [outline])
  }
}

/** What a new feature begins with: the values of its template, or that of the class of symbols that was chosen. */
function valuesOf({ template, symbolInfo, featureLayer }: SelectedTemplate): Attributes {
  const { renderer } = featureLayer!
  const field = renderer instanceof UniqueValueRenderer && renderer.attributeField
  const ofClass = typeof field === 'string' && symbolInfo?.value != null ? { [field]: symbolInfo.value } : {}
  return template?.prototype?.attributes ?? ofClass
}

/** Null for an area that covers nothing. A sound one stays as it is, corner by corner. */
export function soundOf(polygon: Polygon): Polygon | null {
  const sound = simplify(polygon)
  const corners = ({ rings }: Polygon) => rings.flat().length
  return sound && corners(sound) === corners(polygon) ? polygon : sound
}
