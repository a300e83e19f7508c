import valuesByType from 'rules/records/valuesByType'
import readWhere from 'rules/where/readWhere'
import type Handle from 'toolkit/Handle'
import Graphic from '../graphic'
import kernel from '../kernel'
import type CorvaneMap from '../map'
import forServices from '../renderers/forServices'
import type Renderer from '../renderers/Renderer'
import type { CancellablePromise } from '../request'
import SpatialReference from '../SpatialReference'
import type MapSymbol from '../symbols/MapSymbol'
import type TimeExtent from '../TimeExtent'
import FeatureSet from '../tasks/FeatureSet'
import QueryTask, { type RelatedRecords } from '../tasks/QueryTask'
import Query from '../tasks/query'
import type RelationshipQuery from '../tasks/RelationshipQuery'
import type FeatureEditResult from './FeatureEditResult'
import * as attachments from './features/attachments'
import DescribedLayer from './features/DescribedLayer'
import { type FeatureCollectionJSON, type LayerDefinitionJSON, readDefinition } from './features/description'
import type { EditOptions, EditResults } from './features/edits'
import { fieldsNeeded } from './features/fieldsNeeded'
import findInPage, { isInTime } from './features/findInPage'
import joinConditions from './features/joinConditions'
import KnownFeatures from './features/KnownFeatures'
import { editCapabilities, editSummary } from './features/rights'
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
  override readonly isServed: boolean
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
  #narrowing = new Set<{ clause: string }>()
  #drawnBy: FeatureLayerOptions['drawnBy']
  #fits: (attributes: Graphic['attributes']) => boolean = () => true
  #known = new KnownFeatures(() => this.objectIdField)
  #loader = new ViewLoader(this, this.#known)
  #selection = new Selection(this, this.#known)
  #isEditable = false
  /** The map that shows the layer's labels. */
  #labelled: CorvaneMap | null = null

  /** `source` is the URL of a service, or a collection. `file` is the URL that the collection was read from, if any. */
  constructor(
    source: string | FeatureCollectionJSON | Promise<FeatureCollectionJSON>,
    options: FeatureLayerOptions = {},
    file: string | null = null,
  ) {
    super(options, typeof source === 'string' ? source.replace(/\/+(?=$|\?)/, '') : file)
    this.isServed = typeof source === 'string'
    this.mode = options.mode ?? (this.isServed ? FeatureLayer.MODE_ONDEMAND : FeatureLayer.MODE_SNAPSHOT)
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
      void this.#label()
    })
    const { resourceInfo } = options
    const given = typeof resourceInfo === 'string' ? (JSON.parse(resourceInfo) as object) : resourceInfo
    const collection =
      typeof source !== 'string' ? source : given ? described(given) : readDefinition(source).then(described)
    void this.load<FeatureCollectionJSON>(collection, (collection) => {
      const json = definitionOf(collection)
      this.takeDefinition(json)
      const { transparency } = json.drawingInfo ?? {}
      if (transparency && options.opacity == null) this.setOpacity(1 - transparency / 100)
      if (this.isServed) {
        void this._introduceUser()
        return
      }
      this.#expression ??= json.definitionExpression || null
      this.#readCondition()
      this.takeFeatures(collection)
    })
  }

  protected takeFeatures({ layerDefinition, featureSet }: FeatureCollectionJSON): void {
    const reference = featureSet?.spatialReference ?? this.spatialReference
    const { objectIdField } = this
    const features = featureSet?.features ?? []
    const isMade = features[0] instanceof Graphic
    const typed = isMade ? features : valuesByType(features, layerDefinition.fields)
    for (const [index, json] of typed.entries()) {
      const graphic = json instanceof Graphic ? json : new Graphic(json)
      if (reference && json.geometry && !json.geometry.spatialReference)
        graphic.geometry?.setSpatialReference(SpatialReference.from(reference))
      graphic.attributes[objectIdField] ??= index + 1
      this.add(graphic)
    }
  }

  // Printing, scale, and labels

  /** Null if the service can't reproduce what the map shows with one filter and one renderer. */
  override _printSource(showLabels: boolean, scale: number): PrintSource | null {
    const { url, gdbVersion, labelingInfo, mode } = this
    const shown = this._rendererAt(scale)
    const renderer = shown && forServices(shown, scale)
    const isDrawnAlike =
      mode !== FeatureLayer.MODE_SELECTION &&
      (!!renderer || !this.renderer) &&
      this.graphics.every(({ symbol, visible }) => !symbol && visible)
    if (!url || this.isFile || !isDrawnAlike) return null
    const definitionExpression = this.getDefinitionExpression()
    const drawingInfo = {
      ...(renderer && { renderer }),
      ...(showLabels && labelingInfo?.length ? { labelingInfo } : { showLabels: false }),
    }
    return {
      address: url,
      isUncommon: !!shown && (shown.isByValues || shown.isPicture),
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

  /** Adds the layer's labels to the map. */
  async #label(): Promise<void> {
    const map = this._map
    if (!map || !this.labelingInfo?.length || this.#labelled === map) return
    this.#labelled = map
    try {
      const { default: MapLabels } = await import('./labels/MapLabels')
      if (this._map === map) this.follow(MapLabels.of(map).add(this))
    } catch (error) {
      this.#labelled = null
      console.error(`The features of the layer "${this.id}" can't be labeled.`, error)
    }
  }

  // Which features it shows

  /** The layer's own filter, combined with those that tools have added. */
  getDefinitionExpression(): string | null {
    const { service, id = 0 } = this.#drawnBy ?? {}
    const definitions = service?.layerDefinitions as Record<number, string> | null | undefined
    const own = this.#expression ?? definitions?.[id] ?? null
    return this.#narrowing.size ? joinConditions(own, this._narrowing) : own
  }

  /** Shows only the features that meet a condition; null shows all again. */
  setDefinitionExpression(expression: string | null): void {
    if ((expression || null) === this.#expression) return
    this.#expression = expression || null
    this.#showOthers()
  }

  /** Adds a filter to all others that apply. Removing the handle removes it. */
  narrow(clause: string): Handle {
    const own = { clause }
    this.#narrowing.add(own)
    this.#showOthers()
    return { remove: () => this.#narrowing.delete(own) && this.#showOthers() }
  }

  /** The filters that tools have added, without the layer's own. */
  get _narrowing(): string | null {
    return joinConditions(...[...this.#narrowing].map(({ clause }) => clause))
  }

  #showOthers(): void {
    if (this.isServed) this.#loader.renew(true)
    else {
      this.#readCondition()
      this.redraw()
    }
    this.onDefinitionChange()
  }

  #readCondition(): void {
    this.#fits = readWhere(this.getDefinitionExpression() ?? '', this.fields)
  }

  override get _time(): TimeExtent | null {
    const { service, id = 0 } = this.#drawnBy ?? {}
    if (service) return service.layerTimeOptions?.[id]?.useTime === false ? null : service._time
    return super._time
  }

  #timeChanged(): void {
    if (!this.timeInfo) return
    if (this.isReadWhole) this.redraw()
    else this.#loader.renew(true)
    this.onDefinitionChange()
  }

  /** Reads the features again. The old ones stay until the new ones have loaded. */
  override refresh(): void {
    if (this.isServed) this.#loader.renew()
    else this.redraw()
    this.onRefresh()
  }

  protected override drawAgain(): void {
    this.#loader.update()
  }

  override setRenderer(renderer: Renderer | null): void {
    super.setRenderer(renderer)
    // The renderer may need fields that weren't loaded.
    if (this.isServed && !this.outFields.includes('*')) this.#loader.renew()
  }

  // What the loader needs to know

  get isReadByView(): boolean {
    return this.isServed && this.loaded && !!this.geometryType && !this._isSelOnly
  }

  /** Whether all features are loaded at once, and the page filters them by time. */
  get isReadWhole(): boolean {
    return this.mode === FeatureLayer.MODE_SNAPSHOT
  }

  /**
   * Whether shapes are simplified to the detail that is visible. Users need the full shapes for editing, and without an
   * ID field, features are recognized by their shapes.
   */
  get isSimplified(): boolean {
    const hasShape = /Polyline|Polygon/.test(this.geometryType ?? '')
    return this.autoGeneralize && hasShape && !!this._ownKey && !this.isReadWhole && !this.isEditable()
  }

  get supportsPagination(): boolean {
    return !!this.advancedQueryCapabilities['supportsPagination']
  }

  isSelected(graphic: Graphic): boolean {
    return this.#selection.has(graphic)
  }

  _viewQuery(query: Query): Query {
    const time = this.isReadWhole ? null : this._time
    query.spatialRelationship = Query.SPATIAL_REL_ENVELOPEINTERSECTS
    if (!this.isEditable()) query.geometryPrecision = this._map?.spatialReference.isGeographic() ? 7 : 2
    return this._complete({ ...query, timeExtent: time })
  }

  override _getSymbol(graphic: Graphic): MapSymbol | null {
    if (!this.isServed && !this.#fits(graphic.attributes)) return null
    const time = this.isReadWhole ? this._time : null
    if (time && !isInTime(graphic.attributes, this.timeInfo!, time)) return null
    return this.#selection.symbolOf(graphic) ?? super._getSymbol(graphic)
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.follow(map.on('extent-change', () => this.#loader.update()))
    this.follow(map.on('time-extent-change', () => this.useMapTime && this.#timeChanged()))
    // Another map may have another coordinate system.
    this.#loader.renew()
  }

  override _unsetMap(map: CorvaneMap): void {
    this.#loader.stop()
    this.#labelled = null
    super._unsetMap(map)
  }

  // Queries, limited by the layer's own filter

  /** Adds the layer's filter, and fills in what the caller left out. */
  _complete(query: Partial<Query>): Query {
    const isSummary = !!query.outStatistics?.length || !!query.returnDistinctValues
    return new Query({
      ...query,
      where: joinConditions(this.getDefinitionExpression(), query.where),
      outFields: query.outFields ?? (isSummary ? null : fieldsNeeded(this)),
      returnGeometry: query.returnGeometry ?? (!!this.geometryType && !isSummary),
      outSpatialReference: query.outSpatialReference ?? this._map?.spatialReference ?? null,
      gdbVersion: query.gdbVersion ?? this.gdbVersion,
    })
  }

  #ask<T>(
    ofService: (task: QueryTask) => CancellablePromise<T>,
    ofPage: () => Promise<T>,
    callback?: Callback<T>,
    errback?: Errback,
  ): CancellablePromise<T> {
    const asked = this.isServed ? ofService(new QueryTask(this.url!)) : undefined
    return Object.assign(told(asked ?? ofPage(), callback, errback), {
      cancel: (reason?: Error) => asked?.cancel(reason),
    })
  }

  #find(query: Partial<Query>): Promise<Graphic[]> {
    return findInPage(this._held, this._complete(query), this)
  }

  queryFeatures(
    query: Partial<Query>,
    callback?: Callback<FeatureSet>,
    errback?: Errback,
  ): CancellablePromise<FeatureSet> {
    return this.#read(this._complete(query), callback, errback)
  }

  #read(query: Query, callback?: Callback<FeatureSet>, errback?: Errback): CancellablePromise<FeatureSet> {
    const inPage = async () => {
      const found = new FeatureSet()
      found.features = await findInPage(this._held, query, this)
      found.geometryType = this.geometryType
      found.fields = this.fields.map((field) => ({ ...field.toJson() }))
      found.objectIdFieldName = this.objectIdField
      found.spatialReference = found.features[0]?.geometry?.spatialReference ?? this.spatialReference
      return found
    }
    return this.#ask((task) => task.execute(query), inPage, callback, errback)
  }

  queryIds(
    query: Partial<Query>,
    callback?: Callback<(number | string)[]>,
    errback?: Errback,
  ): CancellablePromise<(number | string)[]> {
    const inPage = async () =>
      (await this.#find(query)).map(({ attributes }) => attributes[this.objectIdField] as number)
    return this.#ask((task) => task.executeForIds(this._complete(query)), inPage, callback, errback)
  }

  queryCount(
    query: Partial<Query>,
    callback?: Callback<number>,
    errback?: Errback,
  ): CancellablePromise<number> {
    const inPage = async () => (await this.#find(query)).length
    return this.#ask((task) => task.executeForCount(this._complete(query)), inPage, callback, errback)
  }

  /** Related records by the object ID of the feature that they belong to. */
  queryRelatedFeatures(
    query: RelationshipQuery,
    callback?: Callback<RelatedRecords>,
    errback?: Errback,
  ): CancellablePromise<RelatedRecords> {
    const inPage = async () => ({})
    return this.#ask((task) => task.executeRelationshipQuery(query), inPage, callback, errback)
  }

  // Selection

  /** Selects the features that a query finds, in full detail, and returns the layer's own graphics for them. */
  selectFeatures(
    query: Partial<Query>,
    method: number = FeatureLayer.SELECTION_NEW,
    callback?: ((features: Graphic[], method: number) => void) | null,
    errback?: Errback,
  ): CancellablePromise<Graphic[]> {
    const change = this.#selection.begin(method)
    const complete = this._complete({ ...query, outFields: null, returnGeometry: null })
    // A query by ID selects exactly those features, even a new one that the layer's filter excludes.
    if (query.objectIds?.length) complete.where = query.where ?? null
    const asked = this.#read(complete)
    const result = asked.then(({ features }) => {
      const own = change(features)
      callback?.(own, method)
      this.onSelectionComplete(own, method)
      return own
    })
    if (errback) result.catch(errback)
    return Object.assign(result, { cancel: asked.cancel })
  }

  getSelectedFeatures(): Graphic[] {
    return this.#selection.list()
  }

  /** Keeps the current selection, even if a query that would change it is still running. */
  _keepSelection(): void {
    this.#selection.keep()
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
    return this.#selection.savedOf(graphic)
  }

  /** Updates selected features to what the service has now, and discards their unsaved changes. */
  _learn(stored: Iterable<Graphic>): void {
    for (const feature of stored) {
      const own = this.#known.get(feature.attributes[this.objectIdField] as number)
      const before = own && this.#selection.savedOf(own)
      if (!before) continue
      const attributes = { ...before.attributes, ...feature.attributes }
      this.#selection.remember(own, { geometry: feature.geometry ?? before.geometry, attributes })
      this.#selection.restore(own)
    }
  }

  /** Removes deselected features that were only on the map because they were selected. */
  _leaveOut(graphics: Graphic[]): void {
    if (this._isSelOnly) this.removeAll(graphics)
    else if (this.isServed) this.#loader.update()
  }

  /** The feature's graphic, if the page has loaded it. */
  getFeature(objectId: number | string): Graphic | undefined {
    if (this.isServed) return this.#known.get(objectId)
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
  async _introduceUser(): Promise<void> {
    const { url, editFieldsInfo } = this
    if (url && editFieldsInfo && this.isEditable()) await kernel.id.introduceUser(url)
  }

  /** Which edits the layer allows, or which ones a user may make to a single feature. */
  getEditCapabilities({ feature, userId }: { feature?: Graphic | null; userId?: string } = {}) {
    if (!this.isServed)
      return { canCreate: this.#isEditable, canUpdate: this.#isEditable, canDelete: this.#isEditable }
    return editCapabilities(this, feature, userId ?? this.credential?.userId)
  }

  /** Who created a feature, and who last changed it. */
  getEditSummary(feature: Graphic): string {
    return editSummary(feature, this.editFieldsInfo)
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
    return told(
      this.isServed ? attachments.readAttachments(this, objectId) : Promise.resolve([]),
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
    return told(attachments.addAttachment(this, objectId, form), callback, errback)
  }

  deleteAttachments(
    objectId: number,
    attachmentIds: number[],
    callback?: Callback<attachments.AttachmentResult[]>,
    errback?: Errback,
  ): Promise<attachments.AttachmentResult[]> {
    return told(attachments.deleteAttachments(this, objectId, attachmentIds), callback, errback)
  }
}

const described = (layerDefinition: LayerDefinitionJSON): FeatureCollectionJSON => ({ layerDefinition })

/** Some collections specify the geometry type only in their feature set. */
function definitionOf({ layerDefinition, featureSet }: FeatureCollectionJSON): LayerDefinitionJSON {
  return { ...layerDefinition, geometryType: layerDefinition.geometryType ?? featureSet?.geometryType }
}

/** Calls the callbacks, if there are any, and returns a promise for the same result. */
function told<T>(result: Promise<T>, callback?: Callback<T>, errback?: Errback): Promise<T> {
  const answer = result.then((value) => {
    callback?.(value)
    return value
  })
  if (errback) answer.catch(errback)
  return answer
}
