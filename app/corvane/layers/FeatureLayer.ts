import convertValues from 'rules/records/convertValues'
import readWhere from 'rules/where/readWhere'
import type Handle from 'toolkit/Handle'
import Graphic from '../graphic'
import kernel from '../kernel'
import type CorvaneMap from '../map'
import type Renderer from '../renderers/Renderer'
import toServiceRenderer from '../renderers/toServiceRenderer'
import type { CancellablePromise } from '../request'
import SpatialReference from '../SpatialReference'
import type MapSymbol from '../symbols/MapSymbol'
import type TimeExtent from '../TimeExtent'
import FeatureSet from '../tasks/FeatureSet'
import { getIdField } from '../tasks/normalizeRecords'
import QueryTask, { type RelatedRecords } from '../tasks/QueryTask'
import Query from '../tasks/query'
import type RelationshipQuery from '../tasks/RelationshipQuery'
import type FeatureEditResult from './FeatureEditResult'
import * as attachments from './features/attachments'
import DescribedLayer from './features/DescribedLayer'
import { type FeatureCollectionJSON, type LayerDefinitionJSON, readDefinition } from './features/description'
import { getEditCapabilities, getEditSummary } from './features/editCapabilities'
import type { EditOptions, EditResults } from './features/edits'
import FeatureCache from './features/FeatureCache'
import { getNeededFields } from './features/getNeededFields'
import joinConditions from './features/joinConditions'
import queryGraphics, { isInTime } from './features/queryGraphics'
import Selection, { methods } from './features/Selection'
import saveEdits from './features/saveEdits'
import ViewLoader from './features/ViewLoader'
import type { GraphicsLayerEvents, GraphicsLayerOptions } from './GraphicsLayer'
import type LabelClassJSON from './labels/LabelClassJSON'
import type { default as Layer, PrintSource } from './layer'
import type OrluneDynamicMapServiceLayer from './OrluneDynamicMapServiceLayer'

type Callback<T> = ((result: T) => void) | null
type Errback = ((error: Error) => void) | null

export interface FeatureLayerEvents extends GraphicsLayerEvents {
  'before-apply-edits': { adds: Graphic[]; updates: Graphic[]; deletes: Graphic[] }
  'edits-complete': EditResults
  'selection-complete': { features: Graphic[]; method: number }
  'selection-clear': object
  /** The layer shows other features, because its filter or time has changed. */
  'definition-change': object
  /** The service's features may have changed. */
  refresh: object
}

export interface FeatureLayerOptions extends GraphicsLayerOptions {
  mode?: number
  /** All fields by default. Fields that the layer itself needs are always loaded. */
  outFields?: string[]
  definitionExpression?: string | null
  /** The layer's description, if already known, to avoid requesting it. */
  resourceInfo?: LayerDefinitionJSON | string | null
  useMapTime?: boolean
  /** Set this to false to load lines and areas in full detail at every scale. */
  autoGeneralize?: boolean
  gdbVersion?: string | null
  /** Replaces the labels in the layer's description. */
  labelingInfo?: LabelClassJSON[] | null
  /** True by default. */
  showLabels?: boolean
  /** The map service that draws this layer, if it stands for a sublayer. Both show the same features. */
  drawnBy?: { service: DrawingService; id: number }
}

type DrawingService = Layer &
  Partial<Pick<OrluneDynamicMapServiceLayer, 'layerDefinitions' | 'layerTimeOptions'>>

/**
 * The features of a service's layer or of a collection, drawn by the page. From a service, it only loads what the view
 * needs. A feature keeps its graphic when it is read again.
 */
export default class FeatureLayer extends DescribedLayer<FeatureLayerEvents> {
  /** Loads all features at once, those in view, or only selected ones. */
  static readonly MODE_SNAPSHOT = 0
  static readonly MODE_ONDEMAND = 1
  static readonly MODE_SELECTION = 2
  static readonly MODE_AUTO = 6
  static readonly SELECTION_NEW = methods.new
  static readonly SELECTION_ADD = methods.add
  static readonly SELECTION_SUBTRACT = methods.subtract

  override readonly declaredClass: string = 'corvane.layers.FeatureLayer'
  override readonly hasService: boolean
  mode: number
  outFields: string[]
  gdbVersion: string | null
  autoGeneralize: boolean

  onBeforeApplyEdits = this.hook<[adds: Graphic[], updates: Graphic[], deletes: Graphic[]]>(
    'before-apply-edits',
    'adds',
    'updates',
    'deletes',
  )
  onEditsComplete = this.hook<
    [adds: FeatureEditResult[], updates: FeatureEditResult[], deletes: FeatureEditResult[]]
  >('edits-complete', 'adds', 'updates', 'deletes')
  onSelectionComplete = this.hook<[features: Graphic[], method: number]>(
    'selection-complete',
    'features',
    'method',
  )
  onSelectionClear = this.hook('selection-clear')
  onDefinitionChange = this.hook('definition-change')
  onRefresh = this.hook('refresh')

  #expression: string | null
  #addedFilters = new Set<{ clause: string }>()
  #drawnBy: FeatureLayerOptions['drawnBy']
  #matchesFilter: (attributes: Graphic['attributes']) => boolean = () => true
  #featureCache = new FeatureCache(() => this.objectIdField)
  #loader = new ViewLoader(this, this.#featureCache)
  #selection = new Selection(this, this.#featureCache)
  #isEditable = false
  /** The map that shows the layer's labels. */
  #labeledMap: CorvaneMap | null = null

  /**
   * `source` is the URL of a service, or a collection. `fileUrl` is the URL that the collection was read from, if any.
   */
  constructor(
    source: string | FeatureCollectionJSON | Promise<FeatureCollectionJSON>,
    options: FeatureLayerOptions = {},
    fileUrl: string | null = null,
  ) {
    super(options, typeof source === 'string' ? source.replace(/\/+(?=$|\?)/, '') : fileUrl)
    this.hasService = typeof source === 'string'
    this.mode = options.mode ?? (this.hasService ? FeatureLayer.MODE_ONDEMAND : FeatureLayer.MODE_SNAPSHOT)
    this.outFields = options.outFields?.length ? options.outFields : ['*']
    this.gdbVersion = options.gdbVersion ?? null
    this.autoGeneralize = options.autoGeneralize ?? true
    this.useMapTime = options.useMapTime ?? true
    this.#expression = options.definitionExpression || null
    this.#drawnBy = options.drawnBy
    options.drawnBy?.service.on('drawing-change', () => this.onDefinitionChange())
    this.labelingInfo = options.showLabels === false ? [] : (options.labelingInfo ?? null)
    this.on('suspend', () => this.#loader.stop())
    this.on('resume', () => {
      this.#loader.update()
      void this.#addLabels()
    })
    const { resourceInfo } = options
    const definition = typeof resourceInfo === 'string' ? (JSON.parse(resourceInfo) as object) : resourceInfo
    const collection =
      typeof source !== 'string'
        ? source
        : definition
          ? toCollection(definition)
          : readDefinition(source).then(toCollection)
    void this.load<FeatureCollectionJSON>(collection, (collection) => {
      const json = definitionOf(collection)
      this.applyDefinition(json)
      const { transparency } = json.drawingInfo ?? {}
      if (transparency && options.opacity == null) this.setOpacity(1 - transparency / 100)
      if (this.hasService) {
        void this._identifyUser()
        return
      }
      this.#expression ??= json.definitionExpression || null
      this.#parseFilter()
      this.addFeatures(collection)
    })
  }

  protected addFeatures({ layerDefinition, featureSet }: FeatureCollectionJSON): void {
    const reference = featureSet?.spatialReference ?? this.spatialReference
    const features = featureSet?.features ?? []
    if (!getIdField(layerDefinition)) this.#avoidRepeatedIds(features)
    const { objectIdField } = this
    const areGraphics = features[0] instanceof Graphic
    const converted = areGraphics ? features : convertValues(features, layerDefinition.fields)
    for (const [index, json] of converted.entries()) {
      const graphic = json instanceof Graphic ? json : new Graphic(json)
      if (reference && json.geometry && !json.geometry.spatialReference)
        graphic.geometry?.setSpatialReference(SpatialReference.from(reference))
      graphic.attributes[objectIdField] ??= index + 1
      this.add(graphic)
    }
  }

  /** If no key is declared, a column with the key's name can mean something else, and have repeated or empty cells. */
  #avoidRepeatedIds(features: { attributes?: Record<string, unknown> | null }[]): void {
    const hasRepeatedIds = () => {
      // Empty cells get the feature's position as its ID.
      const ids = features.map(({ attributes }, index) => attributes?.[this.objectIdField] ?? index + 1)
      return new Set(ids).size < ids.length
    }
    while (hasRepeatedIds()) this.objectIdField += '_1'
  }

  // Printing, scale, and labels

  /** Null if the service can't reproduce what the map shows with one filter and one renderer. */
  override _printSource(showLabels: boolean, scale: number): PrintSource | null {
    const { url, gdbVersion, labelingInfo, mode } = this
    const currentRenderer = this._rendererAt(scale)
    const renderer = currentRenderer && toServiceRenderer(currentRenderer, scale)
    const canReproduce =
      mode !== FeatureLayer.MODE_SELECTION &&
      (!!renderer || !this.renderer) &&
      this.graphics.every(({ symbol, visible }) => !symbol && visible)
    if (!url || this.isFile || !canReproduce) return null
    const definitionExpression = this.getDefinitionExpression()
    const drawingInfo = {
      ...(renderer && { renderer }),
      ...(showLabels && labelingInfo?.length ? { labelingInfo } : { showLabels: false }),
    }
    return {
      url,
      isRarelySupported: !!currentRenderer && (currentRenderer.isDataDriven || currentRenderer.drawsImage),
      description: {
        layerType: 'OrluneFeatureLayer',
        layerDefinition: { ...(definitionExpression && { definitionExpression }), drawingInfo },
        ...(gdbVersion && { gdbVersion }),
      },
    }
  }

  get _isSelOnly(): boolean {
    return this.mode === FeatureLayer.MODE_SELECTION
  }

  get _isMapAtVisibleScale(): boolean {
    return this.visibleAtMapScale
  }

  async #addLabels(): Promise<void> {
    const map = this._map
    if (!map || !this.labelingInfo?.length || this.#labeledMap === map) return
    this.#labeledMap = map
    try {
      const { default: MapLabels } = await import('./labels/MapLabels')
      if (this._map === map) this.addMapHandle(MapLabels.of(map).add(this))
    } catch (error) {
      this.#labeledMap = null
      console.error(`The features of the layer "${this.id}" can't be labeled.`, error)
    }
  }

  // Visible features

  /** The layer's own filter, combined with those that tools have added. */
  getDefinitionExpression(): string | null {
    const { service, id = 0 } = this.#drawnBy ?? {}
    const definitions = service?.layerDefinitions as Record<number, string> | null | undefined
    const ownFilter = this.#expression ?? definitions?.[id] ?? null
    return this.#addedFilters.size ? joinConditions(ownFilter, this._addedFilterExpression) : ownFilter
  }

  /** Shows only the features that meet a condition; null shows all again. */
  setDefinitionExpression(expression: string | null): void {
    if ((expression || null) === this.#expression) return
    this.#expression = expression || null
    this.#applyFilter()
  }

  /** Adds a filter to all others that apply. Removing the handle removes it. */
  addFilter(clause: string): Handle {
    const filter = { clause }
    this.#addedFilters.add(filter)
    this.#applyFilter()
    return { remove: () => this.#addedFilters.delete(filter) && this.#applyFilter() }
  }

  /** The filters that tools have added, without the layer's own. */
  get _addedFilterExpression(): string | null {
    return joinConditions(...[...this.#addedFilters].map(({ clause }) => clause))
  }

  #applyFilter(): void {
    if (this.hasService) this.#loader.reload(true)
    else {
      this.#parseFilter()
      this.redraw()
    }
    this.onDefinitionChange()
  }

  #parseFilter(): void {
    this.#matchesFilter = readWhere(this.getDefinitionExpression() ?? '', this.fields)
  }

  override get _time(): TimeExtent | null {
    const { service, id = 0 } = this.#drawnBy ?? {}
    if (service) return service.layerTimeOptions?.[id]?.useTime === false ? null : service._time
    return super._time
  }

  #applyTime(): void {
    if (!this.timeInfo) return
    if (this.isLoadedAtOnce) this.redraw()
    else this.#loader.reload(true)
    this.onDefinitionChange()
  }

  /** Reads the features again. The old ones stay until the new ones have loaded. */
  override refresh(): void {
    if (this.hasService) this.#loader.reload()
    else this.redraw()
    this.onRefresh()
  }

  protected override requestRedraw(): void {
    this.#loader.update()
  }

  override setRenderer(renderer: Renderer | null): void {
    super.setRenderer(renderer)
    // The renderer may need fields that weren't loaded.
    if (this.hasService && !this.outFields.includes('*')) this.#loader.reload()
  }

  // Properties for the loader

  get isLoadedByView(): boolean {
    return this.hasService && this.loaded && !!this.geometryType && !this._isSelOnly
  }

  /** Whether all features are loaded at once, and the page filters them by time. */
  get isLoadedAtOnce(): boolean {
    return this.mode === FeatureLayer.MODE_SNAPSHOT
  }

  /**
   * Whether shapes are simplified to the detail that is visible. Users need the full shapes for editing, and without an
   * ID field, features are recognized by their shapes.
   */
  get isSimplified(): boolean {
    const hasShape = /Polyline|Polygon/.test(this.geometryType ?? '')
    return this.autoGeneralize && hasShape && !!this._idField && !this.isLoadedAtOnce && !this.isEditable()
  }

  get supportsPagination(): boolean {
    return !!this.advancedQueryCapabilities['supportsPagination']
  }

  isSelected(graphic: Graphic): boolean {
    return this.#selection.has(graphic)
  }

  _viewQuery(query: Query): Query {
    const time = this.isLoadedAtOnce ? null : this._time
    query.spatialRelationship = Query.SPATIAL_REL_ENVELOPEINTERSECTS
    if (!this.isEditable()) query.geometryPrecision = this._map?.spatialReference.isGeographic() ? 7 : 2
    return this._completeQuery({ ...query, timeExtent: time })
  }

  override _getSymbol(graphic: Graphic): MapSymbol | null {
    if (!this.hasService && !this.#matchesFilter(graphic.attributes)) return null
    // Keep selected features visible at any time if users can change or delete them.
    const followsTime = this.isLoadedAtOnce && !(this.isSelected(graphic) && this.isEditable())
    const time = followsTime ? this._time : null
    if (time && !isInTime(graphic.attributes, this.timeInfo!, time)) return null
    return this.#selection.symbolOf(graphic) ?? super._getSymbol(graphic)
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.addMapHandle(map.on('extent-change', () => this.#loader.update()))
    this.addMapHandle(map.on('time-extent-change', () => this.useMapTime && this.#applyTime()))
    // Another map may have another coordinate system.
    this.#loader.reload()
  }

  override _unsetMap(map: CorvaneMap): void {
    this.#loader.stop()
    this.#labeledMap = null
    super._unsetMap(map)
  }

  // Queries, limited by the layer's own filter

  /** Adds the layer's filter, and fills in what the caller left out. */
  _completeQuery(query: Partial<Query>): Query {
    const isSummary = !!query.outStatistics?.length || !!query.returnDistinctValues
    return new Query({
      ...query,
      where: joinConditions(this.getDefinitionExpression(), query.where),
      outFields: query.outFields ?? (isSummary ? null : getNeededFields(this)),
      returnGeometry: query.returnGeometry ?? (!!this.geometryType && !isSummary),
      outSpatialReference: query.outSpatialReference ?? this._map?.spatialReference ?? null,
      gdbVersion: query.gdbVersion ?? this.gdbVersion,
    })
  }

  #runQuery<T>(
    queryService: (task: QueryTask) => CancellablePromise<T>,
    queryLocally: () => Promise<T>,
    callback?: Callback<T>,
    errback?: Errback,
  ): CancellablePromise<T> {
    const serviceQuery = this.hasService ? queryService(new QueryTask(this.url!)) : undefined
    return Object.assign(withCallbacks(serviceQuery ?? queryLocally(), callback, errback), {
      cancel: (reason?: Error) => serviceQuery?.cancel(reason),
    })
  }

  #findFeatures(query: Partial<Query>): Promise<Graphic[]> {
    return queryGraphics(this._localFeatures, this._completeQuery(query), this)
  }

  queryFeatures(
    query: Partial<Query>,
    callback?: Callback<FeatureSet>,
    errback?: Errback,
  ): CancellablePromise<FeatureSet> {
    return this.#executeQuery(this._completeQuery(query), callback, errback)
  }

  #executeQuery(
    query: Query,
    callback?: Callback<FeatureSet>,
    errback?: Errback,
  ): CancellablePromise<FeatureSet> {
    const queryLocally = async () => {
      const featureSet = new FeatureSet()
      featureSet.features = await queryGraphics(this._localFeatures, query, this)
      featureSet.geometryType = this.geometryType
      featureSet.fields = this.fields.map((field) => ({ ...field.toJson() }))
      featureSet.objectIdFieldName = this.objectIdField
      featureSet.spatialReference =
        featureSet.features[0]?.geometry?.spatialReference ?? this.spatialReference
      return featureSet
    }
    return this.#runQuery((task) => task.execute(query), queryLocally, callback, errback)
  }

  queryIds(
    query: Partial<Query>,
    callback?: Callback<(number | string)[]>,
    errback?: Errback,
  ): CancellablePromise<(number | string)[]> {
    const queryLocally = async () =>
      (await this.#findFeatures(query)).map(({ attributes }) => attributes[this.objectIdField] as number)
    return this.#runQuery(
      (task) => task.executeForIds(this._completeQuery(query)),
      queryLocally,
      callback,
      errback,
    )
  }

  queryCount(
    query: Partial<Query>,
    callback?: Callback<number>,
    errback?: Errback,
  ): CancellablePromise<number> {
    const queryLocally = async () => (await this.#findFeatures(query)).length
    return this.#runQuery(
      (task) => task.executeForCount(this._completeQuery(query)),
      queryLocally,
      callback,
      errback,
    )
  }

  /** Related records by the object ID of the feature that they belong to. */
  queryRelatedFeatures(
    query: RelationshipQuery,
    callback?: Callback<RelatedRecords>,
    errback?: Errback,
  ): CancellablePromise<RelatedRecords> {
    const queryLocally = async () => ({})
    return this.#runQuery((task) => task.executeRelationshipQuery(query), queryLocally, callback, errback)
  }

  // Selection

  /**
   * Selects the features that a query finds, in full detail, and returns the layer's own graphics for them. Features
   * that the map doesn't show at its current time are left out.
   */
  selectFeatures(
    query: Partial<Query>,
    method: number = FeatureLayer.SELECTION_NEW,
    callback?: ((features: Graphic[], method: number) => void) | null,
    errback?: Errback,
  ): CancellablePromise<Graphic[]> {
    const applySelection = this.#selection.startChange(method)
    const isById = !!query.objectIds?.length
    const timeExtent = query.timeExtent ?? (isById ? null : this._time)
    const complete = this._completeQuery({ ...query, timeExtent, outFields: null, returnGeometry: null })
    // A query by ID selects exactly those features, even a new one that the layer's filter or the map's time excludes.
    if (isById) complete.where = query.where ?? null
    const request = this.#executeQuery(complete)
    const result = request.then(({ features }) => {
      const selected = applySelection(features)
      callback?.(selected, method)
      this.onSelectionComplete(selected, method)
      return selected
    })
    if (errback) result.catch(errback)
    return Object.assign(result, { cancel: request.cancel })
  }

  getSelectedFeatures(): Graphic[] {
    return this.#selection.list()
  }

  /** Changes as soon as a tool starts to select other features, even before they are found. */
  get _selectionId(): number {
    return this.#selection.latestChangeId
  }

  /** Keeps the current selection, even if a query that would change it is still running. */
  _keepSelection(): void {
    this.#selection.ignorePendingChanges()
  }

  clearSelection(): this {
    this.#selection.clear()
    this.onSelectionClear()
    return this
  }

  /** Sets the symbol of selected features; null draws them with their own. */
  setSelectionSymbol(symbol: MapSymbol | null): void {
    this.#selection.setSymbol(symbol)
  }

  getSelectionSymbol(): MapSymbol | null {
    return this.#selection.symbol
  }

  /** A copy of a selected feature as the service has it, without unsaved changes; null if it isn't selected. */
  getSavedState(graphic: Graphic): Graphic | null {
    return this.#selection.getSaved(graphic)
  }

  /** Updates selected features to what the service has now, and discards their unsaved changes. */
  _updateSelected(stored: Iterable<Graphic>): void {
    for (const feature of stored) {
      const graphic = this.#featureCache.get(feature.attributes[this.objectIdField] as number)
      const saved = graphic && this.#selection.getSaved(graphic)
      if (!saved) continue
      const attributes = { ...saved.attributes, ...feature.attributes }
      this.#selection.setSaved(graphic, { geometry: feature.geometry ?? saved.geometry, attributes })
      this.#selection.restore(graphic)
    }
  }

  /** Removes deselected features that were only on the map because they were selected. */
  _removeDeselected(graphics: Graphic[]): void {
    if (this._isSelOnly) this.removeAll(graphics)
    else if (this.hasService) this.#loader.update()
  }

  /** The feature's graphic, if the page has loaded it. */
  getFeature(objectId: number | string): Graphic | undefined {
    if (this.hasService) return this.#featureCache.get(objectId)
    return this.graphics.find(({ attributes }) => String(attributes[this.objectIdField]) === String(objectId))
  }

  // Editing

  isEditable(): boolean {
    const { canCreate, canUpdate, canDelete } = this.getEditCapabilities()
    return canCreate || canUpdate || canDelete
  }

  /** Sets whether users can edit the features of a collection in the page. */
  setEditable(editable: boolean): this {
    this.#isEditable = editable
    return this
  }

  /** Tells the service who the user is, if it records who creates and changes features. */
  async _identifyUser(): Promise<void> {
    const { url, editFieldsInfo } = this
    if (url && editFieldsInfo && this.isEditable()) await kernel.id.identifyUser(url)
  }

  /** Which edits the layer allows, or which ones a user may make to a single feature. */
  getEditCapabilities({ feature, userId }: { feature?: Graphic | null; userId?: string } = {}) {
    if (!this.hasService)
      return { canCreate: this.#isEditable, canUpdate: this.#isEditable, canDelete: this.#isEditable }
    return getEditCapabilities(this, feature, userId ?? this.credential?.userId)
  }

  /** Who created a feature, and who last changed it. */
  getEditSummary(feature: Graphic): string {
    return getEditSummary(feature, this.editFieldsInfo)
  }

  /**
   * Saves either all edits or none, unless the options say otherwise. The map then shows what was saved, and the
   * previous state of what wasn't. The result, also in "edits-complete", has an entry for each feature. Its three lists
   * are available by name and by index.
   */
  applyEdits(
    adds?: Graphic[] | null,
    updates?: Graphic[] | null,
    deletes?: Graphic[] | null,
    callback?:
      | ((adds: FeatureEditResult[], updates: FeatureEditResult[], deletes: FeatureEditResult[]) => void)
      | null,
    errback?: Errback,
    options?: EditOptions,
  ): Promise<EditResults> {
    const edits = { adds: adds ?? [], updates: updates ?? [], deletes: deletes ?? [] }
    this.onBeforeApplyEdits(edits.adds, edits.updates, edits.deletes)
    const result = saveEdits(this, edits, this.#loader, this.#selection, options).then((results) => {
      const lists = [results.adds, results.updates, results.deletes] as const
      callback?.(...lists)
      return Object.assign([...lists], results)
    })
    if (errback) result.catch(errback)
    return result
  }

  // Attachments

  queryAttachmentInfos(
    objectId: number,
    callback?: Callback<attachments.AttachmentInfo[]>,
    errback?: Errback,
  ): Promise<attachments.AttachmentInfo[]> {
    return withCallbacks(
      this.hasService ? attachments.readAttachments(this, objectId) : Promise.resolve([]),
      callback,
      errback,
    )
  }

  /** Uploads the file in a form. */
  addAttachment(
    objectId: number,
    form: HTMLFormElement | FormData,
    callback?: Callback<attachments.AttachmentResult>,
    errback?: Errback,
  ): Promise<attachments.AttachmentResult> {
    return withCallbacks(attachments.addAttachment(this, objectId, form), callback, errback)
  }

  deleteAttachments(
    objectId: number,
    attachmentIds: number[],
    callback?: Callback<attachments.AttachmentResult[]>,
    errback?: Errback,
  ): Promise<attachments.AttachmentResult[]> {
    return withCallbacks(attachments.deleteAttachments(this, objectId, attachmentIds), callback, errback)
  }
}

const toCollection = (layerDefinition: LayerDefinitionJSON): FeatureCollectionJSON => ({ layerDefinition })

/** Some collections specify the geometry type only in their feature set. */
function definitionOf({ layerDefinition, featureSet }: FeatureCollectionJSON): LayerDefinitionJSON {
  return { ...layerDefinition, geometryType: layerDefinition.geometryType ?? featureSet?.geometryType }
}

/** Calls the callbacks, if there are any, and returns a promise for the same result. */
function withCallbacks<T>(result: Promise<T>, callback?: Callback<T>, errback?: Errback): Promise<T> {
  const promise = result.then((value) => {
    callback?.(value)
    return value
  })
  if (errback) promise.catch(errback)
  return promise
}
