import Editor, { type EditorSettings } from 'corvane/controls/editing/Editor'
import type { LayerInfo } from 'corvane/controls/editing/EditorSettings'
import TemplatePicker from 'corvane/controls/editing/TemplatePicker'
import Popup from 'corvane/controls/Popup'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type { MapPointerEvent } from 'corvane/map'
import takeClicks, { areClicksTaken, type Clicks } from 'corvane/map/takeClicks'
import jsapi from 'corvane/nls/jsapi'
import { copyKey } from 'corvane/SnappingManager'
import BaseWidget from 'kesto/BaseWidget'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import MapManager from 'kesto/MapManager'
import type { PopupEvent } from 'kesto/PopupActions/PopupAction'
import showMissingLayers from 'kesto/showMissingLayers'
import { after } from 'toolkit/aspect'
import changeTexts from 'toolkit/changeTexts'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import defaults from './config.json'
import type EditConfig from './EditConfig'
import FilterEditor from './FilterEditor'
import layersToEdit from './layersToEdit'
import type texts from './nls/strings.json'
import { missingEntries, nameOf } from './utils'

/** Milliseconds to wait, so that the code that opened the widget can finish first. */
const openDelay = 1

/** Adds, changes, and deletes features of the map's layers. While it is active, it takes the map's clicks. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-edit'
  static override defaults = defaults

  declare config: EditConfig
  editor: Editor | null = null
  /** Replaces the map's own pop-up, and shows the feature that is being edited. */
  editPopup!: Popup
  /** The layers that features can be added to. */
  _layerObjectsParaForTempaltePicker: FeatureLayer[] = []
  /** Resolves when the editor has been created. */
  _createOverDef: Promise<void> = Promise.resolve()
  #mapHandles: Handle | null = null
  /** The widget's hold on the map's clicks. Clicks do nothing until there is an editor. */
  #clicks: Clicks | null = null
  /** Undoes the changes to the map and its texts when the widget closes. */
  #changes: Handle | null = null
  #filter: FilterEditor | null = null
  #missingNotice = make('p', 'gone', { role: 'status', hidden: true })

  override startup(): void {
    super.startup()
    this.editPopup = this.own(new Popup())
    this.editPopup.domNode.classList.add('kesto-widget-edit-infoWindow')
    // On phones, the form fills the page. The results of other tools, such as Search, stay beside their location.
    this.editPopup.on('show', () => {
      if (appInfo.isRunInMobile && !this.editPopup.getSelectedFeature()) this.editPopup.maximize()
    })
    this.domNode.append(this.#missingNotice)
    this.listen(this.domNode, 'click', (event) => this.#resumeEditing(event), { capture: true })
  }

  override onOpen(): void {
    const { map } = this
    const loadInfos = async () => {
      const model = await LayerInfos.getInstance(map, map.itemInfo)
      await new Promise((resolve) => setTimeout(resolve, openDelay))
      return model
    }
    this._createOverDef = new Promise((resolve) => {
      void this.load(loadInfos, (model) => {
        // If the user has started another tool in the meantime, that tool keeps the map's clicks.
        if (!areClicksTaken(map, this.requestedAt)) this.widgetManager?.activateWidget(this)
        this.#createEditor(model)
        resolve()
      })
    })
  }

  override onActive(): void {
    this.disableWebMapPopup()
  }

  override onDeActive(): void {
    this.enableWebMapPopup()
  }

  override onClose(): void {
    this.stopLoading()
    this.#filter?.destroy()
    this.editor?.destroy()
    this.#changes?.remove()
    this.#filter = this.editor = this.#changes = null
  }

  override destroy(): void {
    this.enableWebMapPopup()
    this.onClose()
    super.destroy()
  }

  override resize(): void {
    this.editor?.templatePicker.update(true)
  }

  override onNormalize(): void {
    this.resize()
    // On phones, expanding the widget activates it again, unless another tool still has the map's clicks after the
    // panels have moved, or the active widget is in the same panel.
    setTimeout(() => {
      const { widgetManager, map } = this
      if (!appInfo.isRunInMobile || this.destroyed || this.state !== 'opened' || areClicksTaken(map)) return
      if (widgetManager?.activeWidget?.getPanel() !== this.getPanel()) widgetManager?.activateWidget(this)
    })
  }

  override onMaximize(): void {
    this.resize()
  }

  /** Edits the feature that the user clicked on the map. */
  reClickMap(event: PopupEvent): void {
    const time = this.editor ? performance.now() : this.requestedAt
    void this._createOverDef.then(() => {
      const { editor, map } = this
      if (!editor || (areClicksTaken(map, time) && !editor.hasClicks)) return
      // The widget may have been open while another tool was active.
      this.widgetManager?.activateWidget(this)
      editor._enableMapClickHandler()
      map.onClick(event as unknown as MapPointerEvent)
    })
  }

  /** Takes the map's clicks for the editor, and replaces the map's pop-up. */
  disableWebMapPopup(): void {
    if (this.#mapHandles) return
    this.#clicks = takeClicks(this.map, () => handles(), { node: this.domNode })
    this.#mapHandles = handles(MapManager.getInstance().replaceInfoWindow(this.editPopup), this.#clicks)
    this.editor?._enableMapClickHandler()
  }

  /**
   * After another tool was used on the map, any click in the widget resumes editing. If that click is on the selected
   * template or drawing tool, it stays selected.
   */
  #resumeEditing(event: MouseEvent): void {
    const { editor } = this
    if (!this.#mapHandles || !editor || editor.hasClicks) return
    editor._enableMapClickHandler()
    const selectedTool = '.selectedItem, [aria-pressed="true"]'
    if ((event.target as Element).closest(selectedTool)) event.stopPropagation()
  }

  enableWebMapPopup(): void {
    const { editor } = this
    if (!this.#mapHandles) return
    if (editor?.templatePicker.getSelected()) editor.templatePicker.clearSelection()
    editor?.drawingToolbar?.deactivate()
    editor?._clearSelection()
    editor?._disableMapClickHandler()
    this.#mapHandles.remove()
    this.#mapHandles = this.#clicks = null
  }

  #createEditor(model: LayerInfos): void {
    const { map, config } = this
    const settings = structuredClone(config.editor)
    const layers = layersToEdit(settings.layerInfos, map, model)
    showMissingLayers(this.#missingNotice, missingEntries(map, settings.layerInfos).map(nameOf))
    for (const { featureLayer } of layers) {
      const title = model.getLayerInfoByTopLayerId(featureLayer.id)?.title
      if (title) featureLayer.name = title
    }
    const changes = this.#changeMap()
    const templatePicker = this.#createPicker(layers)
    const editor = new Editor({
      settings: {
        map,
        infoWindow: this.editPopup,
        createOptions: {
          polygonDrawTools: [
            Editor.CREATE_TOOL_ARROW,
            Editor.CREATE_TOOL_AUTOCOMPLETE,
            Editor.CREATE_TOOL_CIRCLE,
            Editor.CREATE_TOOL_ELLIPSE,
            Editor.CREATE_TOOL_RECTANGLE,
            Editor.CREATE_TOOL_TRIANGLE,
            Editor.CREATE_TOOL_POLYGON,
            Editor.CREATE_TOOL_FREEHAND_POLYGON,
          ],
          polylineDrawTools: [Editor.CREATE_TOOL_POLYLINE, Editor.CREATE_TOOL_FREEHAND_POLYLINE],
        },
        ...settings,
        layerInfos: layers,
        templatePicker,
      },
    })
    this.editor = editor
    this.#changes = handles(changes, this.#watchLayers(model, layers, templatePicker))
    after(editor, '_createAttributeInspector', () => this.#addCloseButton(editor))
    const { drawToolbar } = editor.settings
    drawToolbar.on('active-change', ({ isReceivingClicks }) =>
      this.domNode.classList.toggle('at-rest', !isReceivingClicks),
    )
    editor.placeAt(this.domNode, 'first').startup(this.#clicks?.isActive ? undefined : this.requestedAt)
    if (!this.#mapHandles) editor._disableMapClickHandler()
    if (config.editor.useFilterEdit)
      this.#filter = new FilterEditor({
        _settings: editor.settings as EditorSettings,
        _editWidget: this,
      }).placeAt(editor, 'after')
  }

  /**
   * Updates the editor when layers are hidden or shown. If a layer is hidden, its template is deselected. New layers
   * are added as soon as no template is selected and no pop-up is open.
   */
  #watchLayers(model: LayerInfos, editedLayers: LayerInfo[], picker: TemplatePicker): Handle {
    const { map, config, editPopup } = this
    let timer = 0
    const update = () => {
      const editable = layersToEdit(config.editor.layerInfos, map, model)
      const includesLayer = (layers: LayerInfo[], layer?: FeatureLayer | null) =>
        layers.some(({ featureLayer }) => featureLayer === layer)
      const selectedLayer = picker.getSelected()?.featureLayer
      if (selectedLayer && !includesLayer(editable, selectedLayer)) picker.clearSelection()
      const hasNewLayers = editable.some(({ featureLayer }) => !includesLayer(editedLayers, featureLayer))
      if (hasNewLayers && !picker.getSelected() && !editPopup.isShowing) {
        this.onClose()
        this.#createEditor(model)
      } else picker.update()
    }
    // Wait until the code that fired the event has finished.
    const updateSoon = () => {
      clearTimeout(timer)
      timer = window.setTimeout(update)
    }
    return handles(
      model.on('layerInfosChanged', updateSoon),
      model.on('layerInfosIsVisibleChanged', updateSoon),
      editPopup.on('hide', updateSoon),
      picker.on('selection-change', updateSoon),
      { remove: () => clearTimeout(timer) },
    )
  }

  #createPicker(layers: LayerInfo[]): TemplatePicker {
    const { toolbarVisible, useFilterEdit, layerInfos } = this.config.editor
    this._layerObjectsParaForTempaltePicker = layers
      .map(({ featureLayer }) => featureLayer)
      .filter((layer) => layer.getEditCapabilities().canCreate)
    const picker = new TemplatePicker({
      featureLayers: this._layerObjectsParaForTempaltePicker,
      // The layers may have been configured for another map.
      emptyMessage: layerInfos?.length && !layers.length ? this.nls.noLayers : undefined,
      grouping: true,
      rows: 'auto',
      columns: 'auto',
      style: `${toolbarVisible ? '' : 'bottom: 0px'};top: ${useFilterEdit ? 115 : 18}px`,
    })
    picker.placeAt(this.domNode).startup()
    return picker
  }

  /** Adds a hint about snapping to the drawing instructions, and hides labels that would be in the way. */
  #changeMap(): Handle {
    const { pressStr, ctrlStr, snapStr } = this.nls
    const key = copyKey === 'Meta' ? '⌘' : ctrlStr
    const withHint = (text: string) => `${text}<br/>(${pressStr}<b>${key}</b> ${snapStr})`
    const labels = this.map.getLayer('labels')
    labels?.hide()
    return handles(changeTexts(jsapi.toolbars.draw, { start: withHint, addPoint: withHint }), {
      remove: () => labels?.show(),
    })
  }

  /** Adds a close button to a new attribute inspector, and makes room for it. */
  #addCloseButton({ attributeInspector }: Editor): void {
    const onclick = () => this.editPopup.close()
    const button = make('button', 'atiButton closeButton', {
      type: 'button',
      textContent: this.nls.close,
      onclick,
    })
    attributeInspector.deleteBtn.domNode.after(button)
    // Fields are taller on touch screens.
    this.editPopup.resize(500, matchMedia('(pointer: coarse)').matches ? 560 : 251)
  }
}
