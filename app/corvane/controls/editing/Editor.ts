import '../../css/Editor.css'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import type Point from '../../geometry/Point'
import Polygon from '../../geometry/Polygon'
import representativePoint from '../../geometry/representativePoint'
import type ScreenPoint from '../../geometry/ScreenPoint'
import Graphic from '../../graphic'
import kernel from '../../kernel'
import { substitute } from '../../lang'
import FeatureLayer from '../../layers/FeatureLayer'
import adaptToType from '../../layers/features/adaptToType'
import type { EditResults } from '../../layers/features/edits'
import whenLoaded from '../../layers/whenLoaded'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import showMapNotice from '../../map/showMapNotice'
import takeClicks, { areClicksTaken, type Clicks } from '../../map/takeClicks'
import jsapi from '../../nls/jsapi'
import type Query from '../../tasks/query'
import type { DrawType } from '../../toolbars/draw'
import type Edit from '../../toolbars/edit'
import UndoManager from '../../undoManager'
import _EventedWidget from '../_EventedWidget'
import type AttributeInspector from '../AttributeInspector'
import { getDrawTool, getShapeTool } from './drawTools'
import type EditorSettings from './EditorSettings'
import { addDefaults, type EditorOptions, prepareLayers, updateUserIds } from './EditorSettings'
import ClickSelector from './flows/ClickSelector'
import commitOnLeave from './flows/commitOnLeave'
import NewFeatures, { repairPolygon } from './flows/NewFeatures'
import Reshaping, { layerOf } from './flows/Reshaping'
import showDrawingHints from './flows/showDrawingHints'
import { copyOf } from './history/Change'
import listenForUndoKeys from './history/listenForUndoKeys'
import stepHistory, { ConflictError } from './history/stepHistory'
import InspectorWindow from './inspection/InspectorWindow'
import SelectionHelper from './SelectionHelper'
import EditSaver from './saving/EditSaver'
import type LayerEdit from './saving/LayerEdit'
import { isAwaitedByUser } from './saving/unattended'
import removeDuplicates from './selection/removeDuplicates'
import TemplatePicker from './TemplatePicker'
import Drawing from './toolbars/Drawing'
import Util from './Util'

export type { EditorOptions, EditorSettings, LayerEdit }

type SaveCallback = (saved: LayerEdit[]) => void

const template = `
<div class="corvaneEditor">
  <div data-attach-point="toolbarNode"></div>
  <div class="progress" role="progressbar" data-attach-point="progressNode" hidden></div>
  <div data-attach-point="pickerNode"></div>
</div>`

const texts = jsapi.widgets.editor.saving

/** The editor with the latest edit on each map. */
const latestEditors = new WeakMap<CorvaneMap, Editor>()

/**
 * Lets users add features, change their shapes and values, and delete them. Each change is saved immediately. If that
 * fails, the change is kept, and the user is told.
 */
export default class Editor extends _EventedWidget<{ load: object }> {
  static readonly CREATE_TOOL_POLYLINE = 'polyline'
  static readonly CREATE_TOOL_FREEHAND_POLYLINE = 'freehandpolyline'
  static readonly CREATE_TOOL_POLYGON = 'polygon'
  static readonly CREATE_TOOL_FREEHAND_POLYGON = 'freehandpolygon'
  static readonly CREATE_TOOL_AUTOCOMPLETE = 'autocomplete'
  static readonly CREATE_TOOL_ARROW = 'arrow'
  static readonly CREATE_TOOL_CIRCLE = 'circle'
  static readonly CREATE_TOOL_ELLIPSE = 'ellipse'
  static readonly CREATE_TOOL_RECTANGLE = 'rectangle'
  static readonly CREATE_TOOL_TRIANGLE = 'triangle'

  override readonly declaredClass = 'corvane.controls.editing.Editor'
  loaded = false
  readonly settings: EditorSettings
  readonly editToolbar: Edit
  templatePicker!: TemplatePicker
  drawingToolbar: Drawing | null = null
  undoManager: UndoManager | null = null
  _selectionHelper!: SelectionHelper
  _mapClickHandler: Clicks | null = null
  /** The key of the toolbar's tool that was activated last. */
  _activeTool: string | null = null
  /** Whether an undo or redo is being saved. */
  _undoRedo = false

  onLoad = this.hook('load')

  #window!: InspectorWindow
  #saver!: EditSaver
  #newFeatures: NewFeatures
  #reshaping: Reshaping
  #clickSelector!: ClickSelector
  #runningEditCount = 0
  /** The notice that asks whether to overwrite someone else's changes with an undo or redo. */
  #overwriteNotice: Handle | null = null

  constructor({ settings }: { settings: EditorOptions }, node?: HTMLElement | string | null) {
    super({ template }, node)
    this.settings = addDefaults(settings, this)
    this.editToolbar = this.settings.editToolbar
    this.#newFeatures = new NewFeatures(this, this.settings)
    this.#reshaping = new Reshaping(this.settings)
    this.own({ remove: () => this.#reshaping.destroy() })
    this.own({ remove: () => this.#overwriteNotice?.remove() })
  }

  /** The drawing tool of the selected template, unless the user has selected another one. */
  get _drawingTool(): string | null {
    return this.#newFeatures.drawingTool
  }

  set _drawingTool(tool: string | null) {
    this.#newFeatures.drawingTool = tool
  }

  get _currentGraphic(): Graphic | null {
    return this.#reshaping.feature
  }

  get attributeInspector(): AttributeInspector {
    return this.#window?.inspector
  }

  /** `time` is when the user opened the editor. Tools that were activated since then keep the map's clicks. */
  override startup(time?: number): void {
    if (this.started) return
    super.startup()
    const layers = this.settings.layerInfos.map(({ featureLayer }) => featureLayer)
    if (layers.every(({ loaded }) => loaded)) this.#initialize()
    // A layer that fails to load doesn't prevent users from editing the others.
    else void Promise.allSettled(layers.map((layer) => whenLoaded(layer))).then(() => this.#initialize())
    this._enableMapClickHandler(time)
  }

  #initialize(): void {
    if (this.destroyed) return
    const { settings } = this
    prepareLayers(settings)
    this.#createUndoManager()
    this.#window = new InspectorWindow(settings, () => this.#saver.reportHiddenFailures())
    this.#saver = new EditSaver(settings.map, this.undoManager, this.#window)
    this._selectionHelper = new SelectionHelper(settings)
    this.#clickSelector = new ClickSelector(settings, this._selectionHelper, this.#saver)
    this.#addListeners()
    this.#createTemplatePicker()
    this._createAttributeInspector()
    if (settings.toolbarVisible === true) this.#createToolbar()
    this.loaded = true
    this.onLoad()
  }

  override destroy(): void {
    if (this.destroyed) return
    this._disableMapClickHandler()
    this.#newFeatures.end()
    if (this.loaded) {
      this._clearSelection()
      this.drawingToolbar?.destroy()
      this.#window.destroy()
      this.templatePicker.destroy()
      this._selectionHelper.destroy()
    }
    super.destroy()
  }

  // Setup

  #createTemplatePicker(): void {
    const { settings } = this
    const { layers, typesCharacterLimit } = settings
    const container = this.attached('pickerNode')
    if (settings.templatePicker) container.hidden = true
    else {
      settings.templatePicker = new TemplatePicker(
        {
          class: 'corvaneTemplatePicker',
          featureLayers: layers.filter((layer) => layer.getEditCapabilities().canCreate),
          showTooltip: true,
          maxLabelLength: typesCharacterLimit,
          columns: 'auto',
          rows: 'auto',
        },
        container,
      )
      settings.templatePicker.startup()
    }
    this.templatePicker = settings.templatePicker
    this.#offerVisibleTemplates()
    this.own(this.templatePicker.on('selection-change', () => this._onCreateFeature()))
  }

  /** Offers only templates of visible layers, so that users don't draw features that they can't see. */
  #offerVisibleTemplates(): void {
    const { templatePicker: picker } = this
    const getAllItems = picker._getItemsFromLayer
    picker._getItemsFromLayer = (layer, position) => {
      if (!layer.visible || !layer.getMap()) return []
      if (layer._isMapAtVisibleScale) return getAllItems.call(picker, layer, position)
      const label = jsapi.widgets.templatePicker.outOfScale
      return [{ label, symbol: null, layer, source: layer, index1: position, index2: 0, loadingCell: 1 }]
    }
    picker.update()
    for (const layer of this.settings.layers)
      for (const type of ['visibility-change', 'scale-visibility-change'] as const)
        this.own(layer.on(type, () => picker.update()))
  }

  /** With `isForNew`, the form fills in a feature that isn't saved yet. Otherwise, it saves each change. */
  _createAttributeInspector(isForNew = false): void {
    this.#window.createInspector((inspector) =>
      handles(
        inspector.on('delete', ({ feature }) => void this._deleteFeature(feature)),
        inspector.on('next', ({ feature }) => this._onEditFeature(feature)),
        inspector.on('attribute-change', ({ feature, fieldName, fieldValue }) => {
          if (isForNew) this.#fillIn(feature, fieldName, fieldValue)
          else this.#changeAttribute(feature, fieldName, fieldValue)
        }),
      ),
    )
  }

  #fillIn({ attributes }: Graphic, name: string, value: unknown): void {
    const { unsaved } = this.#newFeatures
    attributes[name] = nanToNull(value)
    if (!unsaved || name !== unsaved.layer.typeIdField) return
    Object.assign(attributes, adaptToType(unsaved.layer, attributes))
    this.attributeInspector.refresh()
  }

  #createUndoManager(): void {
    const { settings } = this
    const { maxUndoRedoOperations: maxOperations } = settings
    if (!settings.enableUndoRedo && !settings.undoManager) return
    settings.enableUndoRedo = true
    settings.undoManager ??= new UndoManager({ maxOperations })
    this.undoManager = settings.undoManager
    const { map } = settings
    this.own(this.undoManager.on('change', () => latestEditors.set(map, this)))
    this.own({ remove: () => latestEditors.get(map) === this && latestEditors.delete(map) })
    // While another tool has the map's clicks, the keys are meant for that tool. If several editors are open, and none of
    // them has the clicks, only the latest edit is undone.
    const isLatest = () => (latestEditors.get(map) ?? this) === this
    const isForEditor = () => this.hasClicks || (!areClicksTaken(map) && isLatest())
    this.own(
      listenForUndoKeys(
        () => this.attributeInspector.domNode,
        () => isForEditor() && void this._undo(),
        () => isForEditor() && void this._redo(),
      ),
    )
  }

  #createToolbar(): void {
    const { settings } = this
    this.drawingToolbar = new Drawing(
      {
        class: 'corvaneDrawingToolbar',
        settings,
        onDelete: () => void this._deleteFeature(),
        onApplyEdits: (edits, callback) => void this._applyEdits(edits, callback),
        onShowAttributeInspector: (feature) => {
          this.#window.setPages([feature])
          this._onEditFeature(feature)
        },
      },
      this.attached('toolbarNode'),
    )
    this.drawingToolbar.startup()
  }

  #addListeners(): void {
    const { settings, editToolbar } = this
    this.own(showDrawingHints(settings))
    this.own(settings.drawToolbar.on('vertices-change', () => this.drawingToolbar?._updateUI()))
    this.own(
      commitOnLeave(
        () => this.attributeInspector.commit(),
        () => this.attributeInspector.isValid() && !settings.drawToolbar._points.length,
      ),
    )
    for (const layer of settings.layers) {
      this.own(layer.on('before-apply-edits', () => this.#updateProgress(1)))
      this.own(layer.on('edits-complete', (results) => this.#handleEdits(layer, results)))
      // Stop editing a feature that is removed from the map.
      this.own(
        layer.on(
          'graphic-remove',
          ({ graphic }) => graphic === this._currentGraphic && this._stopReshaping(),
        ),
      )
      this.own(
        layer.on('visibility-change', ({ visible }) => {
          if (!visible && this._currentGraphic?.getLayer() === layer) this._clearSelection()
        }),
      )
    }
    this.own(kernel.id.on('credential-create', () => this.#handleUserChange()))
    this.own(
      kernel.id.on('signing-out', ({ pendingWork }) => {
        this.#savePendingChanges()
        pendingWork.push(this.#saver.enqueue(async () => {}))
      }),
    )
    this.own(
      kernel.id.on('credentials-destroy', () => {
        // The next user must not see this user's unsaved input.
        this.attributeInspector.discardDrafts()
        this.#handleUserChange()
      }),
    )
    this.own(
      editToolbar.on('graphic-click', ({ graphic, info }) =>
        this.#handleFeatureClick(graphic, info.screenPoint),
      ),
    )
    for (const type of ['graphic-first-move', 'vertex-first-move', 'scale-start', 'rotate-start'] as const)
      this.own(
        editToolbar.on(type, () => {
          this._hideAttributeInspector()
          this.#reshaping.updateHighlight(true)
        }),
      )
    const stopEvents = [
      'graphic-move-stop',
      'vertex-move-stop',
      'vertex-delete',
      'scale-stop',
      'rotate-stop',
    ] as const
    for (const type of stopEvents)
      this.own(
        editToolbar.on(type, () => {
          this.#reshaping.handleChange()
          void this._updateCurrentFeature()
        }),
      )
  }

  /** Updates the open feature after the user signs in or out, which may change what they can do with it. */
  #handleUserChange(): void {
    const { settings, attributeInspector, _currentGraphic: feature } = this
    const layer = feature && layerOf(feature)
    const previousUser = layer && settings.userIds[layer.id]
    updateUserIds(settings)
    this.drawingToolbar?._updateUI()
    if (!layer || previousUser === settings.userIds[layer.id]) return
    attributeInspector.showFeature(feature, layer)
    this.#window.show(feature, layer)
    this.#reshaping.begin(feature)
  }

  #updateProgress(change: 1 | -1): void {
    this.#runningEditCount += change
    this.attached('progressNode').hidden = !this.#runningEditCount
  }

  // Saving

  /** Saves edits together. The callback gets those that were saved, once all have finished. */
  async _applyEdits(edits?: LayerEdit[] | null, callback?: SaveCallback | null): Promise<LayerEdit[]> {
    if (!edits?.length) return []
    const saving = this.#saver.save(edits)
    this.drawingToolbar?._updateUI()
    const saved = await saving
    callback?.(saved)
    if (!this.destroyed) {
      this.#window.reposition()
      this.drawingToolbar?._updateUI()
    }
    return saved
  }

  /** Updates the page after any edit in the editor's layers, even if other code made it. */
  #handleEdits(layer: FeatureLayer, { adds, updates, deletes }: EditResults): void {
    this.#updateProgress(-1)
    const added = adds.filter(
      ({ success, objectId }) => success && isAwaitedByUser(layer.getFeature(objectId)),
    )
    const { _currentGraphic: current } = this
    // Don't interrupt a user who is already editing or drawing something else.
    const isIdle = !current?.getLayer() && !this.#newFeatures.isDrawing
    if (added.length && isIdle && !this.settings.createOnlyLayer[layer.id]) void this.#openAdded(layer, added)
    if (deletes.some(({ success }) => success) && isIdle) this._clearSelection(true)
    if (this._undoRedo && updates.length) {
      this.attributeInspector.refresh()
      this.editToolbar.refresh()
    }
    this.#reshaping.updateHighlight()
    this._selectionHelper.findMapService(layer)?.refresh()
    this.drawingToolbar?._updateUI()
  }

  async #openAdded(layer: FeatureLayer, [first]: EditResults['adds']): Promise<void> {
    const { _selectionHelper: helper } = this
    let { changeId } = helper
    const features = await this.#saver.enqueue(async () => {
      if (changeId !== helper.changeId || !this.#window.isOnMap) return null
      const selecting = this._selectFeatures([layer], { objectIds: [first!.objectId] })
      changeId = helper.changeId
      return selecting
    })
    // The user has selected or started something else in the meantime.
    if (changeId !== helper.changeId || this.destroyed) return
    this._onEditFeature(features)
    this.#focusForKeyboard()
  }

  /** If the user draws by keyboard, moves the focus to the pop-up. */
  #focusForKeyboard(): void {
    if (this.settings.map.surface.matches(':focus-visible')) this.#window.focus()
  }

  _selectFeatures(layers: FeatureLayer[], query: Partial<Query>): Promise<Graphic[]> {
    return this._selectionHelper.selectFeatures(layers, query, FeatureLayer.SELECTION_NEW)
  }

  /** Also true while the last edit is still being saved. */
  get canUndo(): boolean {
    if (this._undoRedo) return false
    if (this.settings.drawToolbar._points.length) return true
    return !this.#newFeatures.unsaved && (!!this.undoManager?.canUndo || this.#saver.isSaving)
  }

  get canRedo(): boolean {
    return !this._undoRedo && !this.#newFeatures.unsaved && !!this.undoManager?.canRedo
  }

  /** Removes the last corner of a drawing. If there is none, undoes the last edit after all pending ones are saved. */
  async _undo(): Promise<void> {
    if (!this.settings.drawToolbar.removeLastVertex()) await this.#step('undo')
  }

  _redo(): Promise<void> {
    return this.#step('redo')
  }

  async #step(direction: 'undo' | 'redo', isConfirmed = false): Promise<void> {
    const { undoManager, settings } = this
    if (!undoManager) return
    // A new feature is still waiting for its values. Its form has a button to discard it.
    if (this.#newFeatures.unsaved) {
      this.drawingToolbar?._updateUI()
      return
    }
    this.#overwriteNotice?.remove()
    this.attributeInspector.commit()
    await this.#saver.enqueue(async () => {
      this._undoRedo = true
      try {
        await stepHistory(undoManager, direction, isConfirmed)
      } catch (error) {
        if (error instanceof ConflictError) this.#confirmOverwrite(direction, error.message)
        else {
          const text = direction === 'undo' ? texts.NLS_notUndone : texts.NLS_notRedone
          showMapNotice(settings.map, substitute({ reason: (error as Error).message }, text))
        }
      }
      this._undoRedo = false
    })
    if (!this.destroyed) this.drawingToolbar?._updateUI()
  }

  /** Asks before overwriting someone else's changes. The question disappears when the undo history changes. */
  #confirmOverwrite(direction: 'undo' | 'redo', text: string): void {
    const { NLS_undoLbl, NLS_redoLbl } = jsapi.widgets.editor.tools
    const notice = showMapNotice(this.settings.map, text, {
      actions: {
        [direction === 'undo' ? NLS_undoLbl : NLS_redoLbl]: () => void this.#step(direction, true),
        [jsapi.common.cancel]: () => {},
      },
    })
    this.#overwriteNotice = handles(
      this.undoManager!.once('change', () => notice.remove()),
      notice,
    )
  }

  // New features

  /** Starts drawing with the selected template, or stops drawing if none is selected. */
  _onCreateFeature(): void {
    const selected = this.templatePicker.getSelected()
    if (!selected) {
      this.#endDrawing()
      return
    }
    this._clearSelection()
    this._enableMapClickHandler()
    this.#newFeatures.begin(selected)
  }

  #endDrawing(): void {
    this.#newFeatures.end()
    this.drawingToolbar?.deactivate()
  }

  _toDrawTool(tool: string | null | undefined, layer: FeatureLayer): DrawType {
    return getDrawTool(tool, layer, this.settings.createOptions)
  }

  _isShapeTool(tool: string | null | undefined): DrawType | undefined {
    return getShapeTool(tool)
  }

  /** Asks for the values of a new feature. It is saved when the window closes. */
  _showUnsaved(feature: Graphic, layer: FeatureLayer): void {
    this._createAttributeInspector(true)
    this.#window.show(feature, layer, representativePoint(feature.geometry))
    this.#focusForKeyboard()
    this.#window.onceHidden(() => {
      this.#newFeatures.saveUnsaved()
      if (!this.destroyed) this._createAttributeInspector()
    })
  }

  // Selecting

  /** Takes the map's clicks, and resumes a drawing that was interrupted by another tool. */
  _enableMapClickHandler(time?: number): void {
    const { map, drawToolbar } = this.settings
    if (this.hasClicks) return
    const click = (event: MapPointerEvent) => {
      // While a drawing tool is active, clicks don't select anything.
      if (!this.#newFeatures.isDrawing && !this.drawingToolbar?._activeTool) void this._updateSelection(event)
    }
    if (this._mapClickHandler) this._mapClickHandler.reclaim()
    else this._mapClickHandler = takeClicks(map, () => map.on('click', click), { time, node: this.domNode })
    drawToolbar.resume()
  }

  /** Whether the editor or its draw toolbar has the map's clicks. */
  get hasClicks(): boolean {
    return (
      !!this._mapClickHandler &&
      (this._mapClickHandler.isActive || this.settings.drawToolbar.isReceivingClicks)
    )
  }

  _disableMapClickHandler(): void {
    this._mapClickHandler?.remove()
    this._mapClickHandler = null
  }

  async _updateSelection(event: MapPointerEvent): Promise<void> {
    if (!this.loaded) return
    this.#savePendingChanges()
    this.#restoreInspector()
    const found = await this.#clickSelector.find(event)
    if (!found || this.destroyed) return
    if (!found.length) {
      this._clearSelection()
      return
    }
    this.#window.setPages(found)
    this._onEditFeature(found, event.mapPoint)
    if (event.pointerType === 'keyboard') this.#window.focus()
  }

  /** Stops editing and clears the selection. With `skipRefresh`, the caller has to refresh the map services. */
  _clearSelection(skipRefresh = false): void {
    if (!this.loaded) return
    this._stopReshaping()
    this._selectionHelper.clearSelection(skipRefresh)
    this._hideAttributeInspector()
  }

  /** Saves pending changes before the user leaves the feature. */
  #savePendingChanges(): void {
    this.attributeInspector.commit()
    void this._updateCurrentFeature()
    if (this.#newFeatures.unsaved) this._hideAttributeInspector()
  }

  /** Ends the reshaping of the current feature, but keeps the selection. */
  _stopReshaping(): void {
    if (this.loaded) this.#savePendingChanges()
    this.#reshaping.end()
  }

  // Changing

  _onEditFeature(features: Graphic | Graphic[] | null | undefined, point?: Point | null): void {
    const feature = Array.isArray(features) ? features[0] : features
    if (!feature) return
    this.#restoreInspector()
    if (!this.#window.isCustom && !this._updateAttributeDisabled(feature)) {
      const keepsPosition = !point && this.#window.isShowing && !this.drawingToolbar
      this.#window.show(
        feature,
        layerOf(feature),
        keepsPosition ? null : (point ?? representativePoint(feature.geometry)),
      )
    }
    if (feature === this._currentGraphic) return
    void this._updateCurrentFeature()
    this.#reshaping.begin(feature)
  }

  #handleFeatureClick(feature: Graphic, point: ScreenPoint): void {
    this._selectionHelper.keepSelection()
    this.#reshaping.activate(feature)
    if (this.attributeInspector.destroyed) this._onEditFeature(feature)
    else if (!this.#window.isShowing && !this._updateAttributeDisabled(feature))
      this.#window.showBeside(feature, point)
  }

  /** Other tools, such as Search, also use the pop-up. Their content replaces the form, which destroys it. */
  #restoreInspector(): void {
    if (this.#window.isCustom || !this.attributeInspector.destroyed) return
    this._hideAttributeInspector()
    this._createAttributeInspector()
  }

  #changeAttribute(feature: Graphic, name: string, value: unknown): void {
    const layer = layerOf(feature)!
    const field = layer.getField(name)
    const { attributeInspector } = this
    const before = copyOf(feature)
    const graphic = layer.getSavedState(feature) ?? before
    const replacedValue = attributeInspector.getReplacedValue(name)
    // The user has restored the old value, so keep what others have stored in the meantime.
    if (value === replacedValue) {
      attributeInspector.refresh()
      return
    }
    if (replacedValue !== undefined) before.attributes[name] = replacedValue
    attributeInspector._rollbackInfo = { field, graphic }
    feature.setAttributes({ ...feature.attributes, [name]: field && value === '' ? null : nanToNull(value) })
    void this._updateFeature(feature, null, true, before)
  }

  async _updateCurrentFeature(): Promise<void> {
    const feature = this.#reshaping.takeChanged()
    if (feature) await this._updateFeature(feature)
  }

  /** Saves what has changed in a feature since `before`. With `isValuesOnly`, its shape isn't saved. */
  async _updateFeature(
    feature: Graphic,
    callback?: SaveCallback | null,
    isValuesOnly = false,
    before?: Graphic,
  ): Promise<void> {
    const layer = layerOf(feature)
    const { geometry, attributes } = feature
    if (!layer) return
    if (geometry instanceof Polygon && !isValuesOnly) {
      const repaired = repairPolygon(geometry)
      // The polygon has no area left, so restore its saved shape.
      if (!repaired) showMapNotice(this.settings.map, texts.NLS_nothingLeft)
      feature.setGeometry(repaired ?? layer.getSavedState(feature)?.geometry ?? geometry)
      if (repaired !== geometry) this.editToolbar.refresh()
    }
    const update = isValuesOnly ? new Graphic(null, null, attributes) : feature
    await this._applyEdits([{ layer, updates: [update], preUpdates: before && [before] }], callback)
  }

  /** All selected features by layer. They are deleted together. */
  get _deletions(): { layer: FeatureLayer; deletes: Graphic[] }[] {
    const { layers } = this.settings
    const selected = removeDuplicates(Util.getSelection(layers))
    return layers.flatMap((layer) => {
      const deletes = selected.filter((feature) => layerOf(feature) === layer)
      return deletes.length ? { layer, deletes } : []
    })
  }

  /** Deletes the given feature, or else all selected ones. */
  async _deleteFeature(feature?: Graphic | null, callback?: SaveCallback): Promise<void> {
    const deletions = this._deletions
    const onlyFeature = feature ?? (deletions.length ? null : this._currentGraphic)
    await this._applyEdits(
      onlyFeature ? [{ layer: layerOf(onlyFeature), deletes: [onlyFeature] }] : deletions,
      callback,
    )
  }

  _updateAttributeDisabled(feature: Graphic): boolean {
    const layer = layerOf(feature)
    return !!this.settings.layerInfos.find(({ featureLayer }) => featureLayer === layer)
      ?.disableAttributeUpdate
  }

  _hideAttributeInspector(): void {
    this.#window.hide()
  }
}

function nanToNull(value: unknown): unknown {
  return Number.isNaN(value) ? null : value
}
