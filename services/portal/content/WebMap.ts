import type { Field } from '../../database/Table'
import toMercator from '../../geometry/toMercator'
import { placeholderOrigin } from '../Items'

/** A web map that comes with the portal. */
export default interface WebMap {
  id: string
  title: string
  snippet: string
  tags: string[]
  /** West and south, east and north, in degrees. */
  extent: [[number, number], [number, number]]
  /** Public by default. */
  access?: 'org'
  groups?: string[]
  /** The basemap or its ID. The default is the first of the portal's basemaps. */
  baseMap?: string | object
  layers: object[]
  tables?: object[]
  bookmarks?: object[]
  /** Settings for playing the map with a time slider. */
  timeSlider?: object
  /** Which field of each layer users can search. */
  search?: {
    hintText: string
    layers: { id: string; subLayer?: number; field: { name: string; exactMatch: boolean } }[]
  }
  /** Whether users can get directions in the map. */
  routing?: boolean
  spatialReference?: object
}

/** The URL of the services. Maps that users add with their own data import it, too. */
export const server = `${placeholderOrigin}/server/rest/services`
/** The URL of the services of hosted layers. */
export const hostedUrl = `${placeholderOrigin}/demo/server/rest/services`

/** The center of the sample town, which the city's services show. */
export const townCenter: WebMap['extent'] = [
  [-96.7226, 40.8026],
  [-96.6826, 40.8246],
]

export const wholeTown: WebMap['extent'] = [
  [-96.732, 40.797],
  [-96.673, 40.83],
]

export const mercator = { wkid: 102100, latestWkid: 3857 }

/** A layer of any type. */
export function layer(id: string, title: string, layerType: string, url: string, properties: object = {}) {
  const type = layerType.startsWith('Orlune') ? {} : { type: layerType }
  return { id, title, layerType, ...type, url, visibility: true, opacity: 1, ...properties }
}

/** A basemap layer with the tiles of a service. */
export function tiledLayer(id: string, service: string) {
  return {
    id,
    url: `${server}/${service}/MapServer`,
    layerType: 'OrluneTiledMapServiceLayer',
    visibility: true,
    opacity: 1,
  }
}

/** A layer of vector tiles in one of our own styles. */
export function vectorTileLayer(id: string, title: string, style: string, properties: object = {}) {
  const styleUrl = `${server}/Streets/VectorTileServer/resources/styles/${style}.json`
  const type = 'VectorTileLayer'
  return { id, title, type, layerType: type, visibility: true, opacity: 1, styleUrl, ...properties }
}

/** A layer of a feature service, drawn by the page. */
export function featureLayer(id: string, title: string, url: string, properties: object = {}) {
  return layer(id, title, 'OrluneFeatureLayer', url, { mode: 1, ...properties })
}

/** A map service, drawn by the server. */
export function mapService(id: string, title: string, url: string, properties: object = {}) {
  return layer(id, title, 'OrluneMapServiceLayer', url, properties)
}

/** A pop-up with a title and all fields, labeled with their aliases. */
export function popup(title: string, fields: PopupField[], properties: object = {}) {
  return {
    title,
    description: null,
    showAttachments: false,
    mediaInfos: [],
    fieldInfos: fields.map(({ name, alias, type, editable = true, format = formats[type] }) => ({
      fieldName: name,
      label: alias,
      tooltip: '',
      visible: editable || !hiddenFields.test(name),
      isEditable: editable,
      stringFieldOption: 'textbox',
      ...(format && { format }),
    })),
    ...properties,
  }
}

type PopupField = Pick<Field, 'name' | 'alias' | 'type' | 'editable' | 'format'>

/** Keys and editor tracking mean nothing to readers. */
const hiddenFields = /^(OBJECTID|GLOBALID|CREATED_|EDITED_)/

/** Small integers are years and codes, which need no separators. */
const formats: Partial<Record<Field['type'], object>> = {
  corvaneFieldTypeDate: { dateFormat: 'shortDateShortTime' },
  corvaneFieldTypeInteger: { places: 0, digitSeparator: true },
  corvaneFieldTypeDouble: { places: 1, digitSeparator: true },
}

/** A sublayer of a map service with its own pop-up. */
export function sublayer(id: number, popupInfo: object, properties: object = {}) {
  return { id, popupInfo, ...properties }
}

export function bookmark(name: string, west: number, south: number, east: number, north: number) {
  const [xmin, ymin, xmax, ymax] = [...toMercator([west, south]), ...toMercator([east, north])].map(
    Math.round,
  )
  return { name, extent: { xmin, ymin, xmax, ymax, spatialReference: mercator } }
}
