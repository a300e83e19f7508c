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
  /** Public, if nothing else is named. */
  access?: 'org'
  groups?: string[]
  /** The base map by its id; the plain one if none is named. */
  baseMap?: string | object
  layers: object[]
  tables?: object[]
  bookmarks?: object[]
  /** How a time slider plays through the map. */
  timeSlider?: object
  /** What can be searched in the map: a field of each of some layers. */
  search?: {
    hintText: string
    layers: { id: string; subLayer?: number; field: { name: string; exactMatch: boolean } }[]
  }
  /** Whether ways may be looked for in the map. */
  routing?: boolean
  spatialReference?: object
}

export const server = `${placeholderOrigin}/server/rest/services`
export const hosted = `${placeholderOrigin}/demo/server/rest/services`

/** The middle of the made-up town that the city's services show. */
export const town: WebMap['extent'] = [
  [-96.7226, 40.8026],
  [-96.6826, 40.8246],
]

export const wholeTown: WebMap['extent'] = [
  [-96.732, 40.797],
  [-96.673, 40.83],
]

export const mercator = { wkid: 102100, latestWkid: 3857 }

/** A layer of any kind. */
export function layer(id: string, title: string, layerType: string, url: string, more: object = {}) {
  const type = layerType.startsWith('Orlune') ? {} : { type: layerType }
  return { id, title, layerType, ...type, url, visibility: true, opacity: 1, ...more }
}

/** The tiles of a service, as the ground below all layers. */
export function tiled(id: string, service: string) {
  return {
    id,
    url: `${server}/${service}/MapServer`,
    layerType: 'OrluneTiledMapServiceLayer',
    visibility: true,
    opacity: 1,
  }
}

/** A layer of vector tiles in one of the styles of our own. */
export function vectorTiles(id: string, title: string, style: string, more: object = {}) {
  const styleUrl = `${server}/Streets/VectorTileServer/resources/styles/${style}.json`
  const type = 'VectorTileLayer'
  return { id, title, type, layerType: type, visibility: true, opacity: 1, styleUrl, ...more }
}

/** A layer of a feature service, drawn by the page. */
export function featureLayer(id: string, title: string, url: string, more: object = {}) {
  return layer(id, title, 'OrluneFeatureLayer', url, { mode: 1, ...more })
}

/** A map service, drawn by the server. */
export function mapService(id: string, title: string, url: string, more: object = {}) {
  return layer(id, title, 'OrluneMapServiceLayer', url, more)
}

/** What a click on a feature shows: a title, and the fields under the names that their table gives them. */
export function popup(title: string, fields: PopupField[], more: object = {}) {
  return {
    title,
    description: null,
    showAttachments: false,
    mediaInfos: [],
    fieldInfos: fields.map(({ name, alias, type, editable = true, format = formats[type] }) => ({
      fieldName: name,
      label: alias,
      tooltip: '',
      visible: editable || !hidden.test(name),
      isEditable: editable,
      stringFieldOption: 'textbox',
      ...(format && { format }),
    })),
    ...more,
  }
}

type PopupField = Pick<Field, 'name' | 'alias' | 'type' | 'editable' | 'format'>

/** Keys and the marks of editing say nothing to a reader. */
const hidden = /^(OBJECTID|GLOBALID|CREATED_|EDITED_)/

/** Years and codes are small integers, which no separator should part. */
const formats: Partial<Record<Field['type'], object>> = {
  corvaneFieldTypeDate: { dateFormat: 'shortDateShortTime' },
  corvaneFieldTypeInteger: { places: 0, digitSeparator: true },
  corvaneFieldTypeDouble: { places: 1, digitSeparator: true },
}

/** Sublayers of a map service with descriptions of their own. */
export function sublayer(id: number, popupInfo: object, more: object = {}) {
  return { id, popupInfo, ...more }
}

export function bookmark(name: string, west: number, south: number, east: number, north: number) {
  const [xmin, ymin, xmax, ymax] = [...toMercator([west, south]), ...toMercator([east, north])].map(
    Math.round,
  )
  return { name, extent: { xmin, ymin, xmax, ymax, spatialReference: mercator } }
}
