import type { Domain, Field, GeometryTypeName, Tracking } from '../database/Table'
import type { StyleName } from '../maps/basemap/styles'

/** A published service. The catalog is data, so a new service is a new entry without new code. */
export interface ServiceEntry {
  /** The path below `rest/services`, with its folder, if any: "World", "Planning/Zoning". */
  name: string
  description: string
  copyright?: string
  /** Whether the URL of the service starts with `/demo/server` instead of `/server`. */
  hosted?: boolean
  /** Responds only to tokens of users who may see the service. */
  secured?: boolean
  /** The portal item that the service belongs to. Users who can see the item can also see the service. */
  item?: string
  /** The privilege required to see a secured service. Without it, all signed-in users can. */
  privilege?: string
  /** The types of services that publish these layers. */
  kinds: ('MapServer' | 'FeatureServer' | 'ImageServer' | 'StreamServer' | 'VectorTileServer')[]
  editable?: boolean
  /** Accepts reports about errors in the data. Layers 0, 1, and 2 contain the reports, and layer 3 their sessions. */
  review?: boolean
  /** What users can do with the records of an editable service. By default, everything. */
  rights?: EditRight[]
  /** Only the creator of a record can change or delete it. */
  ownRecords?: boolean
  /** The map's coordinate system, by default 102100. */
  wkid?: number
  /** The extent that a map of the service opens with, in its own coordinate system. By default, all of its data. */
  initialExtent?: [xmin: number, ymin: number, xmax: number, ymax: number]
  /** The full extent of the service, if that isn't all of its data. */
  fullExtent?: [xmin: number, ymin: number, xmax: number, ymax: number]
  /** Makes the service a basemap of web Mercator tiles, in one of these styles. */
  tileStyle?: StyleName
  /** The last tile level that shows more than the one before. Maps of the service can't zoom in any closer. */
  maxLevel?: number
  maxRecordCount?: number
  /** What an image service shows. */
  raster?: 'aerial' | 'daylight' | 'heights' | 'landCover' | 'population' | 'runoff'
  /** What a stream service reports. */
  stream?: 'buses' | 'ploughs' | 'cars'
  layers: LayerEntry[]
}

export type EditRight = 'Create' | 'Update' | 'Delete'

export interface LayerEntry {
  id: number
  name: string
  description?: string
  type: 'Feature Layer' | 'Group Layer' | 'Table'
  /** The ID of the group layer that contains the layer, if any. */
  parent?: number
  /** The database table with the layer's records. */
  table?: string
  fields?: Field[]
  geometryType?: GeometryTypeName
  displayField?: string
  typeIdField?: string
  types?: TypeEntry[]
  templates?: object[]
  /** The renderer in the services' JSON form. */
  renderer?: object
  labelingInfo?: object[]
  /** In percent. */
  transparency?: number
  /** Makes the layer more transparent as users zoom in from one scale to the other, up to this percentage. */
  fading?: { from: number; to: number; transparency: number }
  hidden?: boolean
  minScale?: number
  maxScale?: number
  hasAttachments?: boolean
  /** The fields that every edit fills in automatically. */
  tracking?: Tracking
  timeInfo?: { startTimeField: string; endTimeField?: string }
  relationships?: RelationshipEntry[]
  /** What the layer can't do, to imitate an older or simpler server. */
  limits?: Limits
  /** Makes the description of the layer unreadable, to see how a map handles that. */
  broken?: boolean
}

export interface Limits {
  version?: number
  lacksPages?: boolean
  lacksOrder?: boolean
  lacksIds?: boolean
  /** Describes its fields in lowercase letters, but returns them in uppercase. */
  hasLowercaseFields?: boolean
  /** The number of records returned at once, whatever the description says. */
  maxRecords?: number
}

/** A type of record, identified by the layer's `typeIdField`. */
export interface TypeEntry {
  id: string | number
  name: string
  /** The domains by field. An inherited one is the field's own. */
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
