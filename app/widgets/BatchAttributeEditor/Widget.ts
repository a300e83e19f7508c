import EditSaver from 'corvane/controls/editing/saving/EditSaver'
import type LayerEdit from 'corvane/controls/editing/saving/LayerEdit'
import { batchSize } from 'corvane/controls/editing/saving/PendingEdit'
import Popup from 'corvane/controls/Popup'
import type Point from 'corvane/geometry/Point'
import representativePoint from 'corvane/geometry/representativePoint'
import Graphic from 'corvane/graphic'
import { substitute } from 'corvane/lang'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import takeClicks, { type Clicks } from 'corvane/map/takeClicks'
import jsapi from 'corvane/nls/jsapi'
import { fromJson } from 'corvane/symbols/jsonUtils'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type { SymbolJSON } from 'corvane/symbols/MapSymbol'
import type Query from 'corvane/tasks/query'
import BaseWidget from 'kesto/BaseWidget'
import type { CommonType, GeoType } from 'kesto/controls/DrawBox'
import Message from 'kesto/controls/Message'
import MapManager from 'kesto/MapManager'
import showMissingLayers from 'kesto/showMissingLayers'
import { localizeNumber } from 'kesto/utils/texts'
import changeTexts from 'toolkit/changeTexts'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import type BatchConfig from './BatchConfig'
import { type Mode, modeOf } from './BatchConfig'
import CustomDrawBox from './customDrawBox'
import { queryByShape, queryByValue } from './find'
import LayerTable, { type UpdateLayer } from './LayerTable'
import LayerSyncDetails, { type Progress } from './layerSyncDetails'
import { findStoredLayers, getFeatureLayers, type MapLayer, titleOf } from './mapLayers'
import type texts from './nls/strings.json'
import ValueForm from './ValueForm'

interface SelectionResult {
  entry: UpdateLayer
  features: Graphic[]
  failure?: Error
}

const drawTypes: Record<Mode, CommonType[]> = {
  Area: ['polygon', 'point'],
  Feature: ['point'],
  FeatureQuery: ['point'],
  Query: [],
}

/** Selects many features at once, and writes the same values to all of them. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-batch-attribute-editor'

  declare config: BatchConfig
  toolType: Mode = 'Area'
  updateLayers: UpdateLayer[] = []
  selectByLayer: MapLayer | null = null
  layersTable!: LayerTable
  drawBox: CustomDrawBox | null = null
  searchTextBox = this.attached<HTMLInputElement>('searchTextBox')
  form!: ValueForm
  /** The last shape that was drawn. */
  drawnGrph: Graphic | null = null
  #lastTool: GeoType | null = null
  /** Where the form opens on the map. */
  mouseClickPos: Point | null = null
  syncLayers: LayerSyncDetails[] = []
  #popup = this.own(new Popup())
  #resultsNode = this.attached('resultsMessage')
  #isSaving = false
  #selectionHandles: Handle | null = null
  /** The layers in which this widget has selected features, each with the symbol that selected ones had before. */
  #selections = new Map<FeatureLayer, { id: number; symbol: MapSymbol | null }>()
  #clicks: Clicks | null = null
  #tipsHandle: Handle | null = null

  override postCreate(): void {
    super.postCreate()
    this.form = this.own(new ValueForm(this.nls, this.config.commonFields ?? []))
    this.#popup.setContent(this.form.domNode)
    this.#popup.on('show', () => appInfo.isRunInMobile && this.#popup.maximize())
    this.form.on('save', () => this._attrInspectorOnSave())
    this._configureWidget()
    this.layersTable = this.own(
      new LayerTable(
        this.nls,
        () => this.updateLayers.some(({ features }) => features.length) && this.#repeatSearch(),
      ),
    ).placeAt(this.attached('tableLayerInfos'))
    // Layers of slow services are added late.
    this.own(this.map.on('layer-add', () => this.state !== 'closed' && this.#findLayers()))
  }

  override onOpen(): void {
    this.#findLayers()
    this.#listenForClicks()
    this.#warnIfLayerMissing()
    if (this.config.toggleLayersOnOpen) for (const { layer } of this.updateLayers) layer.setVisibility(true)
  }

  override onClose(): void {
    this.drawBox?.deactivate()
    if (this.config.toggleLayersOnOpen) for (const { layer } of this.updateLayers) layer.setVisibility(false)
    this.layersTable.clearFilters()
    this.#stopListening()
    // If the widget is saving, let it finish.
    if (!this.#isSaving) this._clearResults()
  }

  /** Selects the features again if another tool, such as Edit, has selected others in the meantime. */
  override onActive(): void {
    for (const { layer, features, record } of this.updateLayers) {
      if (!features.length || layer._selectionId === this.#selections.get(layer)?.id) continue
      const objectIds = features.map(({ attributes }) => attributes[layer.objectIdField] as number)
      this.#selectIn(layer, { objectIds }, record.selectionSymbol).catch((error) => console.error(error))
    }
  }

  override destroy(): void {
    if (this.state !== 'closed') this.onClose()
    super.destroy()
  }

  // Setup

  _configureWidget(): void {
    const { config, nls, map } = this
    const { selectByLayer: { name = '', queryField = '' } = {} } = config
    this.toolType = modeOf(config)
    const intro = nls[`widgetIntroSelectBy${this.toolType}`]
    this.attached('widgetIntro').textContent = substitute([name, queryField], intro)
    const types = drawTypes[this.toolType]
    if (types.length) {
      this.drawBox = this.own(new CustomDrawBox(map, types)).placeAt(this.attached('selectionTool'))
      this.drawBox.on('draw-end', (graphic, tool) => {
        this.#lastTool = tool
        this._onDrawEnd(graphic)
      })
      this.drawBox.drawToolBar!.on('active-change', ({ isReceivingClicks }) =>
        this.#updateDrawTips(isReceivingClicks),
      )
    }
    const searchNode = this.attached('searchNode')
    searchNode.hidden = types.length > 0
    this.listen(searchNode, 'submit', (event) => {
      event.preventDefault()
      this._btnSearchClick()
    })
  }

  /** Changes the tips at the pointer while the user draws a shape to select features. */
  #updateDrawTips(isDrawing: boolean): void {
    const { addPointToolTip, addShapeToolTip, freehandToolTip, startToolTip } = this.nls.drawBox
    this.#tipsHandle?.remove()
    this.#tipsHandle = isDrawing
      ? changeTexts(jsapi.toolbars.draw, {
          addPoint: () => addPointToolTip,
          addShape: () => addShapeToolTip,
          freehand: () => freehandToolTip,
          start: () => startToolTip,
        })
      : null
  }

  #findLayers(): void {
    this.loadLayerTable()
    this._initSelectLayer()
  }

  /** Lists the editable layers. Those that are already in the list keep their selected features. */
  loadLayerTable(): void {
    const { map, config, layersTable } = this
    const records = config.updateLayers ?? []
    const recordLayers = findStoredLayers(records, map)
    for (const entry of getFeatureLayers(map)) {
      const record = records[recordLayers.indexOf(entry.layer)]
      const isListed = this.updateLayers.some(({ layer }) => layer === entry.layer)
      if (!record || isListed || !entry.layer.isEditable()) continue
      const newEntry = { ...entry, record, features: [] }
      this.updateLayers.push(newEntry)
      layersTable.putEntry(newEntry)
      if (config.toggleLayersOnOpen) entry.layer.setVisibility(true)
    }
    const { length } = this.updateLayers
    layersTable.domNode.hidden = !length
    this.attached('tableLayerInfosError').hidden = length > 0
    showMissingLayers(
      this.attached('missingLayersNode'),
      records.filter((_, index) => recordLayers[index] === undefined).map(titleOf),
    )
  }

  _initSelectLayer(): void {
    const { config, map } = this
    const [storedLayer] = findStoredLayers([config.selectByLayer ?? {}], map)
    this.selectByLayer =
      (this.#isByFeature && getFeatureLayers(map).find(({ layer }) => layer === storedLayer)) || null
  }

  /** Shows an error if the layer from `selectByLayer` isn't on the map, but not if it is still loading. */
  #warnIfLayerMissing(): void {
    const { config, map } = this
    if (!this.#isByFeature || findStoredLayers([config.selectByLayer ?? {}], map)[0] !== undefined) return
    new Message({ text: this.#notFoundMessage })
  }

  get #isByFeature(): boolean {
    return this.toolType === 'Feature' || this.toolType === 'FeatureQuery'
  }

  get #notFoundMessage(): string {
    const { name, id } = this.config.selectByLayer ?? {}
    return substitute([name, id], this.nls.errors.layerNotFound)
  }

  // Selecting

  _onDrawEnd(graphic: Graphic): void {
    this.drawnGrph = graphic
    this.mouseClickPos = representativePoint(graphic.geometry)
    this.#select((signal) => this.#findByDrawing(graphic, signal))
  }

  _btnSearchClick(): void {
    const text = this.searchTextBox.value.trim()
    this.mouseClickPos = this.map.visibleCenter
    if (text) this.#select(() => this._selectInShape(null, text))
  }

  /** Repeats the last search, after the filter of a layer has changed. */
  #repeatSearch: () => void = () => {}

  #select(find: (signal: AbortSignal) => Promise<SelectionResult[]>): void {
    const requestedAt = performance.now()
    this.#repeatSearch = () => this.#select(find)
    this._clearResults(true)
    void this.load(find, (results) => this._layerQueriesComplete(results, requestedAt), this.#resultsNode)
  }

  async #findByDrawing({ geometry }: Graphic, signal: AbortSignal): Promise<SelectionResult[]> {
    const shape = queryByShape(geometry!, this.map)
    if (this.toolType === 'Area') return this._selectInShape(shape)
    const feature = await this._selectSearchLayer(shape)
    // The user may have started another search in the meantime.
    signal.throwIfAborted()
    if (!feature) return []
    if (this.toolType === 'Feature') return this._selectInShape(queryByShape(feature.geometry!))
    const { title, layer } = this.selectByLayer!
    const field = layer.getField(this.config.selectByLayer?.queryField ?? '')
    const value = field && feature.attributes[field.name]
    if (value != null) return this._selectInShape(null, value)
    new Message({ text: substitute([title], this.nls.errors.queryNullID) })
    return []
  }

  /**
   * Selects the clicked feature in `selectByLayer`. Its shape or value then selects features in the editable layers.
   */
  async _selectSearchLayer(shape: Partial<Query>): Promise<Graphic | undefined> {
    const { selectByLayer, config } = this
    if (!selectByLayer) throw new Error(this.#notFoundMessage)
    const [feature] = await this.#selectIn(selectByLayer.layer, shape, config.selectByLayer?.selectionSymbol)
    return feature
  }

  /** In each checked layer, selects features that touch a shape, or that have a value in the layer's query field. */
  async _selectInShape(shape: Partial<Query> | null, value?: unknown): Promise<SelectionResult[]> {
    const queries = this.layersTable.checkedLayers.flatMap((entry) => {
      const query = shape ?? queryByValue(entry.layer, entry.record.queryField ?? '', value)
      return query ? [{ entry, query }] : []
    })
    const results = await Promise.all(
      queries.map(async ({ entry, query }): Promise<SelectionResult> => {
        try {
          return { entry, features: await this.#selectIn(entry.layer, query, entry.record.selectionSymbol) }
        } catch (failure) {
          return { entry, features: [], failure: failure as Error }
        }
      }),
    )
    const [first] = results
    if (first?.failure && results.every(({ failure }) => failure)) throw first.failure
    return results
  }

  /** Selects features in a layer, and shows them with the given symbol until the results are cleared. */
  #selectIn(layer: FeatureLayer, query: Partial<Query>, symbolJson?: SymbolJSON | null): Promise<Graphic[]> {
    const { symbol = layer.getSelectionSymbol() } = this.#selections.get(layer) ?? {}
    layer.setSelectionSymbol(fromJson(symbolJson))
    const request = layer.selectFeatures(query, FeatureLayer.SELECTION_NEW)
    this.#selections.set(layer, { id: layer._selectionId, symbol })
    return request
  }

  _layerQueriesComplete(results: SelectionResult[], requestedAt?: number): void {
    const { nls } = this
    const notes: string[] = []
    for (const { entry, features, failure } of results) {
      const { title } = entry
      entry.features = features
      const count = localizeNumber(features.length)
      if (this.layersTable.showCount(entry))
        notes.push(substitute({ layer: title, count }, nls.notAllSelected))
      if (failure) notes.push(substitute({ layer: title, reason: failure.message }, nls.notSearched))
    }
    const features = results.flatMap((result) => result.features)
    const count = localizeNumber(features.length)
    this.#showMessage(features.length ? substitute({ count }, nls.selected) : nls.nothingSelected, notes)
    if (!features.length) {
      // Activate the drawing tool again, so that the user can try again.
      if (this.#lastTool && this.state !== 'closed') this.drawBox?.activate(this.#lastTool, requestedAt)
      return
    }
    this.#addButton(nls.enterValues, () => this.#openForm())
    const title = features.length === 1 ? nls.editorPopupTitleOne : nls.editorPopupTitle
    this.#popup.setTitle(substitute({ count }, title))
    this.form.show(this.updateLayers[0]!, features)
    this.#listenForClicks(requestedAt)
    // If the user has switched to another tool, don't open the form. The panel has a button for it.
    if (this.#clicks?.isActive) this.#showInspector()
  }

  /** While features are selected, a click on one of them opens the form, and other clicks have no effect. */
  #listenForClicks(requestedAt = this.requestedAt): void {
    const { map } = this
    const selected = this.updateLayers.filter(({ features }) => features.length)
    if (!selected.length) return
    const addListeners = () =>
      handles(
        ...selected.map(({ layer, features }) =>
          layer.on('click', ({ graphic }) => features.includes(graphic) && this.#showInspector()),
        ),
      )
    this.#clicks = takeClicks(map, addListeners, { time: requestedAt, node: this.domNode })
    this.#selectionHandles = handles(MapManager.getInstance().addWindow(this.#popup), this.#clicks)
  }

  #stopListening(): void {
    this.#selectionHandles?.remove()
    this.#selectionHandles = this.#clicks = null
  }

  /** Clears the selection, and also the entered values, unless they should apply to the next selection. */
  _clearResults(keepValues = false): void {
    this.stopLoading(this.#resultsNode)
    this.#stopListening()
    if (keepValues) this.form.close()
    else this.form.clear()
    for (const [layer, { id, symbol }] of this.#selections) {
      // Another tool, such as Edit, may have selected something else by now.
      if (layer._selectionId === id) layer.clearSelection()
      layer.setSelectionSymbol(symbol)
    }
    this.#selections.clear()
    for (const entry of this.updateLayers) entry.features = []
    this.syncLayers = []
    this.layersTable._clearRowHighlight()
    this.#resultsNode.replaceChildren()
  }

  #showInspector(): void {
    if (this.mouseClickPos && !this.#isSaving) this.#popup.show(this.mouseClickPos)
  }

  /** Opens the form, and moves the focus there. */
  #openForm(): void {
    this.#clicks?.reclaim()
    this.#showInspector()
    this.#popup.focus()
  }

  // Saving

  _attrInspectorOnSave(): void {
    const problem = this.form.getProblem()
    const entries = this.layersTable.checkedLayers.filter(({ features }) => features.length)
    if (problem || !entries.length) new Message({ text: problem || this.nls.errors.noSelectedLayers })
    else if (this.form.clearsFields) this.#confirmSave(() => this.#save(entries))
    else this.#save(entries)
  }

  /** Asks for confirmation if saving would clear a field in many features. */
  #confirmSave(save: () => void): void {
    const { editorPopupSaveBtn: label } = this.nls
    const dialog = new Message({
      text: this.form.summary,
      buttons: [
        {
          label,
          onClick: () => {
            dialog.close()
            save()
          },
        },
        { label: kestoNls.common.cancel, classNames: ['kesto-btn-vacation'] },
      ],
    })
  }

  #save(entries: UpdateLayer[]): void {
    this.#popup.hide()
    this.drawBox?.deactivate()
    this.#setSaving(true)
    this.#showMessage(this.nls.saving)
    const { checkedLayers } = this.layersTable
    for (const entry of this.updateLayers)
      if (!checkedLayers.includes(entry)) this.layersTable.showSkipped(entry)
    this.syncLayers = entries.map((entry) => this.#createTracker(entry))
    const edits = entries.map((entry, index) => this.#createEdit(entry, this.syncLayers[index]!))
    void new EditSaver(this.map).save(edits).then(() => this._syncComplete())
  }

  /** While the widget is saving, disables everything that changes the selection. */
  #setSaving(isSaving: boolean): void {
    this.#isSaving = isSaving
    for (const name of ['selectionTool', 'searchNode', 'tableLayerInfos'])
      this.attached(name).inert = isSaving
  }

  #createTracker(entry: UpdateLayer): LayerSyncDetails {
    const { length } = entry.features
    const tracker = new LayerSyncDetails({
      layerID: entry.id,
      totalRecordsToSync: length,
      numberOfRequest: Math.ceil(length / batchSize),
    })
    tracker.on('requestComplete', (progress) => this._requestComplete(progress))
    this.layersTable.showProgress(tracker)
    return tracker
  }

  /** Sends only the entered values, so that changes by other users to other fields are kept. */
  #createEdit({ layer, features }: UpdateLayer, tracker: LayerSyncDetails): LayerEdit {
    const { objectIdField: id, fields } = layer
    const { attributes: values } = withLayerFieldNames({ attributes: this.form.values }, fields)
    return {
      layer,
      updates: features.map(({ attributes }) => new Graphic(null, null, { ...values, [id]: attributes[id] })),
      isBatch: true,
      onSend: (results) => tracker.addDeferred(results),
      // The edit had failed, and the user tried it again from the notice on the map.
      onEnd: () => !this.#isSaving && this.syncLayers.includes(tracker) && this._syncComplete(),
    }
  }

  _requestComplete({ layerID }: Progress): void {
    const tracker = this.syncLayers.find((details) => details.layerID === layerID)
    if (tracker) this.layersTable.showProgress(tracker)
  }

  /** Shows how many features were saved. The others can still be tried again on the map, whatever is selected next. */
  _syncComplete(): void {
    if (this.destroyed) return
    const { nls, syncLayers } = this
    this.#setSaving(false)
    this._clearResults()
    const total = sum(syncLayers.map((tracker) => tracker.totalRecordsToSync))
    const saved = sum(syncLayers.map((tracker) => tracker.recordsSynced))
    const incomplete = syncLayers.filter((tracker) => tracker.recordsSynced < tracker.totalRecordsToSync)
    if (incomplete.length) this.syncLayers = syncLayers
    const notes = incomplete.map((tracker) => {
      this.layersTable.showProgress(tracker)
      const { layerID, totalRecordsToSync, recordsSynced, reasons } = tracker
      const { title: layer } = this.updateLayers.find(({ id }) => id === layerID)!
      const count = localizeNumber(totalRecordsToSync - recordsSynced)
      return substitute({ layer, count, reason: [...reasons].slice(0, 3).join(' ') }, nls.notSaved)
    })
    this.#showMessage(
      substitute({ saved: localizeNumber(saved), total: localizeNumber(total) }, nls.saved),
      notes,
    )
  }

  // Messages

  #showMessage(text: string, notes: string[] = []): void {
    this.#resultsNode.replaceChildren(
      ...[text, ...notes].map((textContent, index) => make('p', index ? 'note' : '', { textContent })),
    )
  }

  #addButton(textContent: string, onclick: () => void): void {
    this.#resultsNode.append(
      make('button', 'kesto-btn kesto-btn-vacation', { type: 'button', textContent, onclick }),
    )
  }
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, number) => total + number, 0)
}
