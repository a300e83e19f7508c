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
  /** Others of its features are shown. */
  'definition-change': object
  /** Its service may have other features by now. */
  refresh: object
}

export interface FeatureLayerOptions extends GraphicsLayerOptions {
  mode?: number
  /** All fields without it; those that the layer itself needs always come. */
  outFields?: string[]
  definitionExpression?: string | null
  /** The layer's description, when it is at hand; it isn't asked for then. */
  resourceInfo?: LayerDefinitionJSON | string | null
  useMapTime?: boolean
  /** False has lines and areas come in full at every scale. */
  autoGeneralize?: boolean
  gdbVersion?: string | null
  /** In the place of what the description says of the features' names. */
  labelingInfo?: LabelClassJSON[] | null
  /** False leaves the names out. */
  showLabels?: boolean
  /** What draws it on the map, for a layer that stands for one in a map service; both show the same features. */
  drawnBy?: { service: DrawingService; id: number }
}

type DrawingService = Layer &
  Partial<Pick<OrluneDynamicMapServiceLayer, 'layerDefinitions' | 'layerTimeOptions'>>

/**
 * The features of one layer of a service, or those of a collection, drawn by the page. A layer of a service holds
 * what the view needs; one graphic stands for one feature however often it is read.
 */
export default class FeatureLayer extends DescribedLayer<FeatureLayerEvents> {
  /** All features at once, those of the view, or only those that are selected. */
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
  /** The map that names the features. */
  #labelled: CorvaneMap | null = null

  /** The address of a service, or a collection with the file that it is read from, if it is. */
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

  // What it is

  /** None where the service's features with one condition and one renderer aren't what the map shows. */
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

  /** Has the map name the features. */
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

  /** The layer's own condition, with all that it is narrowed down by. */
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

  /** Leaves out what doesn't meet a further condition, whoever else has one, until the handle is let go of. */
  narrow(clause: string): Handle {
    const own = { clause }
    this.#narrowing.add(own)
    this.#showOthers()
    return { remove: () => this.#narrowing.delete(own) && this.#showOthers() }
  }

  /** What tools narrow the layer down by, without its own condition. */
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

  /** Reads the features again; what is shown stays until they are there. */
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
    // It may look at values that haven't been asked for.
    if (this.isServed && !this.outFields.includes('*')) this.#loader.renew()
  }

  // What the loader asks

  get isReadByView(): boolean {
    return this.isServed && this.loaded && !!this.geometryType && !this._isSelOnly
  }

  /** Whether the page holds all features, and leaves some out by itself. */
  get isReadWhole(): boolean {
    return this.mode === FeatureLayer.MODE_SNAPSHOT
  }

  /**
   * Shapes come as fine as one can see them, but for those that somebody may change and save, or by which alone a feature
   * is known again.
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

  // Questions. The layer's own condition holds for all of them.

  /** Adds what the layer knows better than who asks. */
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

  /** Related records by the object id of the feature that they belong to. */
  queryRelatedFeatures(
    query: RelationshipQuery,
    callback?: Callback<RelatedRecords>,
    errback?: Errback,
  ): CancellablePromise<RelatedRecords> {
    const inPage = async () => ({})
    return this.#ask((task) => task.executeRelationshipQuery(query), inPage, callback, errback)
  }

  // Selection

  /** Selects what a query finds, in full detail, and answers the layer's own graphics for it. */
  selectFeatures(
    query: Partial<Query>,
    method: number = FeatureLayer.SELECTION_NEW,
    callback?: ((features: Graphic[], method: number) => void) | null,
    errback?: Errback,
  ): CancellablePromise<Graphic[]> {
    const change = this.#selection.begin(method)
    const complete = this._complete({ ...query, outFields: null, returnGeometry: null })
    // Whoever names features means those, also one just drawn that the layer's condition leaves out.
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

  /** Leaves selected what is, whatever is still being answered. */
  _keepSelection(): void {
    this.#selection.keep()
  }

  clearSelection(): this {
    this.#selection.clear()
    this.onSelectionClear()
    return this
  }

  /** What selected features are drawn with; null leaves them their own. */
  setSelectionSymbol(symbol: MapSymbol | null): void {
    this.#selection.setSymbol(symbol)
  }

  getSelectionSymbol(): MapSymbol | null {
    return this.#selection.symbol
  }

  /** A copy of a selected feature as the service has it, without what was changed since; null for others. */
  getSavedState(graphic: Graphic): Graphic | null {
    return this.#selection.savedOf(graphic)
  }

  /** Takes over how the service has selected features by now: what isn't saved of them goes back to that. */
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

  /** Drops from the map what was only there as a part of the selection. */
  _leaveOut(graphics: Graphic[]): void {
    if (this._isSelOnly) this.removeAll(graphics)
    else if (this.isServed) this.#loader.update()
  }

  /** The feature's graphic, as far as the page holds it. */
  getFeature(objectId: number | string): Graphic | undefined {
    if (this.isServed) return this.#known.get(objectId)
    return this.graphics.find(({ attributes }) => String(attributes[this.objectIdField]) === String(objectId))
  }

  // Editing

  isEditable(): boolean {
    const { canCreate, canUpdate, canDelete } = this.getEditCapabilities()
    return canCreate || canUpdate || canDelete
  }

  /** Lets the features of a collection be edited in the page. */
  setEditable(editable: boolean): this {
    this.#isEditable = editable
    return this
  }

  /** Where it is noted who makes and changes features, the service gets to know who does. */
  async _introduceUser(): Promise<void> {
    const { url, editFieldsInfo } = this
    if (url && editFieldsInfo && this.isEditable()) await kernel.id.introduceUser(url)
  }

  /** What can be done with the layer, or what a user may do with one feature. */
  getEditCapabilities({ feature, userId }: { feature?: Graphic | null; userId?: string } = {}) {
    if (!this.isServed)
      return { canCreate: this.#isEditable, canUpdate: this.#isEditable, canDelete: this.#isEditable }
    return editCapabilities(this, feature, userId ?? this.credential?.userId)
  }

  /** Who made a feature and who changed it last. */
  getEditSummary(feature: Graphic): string {
    return editSummary(feature, this.editFieldsInfo)
  }

  /**
   * Saves all of these, or none, unless the options say otherwise. What was saved is shown; of what wasn't, the state
   * before. Every feature has its result, also in "edits-complete"; the three lists are there by name and in order.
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

  /** Posts the file of a form. */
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

/** Some collections name the kind of their shapes with the features alone. */
function definitionOf({ layerDefinition, featureSet }: FeatureCollectionJSON): LayerDefinitionJSON {
  return { ...layerDefinition, geometryType: layerDefinition.geometryType ?? featureSet?.geometryType }
}

/** Calls back whoever wishes it, and hands on the promise for those who wait for it. */
function told<T>(result: Promise<T>, callback?: Callback<T>, errback?: Errback): Promise<T> {
  const answer = result.then((value) => {
    callback?.(value)
    return value
  })
  if (errback) answer.catch(errback)
  return answer
}
