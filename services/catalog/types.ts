import type { Domain, Field, GeometryTypeName, Tracking } from '../database/Table'
import type { StyleName } from '../maps/basemap/styles'

/** What the services publish. The catalogue is data: a new service is a new entry, with no new code. */
export interface ServiceEntry {
  /** Path below `rest/services`, with its folder if it has one: "World", "Planning/Zoning". */
  name: string
  description: string
  copyright?: string
  /** Hosted services lie two path segments below the server, the others one. */
  hosted?: boolean
  /** Answers only to a token of a user who may see it. */
  secured?: boolean
  /** The portal's item that it belongs to: who may see that one may see the service. */
  item?: string
  /** What a user must be allowed to see a secured service; without it, everybody who signs in may. */
  privilege?: string
  /** Which services stand on these layers. */
  kinds: ('MapServer' | 'FeatureServer' | 'ImageServer' | 'StreamServer' | 'VectorTileServer')[]
  editable?: boolean
  /** Takes reports about errors in the data, which its layers 0, 1 and 2 hold; layer 3 has their sessions. */
  review?: boolean
  /** What may be done with an editable service's records; everything if nothing is named. */
  rights?: EditRight[]
  /** A record is changed and deleted by its creator alone. */
  ownRecords?: boolean
  /** The map's own reference system; 102100 if none is named. */
  wkid?: number
  /** Where a map of the service begins, in its own system; at all of its data if nothing is named. */
  initialExtent?: [xmin: number, ymin: number, xmax: number, ymax: number]
  /** What a map of the service shows when it shows everything, if that isn't all of its data. */
  fullExtent?: [xmin: number, ymin: number, xmax: number, ymax: number]
  /** A base map of tiles in the web Mercator scheme, in one of these styles. */
  tiled?: StyleName
  /** The last level of its tiles that shows more than the one before; maps of the service go no closer. */
  closest?: number
  maxRecordCount?: number
  /** What an image service shows. */
  raster?: 'aerial' | 'daylight' | 'heights' | 'landCover' | 'population' | 'runoff'
  /** What a stream service tells of. */
  stream?: 'buses' | 'ploughs' | 'cars'
  layers: LayerEntry[]
}

export type EditRight = 'Create' | 'Update' | 'Delete'

export interface LayerEntry {
  id: number
  name: string
  description?: string
  type: 'Feature Layer' | 'Group Layer' | 'Table'
  /** The group that the layer lies in; none for the first rank. */
  parent?: number
  /** The table of the database with the layer's rows. */
  table?: string
  fields?: Field[]
  geometryType?: GeometryTypeName
  displayField?: string
  typeIdField?: string
  types?: TypeEntry[]
  templates?: object[]
  /** `drawingInfo` in the services' JSON form. */
  renderer?: object
  labelingInfo?: object[]
  /** Per cent. */
  transparency?: number
  /** Whoever comes near sees the ground through the layer: from one scale to another, up to so many per cent. */
  fading?: { from: number; to: number; transparency: number }
  hidden?: boolean
  minScale?: number
  maxScale?: number
  hasAttachments?: boolean
  /** The fields that every edit fills by itself. */
  tracking?: Tracking
  timeInfo?: { startTimeField: string; endTimeField?: string }
  relationships?: RelationshipEntry[]
  /** What an older or simpler server than this one can't do. */
  limits?: Limits
  /** A layer whose description can't be read, for seeing what a map does then. */
  broken?: boolean
}

export interface Limits {
  version?: number
  lacksPages?: boolean
  lacksOrder?: boolean
  lacksIds?: boolean
  /** It describes its fields in small letters, and answers them in capitals. */
  isSmall?: boolean
  /** So many records come at once, whatever the description says. */
  records?: number
}

/** A kind of record, by the value of the layer's `typeIdField`. */
export interface TypeEntry {
  id: string | number
  name: string
  /** By field; an inherited one is the field's own. */
  domains: Record<string, Domain | { type: 'inherited' }>
  templates: object[]
}

export interface RelationshipEntry {
  id: number
  name: string
  relatedTableId: number
  role: 'corvaneRelRoleOrigin' | 'corvaneRelRoleDestination'
  cardinality:
    | 'corvaneRelCardinalityOneToOne'
    | 'corvaneRelCardinalityOneToMany'
    | 'corvaneRelCardinalityManyToMany'
  keyField: string
  relatedKeyField: string
}
