import createRecordTemplate from 'corvane/controls/search/createRecordTemplate'
import Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import Point from 'corvane/geometry/Point'
import { joinAtDateLine } from 'corvane/geometry/worlds'
import Graphic from 'corvane/graphic'
import InfoTemplate from 'corvane/InfoTemplate'
import { substitute } from 'corvane/lang'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type Field from 'corvane/layers/Field'
import { typesOf } from 'corvane/layers/fieldKinds'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import nameInClause from 'corvane/layers/nameInClause'
import textLiteral from 'corvane/layers/textLiteral'
import type CorvaneMap from 'corvane/map'
import goTo from 'corvane/map/goTo'
import type { View } from 'corvane/map/options'
import { openPopupFor } from 'corvane/map/showFeatures'
import showMapNotice from 'corvane/map/showMapNotice'
import jsapi from 'corvane/nls/jsapi'
import SpatialReference from 'corvane/SpatialReference'
import PictureMarkerSymbol from 'corvane/symbols/PictureMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import Query from 'corvane/tasks/query'
import appUrl from 'toolkit/appUrl'
import { escapeHTML } from 'toolkit/template'
import topic from 'toolkit/topic'
import type { UrlParams } from './ConfigLoader'
import ConfigManager from './ConfigManager'
import type LayerInfo from './LayerInfos/LayerInfo'
import LayerInfos from './LayerInfos/LayerInfos'
import { reopened } from './reopenPage'
import { getImagesSize } from './utils/dom'

const defaultPin = {
  url: 'kesto/images/CorvaneBluePinCircle26.png',
  width: 26,
  height: 26,
  xoffset: 0,
  yoffset: 13,
}

type Handler = (value: string, map: CorvaneMap) => unknown

/**
 * The URL parameters that set the map's view or show something on it. Only the first of these that is present counts.
 */
const handlers: Record<string, Handler> = {
  extent: showExtent,
  center: showCenter,
  marker: showMarker,
  find,
  query: showQuery,
}

/** Used after the page was reopened: the map keeps the view that the user left. */
const reopenedHandlers: Record<string, Handler> = {
  marker: drawMarker,
  ...(!reopened?.who && { find, query: showQuery }),
}

function findParameter(urlParams: UrlParams): [name: string, value: string] | undefined {
  const name = Object.keys(handlers).find((parameter) => parameter in urlParams)
  return name === undefined ? undefined : [name, String([urlParams[name] ?? ''].flat()[0])]
}

const MapUrlParamsHandler = {
  /** Returns at once. Services are queried in the background, and no failure stops the map. */
  postProcessUrlParams(urlParams: UrlParams, map: CorvaneMap): void {
    const found = findParameter(urlParams)
    if (!found) return
    const [name, value] = found
    const handle = (reopened ? reopenedHandlers : handlers)[name]
    Promise.resolve(handle?.(value, map)).catch((error) => console.error(error))
  },

  /** The view that the map starts with, if the URL specifies one that can be read without a request. */
  getInitialView(urlParams: UrlParams): View {
    const [name, value = ''] = findParameter(urlParams) ?? []
    const extent = name === 'extent' && readExtent(value)
    if (extent) return { extent: clampLatitudes(extent), fitExtent: true }
    const isMarker = name === 'marker'
    const center = isMarker || name === 'center' ? readPoint(value, isMarker) : null
    return center ? { center } : {}
  },
}

export default MapUrlParamsHandler

/** Widgets that search for the URL's text in their own search box if they are open. */
const searchWidgetPattern = /^widgets\/(NearMe|DistrictLookup|RelatedTableCharts)\/Widget$/

/** Passes the text to a search box on the page. If there is none, the map searches for it. */
async function find(searchString: string, map: CorvaneMap): Promise<void> {
  topic.publish('publishData', 'framework', 'framework', { searchString }, true)
  let hasBox = false
  ConfigManager.getInstance()
    .getAppConfig()
    ?.visitElement(({ uri = '', visible, openAtStart }) => {
      if (visible !== false)
        hasBox ||= uri === 'widgets/Search/Widget' || (!!openAtStart && searchWidgetPattern.test(uri))
    })
  if (hasBox || !searchString.trim()) return
  const { default: Search } = await import('corvane/controls/Search')
  const search = new Search({ map })
  map.on('unload', () => search.destroy())
  search.on('search-results', ({ numResults, errors }) => {
    const { noResultsFound, searchNoAnswer } = jsapi.widgets.Search.main
    const text = errors ? searchNoAnswer : substitute({ value: `"${searchString}"` }, noResultsFound)
    if (!numResults) showMapNotice(map, text)
  })
  await search.search(searchString)
}

/** Splits at ";", or at "," if there is no ";". */
function splitValue(value: string): string[] {
  const parts = value.split(';')
  return parts.length > 1 ? parts : value.split(',')
}

function toSpatialReference(text: string | undefined): SpatialReference {
  const wkid = text?.trim() ? Number(text) : Number.NaN
  return new SpatialReference(Number.isNaN(wkid) ? 4326 : Math.trunc(wkid))
}

function readExtent(value: string): Extent | null {
  const parts = splitValue(value)
  const numbers = parts.slice(0, 4).map(Number.parseFloat) as [number, number, number, number]
  const isValid = parts.length >= 4 && parts.length <= 5 && numbers.every(Number.isFinite)
  return isValid ? new Extent(...numbers, toSpatialReference(parts[4])) : null
}

/** For a marker, the coordinates have to be complete numbers, and more values may follow. */
function readPoint(value: string, isMarker = false): Point | null {
  const parts = splitValue(value)
  const read = isMarker ? (part: string) => (part.trim() ? Number(part) : Number.NaN) : Number.parseFloat
  const [x, y] = parts.map(read) as [number, number]
  const isValid = parts.length >= 2 && parts.length <= (isMarker ? 6 : 3) && Number.isFinite(x + y)
  return isValid ? new Point(x, y, toSpatialReference(parts[2])) : null
}

async function showExtent(value: string, map: CorvaneMap): Promise<void> {
  const requested = readExtent(value)
  if (!requested) console.error('Wrong extent parameters.')
  const isUnmoved = watchView(map)
  const extent = requested && (await tryProject(map, requested, 'Project extent error.'))
  if (extent && isUnmoved()) await map.setExtent(extent, true)
}

async function showCenter(value: string, map: CorvaneMap): Promise<void> {
  const requested = readPoint(value)
  const isUnmoved = watchView(map)
  const point = requested && (await tryProject(map, requested, 'Project center point error.'))
  if (point && isUnmoved()) await map.centerAt(point)
}

async function showMarker(value: string, map: CorvaneMap): Promise<void> {
  const isUnmoved = watchView(map)
  const point = await drawMarker(value, map)
  if (point && isUnmoved()) await map.centerAt(point)
}

/**
 * Returns a function that tells whether the map is still where it was. If the user has moved or zoomed it, it doesn't
 * jump to a location that is found late.
 */
function watchView(map: CorvaneMap): () => boolean {
  const getView = () => JSON.stringify(map.intendedView.extent)
  const before = getView()
  return () => getView() === before
}

async function drawMarker(value: string, map: CorvaneMap): Promise<Point | undefined> {
  const requested = readPoint(value, true)
  if (!requested) return undefined
  const [, , , title = '', image = '', label = ''] = splitValue(value)
  const symbol = await createMarkerSymbol(/^https?:/i.test(image) ? image : undefined)
  const point = await tryProject(map, requested, 'Project center point error.')
  if (!point) return undefined

  const layer = new GraphicsLayer()
  map.addLayer(layer)
  layer.add(new Graphic(point, symbol, {}, new InfoTemplate('', escapeHTML(title))))
  if (label) {
    const textSymbol = new TextSymbol({
      type: 'corvaneTS',
      color: [0, 0, 0, 255],
      font: { size: 12, style: 'normal', weight: 'bold', family: 'Arial' },
      horizontalAlignment: 'left',
      verticalAlignment: 'baseline',
      angle: 0,
      rotated: false,
      kerning: true,
      text: label,
    })
    textSymbol.setOffset(symbol.width / 2, symbol.height / 2 + symbol.yoffset)
    layer.add(new Graphic(new Point(point.x, point.y, point.spatialReference), textSymbol))
  }
  return point
}

/** The given image at its own size, or the framework's pin with its tip at the location. */
async function createMarkerSymbol(imageUrl?: string): Promise<PictureMarkerSymbol> {
  const size = imageUrl && (await getImagesSize(imageUrl).catch(() => undefined))
  if (imageUrl && size) return new PictureMarkerSymbol(imageUrl, ...size)
  const { url, width, height, xoffset, yoffset } = defaultPin
  return new PictureMarkerSymbol(appUrl(url), width, height).setOffset(xoffset, yoffset)
}

/** Returns undefined if the geometry can't be projected to the map's coordinate system. Errors are logged. */
async function tryProject<T extends Extent | Point>(
  map: CorvaneMap,
  geometry: T,
  failure: string,
): Promise<T | undefined> {
  const { spatialReference } = map
  if (spatialReference.equals(geometry.spatialReference)) return geometry
  try {
    const { projectToMap } = await import('./LayerInfos/projecting')
    const [projected] = (await projectToMap<Geometry>(clampLatitudes(geometry), map)) as T[]
    if (!projected || !isUsable(projected)) return undefined
    projected.setSpatialReference(spatialReference)
    return projected instanceof Extent ? (joinAtDateLine(projected) as T) : projected
  } catch (error) {
    console.error(failure, error)
    return undefined
  }
}

function isUsable(geometry: Geometry): boolean {
  if (geometry instanceof Extent) {
    return [geometry.xmin, geometry.ymin, geometry.xmax, geometry.ymax].every(Number.isFinite)
  }
  return geometry instanceof Point && Number.isFinite(geometry.x) && Number.isFinite(geometry.y)
}

/** Clips extents near the poles, which web Mercator doesn't reach. */
function clampLatitudes<T extends Extent | Point>(geometry: T): T {
  const { spatialReference } = geometry
  if (!(geometry instanceof Extent) || !spatialReference.isGeographic()) return geometry
  const { xmin, ymin, xmax, ymax } = geometry
  return new Extent(xmin, Math.max(ymin, -89.99), xmax, Math.min(ymax, 89.99), spatialReference) as T
}

/** If a layer takes longer than this to load, the map no longer jumps to its features. In milliseconds. */
const timeout = 60_000

async function showQuery(value: string, map: CorvaneMap, startedAt = performance.now()): Promise<void> {
  const parts = splitValue(value)
  if (parts.length < 2 || parts.length > 3) {
    console.error('query URL parameter is not correct.')
    return
  }
  const layerInfos = await LayerInfos.getInstance(map, map.itemInfo)
  const nextChange = new Promise((resolve) => layerInfos.once('layerInfosChanged', resolve))
  const found = await findLayer(parts[0]!, layerInfos)
  if (!found) {
    console.error('Invalid layer name or id.')
    // The layer may still be loading.
    await nextChange
    if (performance.now() - startedAt < timeout) await showQuery(value, map, startedAt)
    return
  }
  const { info, layer } = found
  const where = parts.length === 2 ? parts[1]! : buildClause(layer, parts[1]!, parts[2]!)
  if (!where) {
    console.error('Invalid field name or type in query URL parameter.')
    return
  }
  const query = new Query()
  query.where = where
  const features = await layer.selectFeatures(query)
  if (!features.length) {
    console.log('No result from query URL parameter.')
    return
  }
  await goTo(map, features, { scale: 1000 })
  await showInPopup(map, info, layer, features)
}

/** Finds a feature layer by its title, or else by its ID. */
async function findLayer(
  text: string,
  layerInfos: LayerInfos,
): Promise<{ info: LayerInfo; layer: FeatureLayer } | undefined> {
  for (const reference of [{ title: text }, { id: text }]) {
    try {
      const results = await Promise.all(
        layerInfos.findAll(reference).map(async (info) => {
          const [type, layer] = await Promise.all([info.getLayerType(), info.getLayerObject()])
          return type === 'FeatureLayer' && layer ? { info, layer: layer as FeatureLayer } : undefined
        }),
      )
      const result = results.find((entry) => !!entry)
      if (result) return result
    } catch (error) {
      console.error('Find layer error from query URL parameter', error)
      return undefined
    }
  }
  return undefined
}

const numberTypes = typesOf('number')
const textTypes = ['String', 'OID'].map((type) => `corvaneFieldType${type}`)

/** Builds a clause from a field and a value. The value is escaped. */
function buildClause(
  layer: Pick<FeatureLayer, 'fields' | 'url'>,
  fieldName: string,
  value: string,
): string | undefined {
  const searchedName = fieldName.toLowerCase()
  // The last match decides. A field with exactly this name and title comes last, because a table can have the columns
  // "NAME" and "name", or a joined one with the same title.
  const isExact = ({ name, alias }: Field) => name === fieldName && (alias || name) === fieldName
  const fields = layer.fields.toSorted((a, b) => Number(isExact(a)) - Number(isExact(b)))
  let clause: string | undefined
  for (const { name, alias, type } of fields) {
    if (name.toLowerCase() !== searchedName && alias?.toLowerCase() !== searchedName) continue
    if (numberTypes.includes(type) && /^\s*[-+]?(\d+\.?\d*|\.\d+)\s*$/.test(value))
      clause = `${nameInClause(name)}=${Number(value)}`
    if (textTypes.includes(type)) clause = `${nameInClause(name)}=${textLiteral(value, layer.url)}`
  }
  return clause
}

async function showInPopup(
  map: CorvaneMap,
  info: LayerInfo,
  layer: FeatureLayer,
  features: Graphic[],
): Promise<void> {
  if (!map.getLayer(info.id)) {
    const resultLayer = new GraphicsLayer()
    resultLayer.setRenderer(layer.renderer)
    map.addLayer(resultLayer)
    for (const feature of features) resultLayer.add(feature)
  }
  // Queried features get a pop-up, even if their layer shows none on a click.
  const template = info.getInfoTemplate() ?? (await info.loadInfoTemplate())
  const recordTemplate = template && createRecordTemplate(layer, template)
  for (const feature of features) if (!feature.getInfoTemplate()) feature.setInfoTemplate(recordTemplate)
  await openPopupFor(map, features)
}
