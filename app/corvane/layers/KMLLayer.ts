import LayerGroup from 'ol/layer/Group'
import type Handle from 'toolkit/Handle'
import repeat from 'toolkit/repeat'
import commonExtent from '../geometry/commonExtent'
import { getJsonType } from '../geometry/jsonUtils'
import type Graphic from '../graphic'
import type CorvaneMap from '../map'
import UniqueValueRenderer from '../renderers/UniqueValueRenderer'
import SpatialReference from '../SpatialReference'
import FeatureLayer from './FeatureLayer'
import getFeatureLayerName from './getFeatureLayerName'
import createOverlayLayer from './kml/createOverlayLayer'
import type { KMLFolder, KMLPlacemark, KMLTime } from './kml/document'
import featuresOf, { type KMLFeature, timeFields } from './kml/features'
import { infoTemplate } from './kml/popup'
import readKML, { type KMLFiles } from './kml/read'
import type { KMLShape } from './kml/shapes'
import Layer, { type LayerOptions } from './layer'
import TimeInfo from './TimeInfo'

/** Identifies a feature of the document. */
export interface KMLFeatureInfo {
  id: number
  type: KMLShape['type']
}

/** A folder and its contents. */
export interface KMLFolderInfo {
  id: number
  name: string
  description: string
  visible: boolean
  /** -1 at the top. */
  parentFolderId: number
  subFolderIds: number[]
  featureInfos: KMLFeatureInfo[]
}

const shapeTypes = ['polygon', 'polyline', 'point'] as const
/** The maximum number of rows in a legend: more wouldn't help users. */
const maxLegendRows = 30
const fields = [
  { name: 'id', alias: 'ID', type: 'corvaneFieldTypeOID' },
  { name: 'name', alias: 'Name', type: 'corvaneFieldTypeString' },
  { name: 'description', alias: 'Description', type: 'corvaneFieldTypeString' },
]

/**
 * A KML or KMZ document, read in the page. Its features are on the map in one feature layer per geometry type. The
 * layer itself draws the document's images.
 */
export default class KMLLayer extends Layer {
  readonly declaredClass = 'corvane.layers.KMLLayer'
  override readonly kind = 'document'
  override readonly isFile = true
  declare url: string
  override readonly engineLayer = new LayerGroup()
  description = ''
  folders: KMLFolderInfo[] = []

  #files: KMLFiles | null = null
  #layers: FeatureLayer[] = []
  #graphics = new Map<string, { graphic: Graphic; folder: number; visible: boolean }>()
  #pendingRead: AbortController | null = null
  #refreshTimer: Handle | null = null

  /** `timeAnimation` is the web map's setting for whether the layer follows the map's time. */
  constructor(url: string, options: LayerOptions & { name?: string; timeAnimation?: boolean } = {}) {
    super(url, options)
    this.useMapTime = options.timeAnimation ?? true
    if (options.name) this.name = options.name
    this.spatialReference = new SpatialReference(4326)
    this.on('suspend', () => this.#layers.forEach((layer) => void layer.suspend()))
    this.on('resume', () => this.#layers.forEach((layer) => void layer.resume()))
    void this.load(this.#read(), (files) => this.#applyFiles(files))
  }

  override get hasLegend(): boolean {
    return true
  }

  override get featureLayers(): FeatureLayer[] {
    return this.#layers
  }

  /** The feature layers that contain its features. They are added to the map and removed together with it. */
  getLayers(): FeatureLayer[] {
    return [...this.#layers]
  }

  getFeature({ id, type }: KMLFeatureInfo): Graphic | undefined {
    return this.#graphics.get(`${type} ${id}`)?.graphic
  }

  /** Shows or hides the contents of a folder, except for subfolders that are off. */
  setFolderVisibility(folder: KMLFolderInfo, visible: boolean): void {
    folder.visible = visible
    // If a document turns off a folder, it often turns off the folder's features, too. Show them as well.
    if (visible) for (const entry of this.#graphics.values()) entry.visible ||= entry.folder === folder.id
    this.#updateVisibility()
  }

  /** Reads the document again. The old features stay until the new ones have loaded. */
  override refresh(): void {
    // Don't start over: a document with slow links would never finish loading.
    if (this.#pendingRead) return
    this.#read().then(
      (files) => this.#applyFiles(files),
      (error) => {
        if ((error as Error).name === 'AbortError') return
        this._setDrawingResult(error as Error)
        this.onError(error as Error)
      },
    )
  }

  /** If a linked file is missing, only reloads the document once that file can be read. */
  protected override requestRedraw(): void {
    const brokenLink = this.#files?.brokenLink
    if (!brokenLink) this.refresh()
    else
      readKML(brokenLink.href).then(
        (files) => {
          files.release()
          if (this._map) this.refresh()
        },
        () => this._map && this._setDrawingResult(brokenLink.error, false),
      )
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    for (const layer of this.#layers) map.addLayer(layer)
    this.addMapHandle(map.on('time-extent-change', () => this.#updateVisibility()))
    if (this.#files?.brokenLink) this._setDrawingResult(this.#files.brokenLink.error, false)
    this.#scheduleRefresh()
  }

  override _unsetMap(map: CorvaneMap): void {
    this.#refreshTimer?.remove()
    this.#pendingRead?.abort()
    for (const layer of this.#layers) map.removeLayer(layer)
    super._unsetMap(map)
  }

  async #read(): Promise<KMLFiles> {
    const { signal } = (this.#pendingRead = new AbortController())
    this.onUpdateStart()
    try {
      return await readKML(this.url, signal, this.#files?.sources)
    } finally {
      this.#pendingRead = null
      this.onUpdateEnd()
    }
  }

  #applyFiles(files: KMLFiles): void {
    this.#files?.release()
    this.#files = files
    const { name, description, folders, placemarks, overlays } = files.document
    this.name ||= name
    this.description = description
    const oldVisibility = new Map(
      this.folders.map((folder) => [`${folder.id} ${folder.name}`, folder.visible]),
    )
    this.folders = folders.map((folder) => toFolderInfo(folder, folders, placemarks))
    // Keep the folders that the user has turned on or off.
    for (const folder of this.folders)
      folder.visible = oldVisibility.get(`${folder.id} ${folder.name}`) ?? folder.visible
    this.#graphics.clear()
    const isTimed = placemarks.some(({ time }) => time)
    const features = placemarks.flatMap((placemark) => featuresOf(placemark, isTimed))
    for (const shapeType of shapeTypes)
      this.#updateLayer(
        shapeType,
        features.filter(({ type }) => type === shapeType),
      )
    this.engineLayer.getLayers().clear()
    overlays.sort((a, b) => a.order - b.order)
    this._setDrawingResult(files.brokenLink?.error, !files.brokenLink)
    for (const overlay of overlays) {
      const reportError = (error: Error) =>
        this.#files === files &&
        !files.brokenLink &&
        this._setDrawingResult(undefined, false, `${overlay.name}: ${error.message}`)
      this.engineLayer.getLayers().push(createOverlayLayer(overlay, reportError))
    }
    this.#updateVisibility()
    this.fullExtent = this.initialExtent = commonExtent(this.#layers.map((layer) => layer.initialExtent))
    this.#scheduleRefresh()
  }

  /** Replaces the features of one geometry type. Its layer is created when the document first has such features. */
  #updateLayer(shapeType: KMLShape['type'], features: KMLFeature[]): void {
    let layer = this.#layers.find((other) => other.geometryType === getJsonType({ type: shapeType }))
    if (!layer && !features.length) return
    layer?.clear()
    if (!layer) {
      layer = this.#makeLayer(shapeType)
      this._map?.addLayer(layer, this.#indexAbove)
      this.#layers.push(layer)
    }
    for (const { graphic, placemark } of features) {
      layer.add(graphic)
      this.#graphics.set(`${shapeType} ${placemark.id}`, {
        graphic,
        folder: placemark.folder,
        visible: placemark.visible,
      })
    }
    layer.timeInfo = toTimeInfo(features.map(({ placemark }) => placemark.time))
    layer.setRenderer(this.#createLegendRenderer(features))
    layer.initialExtent = layer.fullExtent = commonExtent(features.map(({ graphic }) => graphic.geometry))
  }

  /**
   * A renderer for legends, because on the map, features have their own symbols. It lists each symbol once, with the
   * name of its only feature, or of the folder that contains all features with that symbol.
   */
  #createLegendRenderer(features: KMLFeature[]): UniqueValueRenderer {
    const groups = new Map<string, KMLFeature[]>()
    for (const feature of features) {
      const symbolKey = JSON.stringify(feature.graphic.symbol?.toJson())
      const group = groups.get(symbolKey)
      if (group) group.push(feature)
      else groups.set(symbolKey, [feature])
    }
    const renderer = new UniqueValueRenderer(null, 'id')
    for (const [first, ...others] of [...groups.values()].slice(0, maxLegendRows)) {
      const { graphic, placemark } = first!
      const isSameFolder = others.every((other) => other.placemark.folder === placemark.folder)
      const folder = isSameFolder ? this.folders.find(({ id }) => id === placemark.folder)?.name : ''
      const label = (others.length ? folder : placemark.name) ?? ''
      renderer.addValue({ value: placemark.id, symbol: graphic.symbol, label })
    }
    return renderer
  }

  /** The index right above those of its layers that are already on the map. */
  get #indexAbove(): number | undefined {
    const ids = this.#layers.map(({ id }) => id)
    const index = this._map?.graphicsLayerIds.findLastIndex((id) => ids.includes(id)) ?? -1
    return index < 0 ? undefined : index + 1
  }

  #makeLayer(shapeType: KMLShape['type']): FeatureLayer {
    const geometryType = getJsonType({ type: shapeType })
    // Many documents have the same name, so the title from the map comes first.
    const name = getFeatureLayerName(this.title || this.name, geometryType)
    const layer = new FeatureLayer(
      {
        layerDefinition: { name, geometryType, objectIdField: 'id', fields },
        featureSet: { geometryType, features: [] },
      },
      { id: `${this.id || 'kml'}_${shapeType}`, infoTemplate, useMapTime: this.useMapTime },
    )
    if (this.suspended) layer.suspend()
    return layer
  }

  #updateVisibility(): void {
    const byId = new Map(this.folders.map((folder) => [folder.id, folder]))
    const isOn = (id: number): boolean => {
      const folder = byId.get(id)
      return !folder || (folder.visible && isOn(folder.parentFolderId))
    }
    for (const { graphic, folder, visible } of this.#graphics.values()) {
      if (visible && isOn(folder)) graphic.show()
      else graphic.hide()
    }
    const overlays = this.#files?.document.overlays ?? []
    for (const [index, image] of this.engineLayer.getLayers().getArray().entries())
      image.setVisible(
        overlays[index]!.visible && isOn(overlays[index]!.folder) && this.#isInTime(overlays[index]!.time),
      )
  }

  #isInTime(time: KMLTime | null): boolean {
    const { startTime, endTime } = (this.useMapTime && this._map?.timeExtent) || {}
    const [begin, end] = time ?? [null, null]
    return (
      !(endTime && begin !== null && begin > +endTime) && !(startTime && end !== null && end < +startTime)
    )
  }

  /** Links can specify an interval for reading them again. */
  #scheduleRefresh(): void {
    this.#refreshTimer?.remove()
    const intervals = (this.#files?.document.links ?? []).map((link) => link.refreshInterval).filter(Boolean)
    if (!this._map || !intervals.length) return
    const seconds = Math.max(5, Math.min(...intervals))
    this.#refreshTimer = repeat(seconds * 1000, () => this.suspended || this.refresh())
  }
}

function toFolderInfo(folder: KMLFolder, folders: KMLFolder[], placemarks: KMLPlacemark[]): KMLFolderInfo {
  const { id, name, description, visible, parent } = folder
  return {
    id,
    name,
    description,
    visible,
    parentFolderId: parent,
    subFolderIds: folders.filter((other) => other.parent === id).map((other) => other.id),
    featureInfos: placemarks
      .filter((placemark) => placemark.folder === id)
      .flatMap((placemark) => placemark.shapes.map(({ type }) => ({ id: placemark.id, type }))),
  }
}

/** The time that a document's features cover, if any of them have a time. */
function toTimeInfo(times: (KMLTime | null)[]): TimeInfo | null {
  const timestamps = times.flatMap((time) => time ?? []).filter((time) => time !== null)
  const [first, last] = timestamps.reduce(
    ([min, max], time) => [Math.min(min, time), Math.max(max, time)],
    [Infinity, -Infinity],
  )
  return timestamps.length ? new TimeInfo({ ...timeFields, timeExtent: [first, last] }) : null
}
