import type { FastifyInstance } from 'fastify'
import type { GeometryTypeName } from '../database/Table'
import type { Context } from '../Endpoints'
import type { FileFeature, FileField, FileLayer } from '../formats/FileLayer'
import type GeoRaster from '../formats/GeoRaster'
import type { ReferenceJson } from '../geometry/references'
import type { Renderer } from '../maps/drawing/types'
import type { FeatureJson } from '../maps/prepareFeatures'
import type { PrintRequest } from '../printing/handlers'
import type Printer from '../printing/Printer'

/** A file, by its URL or by the ID of its upload. */
export interface FileValue {
  url?: string
  itemID?: string
}

type Fields = { name: string; type: string; alias?: string }[]

export interface FeatureSet {
  geometryType?: string
  spatialReference?: ReferenceJson
  fields?: Fields
  features: FeatureJson[]
}

/** The data types of inputs and outputs, by their names in requests. */
interface DataTypes {
  GPString: string
  GPBoolean: boolean
  GPDouble: number
  GPLong: number
  /** Milliseconds since 1970 UTC. */
  GPDate: number
  GPLinearUnit: { distance: number; units: string }
  GPDataFile: FileValue
  GPRasterDataLayer: FileValue & { format?: string }
  GPFeatureRecordSetLayer: FeatureSet
  GPRecordSet: FeatureSet
}

export type SingleType = keyof DataTypes
export type DataType = SingleType | `GPMultiValue:${SingleType}`

type ValueOf<T extends DataType> = T extends `GPMultiValue:${infer E extends SingleType}`
  ? DataTypes[E][]
  : T extends SingleType
    ? DataTypes[T]
    : never

export interface Parameter {
  label: string
  dataType: DataType
  description?: string
  /** The heading above related parameters. */
  category?: string
  /** What a set of features or records contains, if it's known in advance. */
  geometryType?: GeometryTypeName
  fields?: FileField[] | ((context: Context) => Fields)
  /** How features are drawn on the map of the results. */
  renderer?: Renderer
}

export interface Input extends Parameter {
  optional?: true
  /** The default value. */
  value?: string | number | boolean | object
  /** The only allowed values. A function is called for every request, because its list may change. */
  choices?: readonly string[] | ((context: Context) => string[])
}

export type Inputs = Record<string, Input>
type Outputs = Record<string, Parameter>

export type InputValues<I extends Inputs> = {
  [Name in keyof I]: ValueOf<I[Name]['dataType']> | (I[Name] extends { optional: true } ? undefined : never)
}
/** Text can also be returned as the record that it represents. Undefined results are omitted from the response. */
type Results<O extends Outputs> = {
  [Name in keyof O]:
    | (O[Name]['dataType'] extends 'GPString' ? string | object : ValueOf<O[Name]['dataType']>)
    | undefined
}

/** A run of a task: what it can use, and how it reports. */
export interface Run {
  server: FastifyInstance
  context: Context
  /** The origin that the request was sent to, without a slash at the end. */
  origin: string
  /** The signed-in user. */
  user: string | null
  /** The client's IP address. */
  remoteAddress: string
  /** The page that sent the request. Some tokens are only valid for its site. */
  referer?: string
  /** Selects the language that the user prefers from a list. */
  languageOf(names: string[]): string
  /** The requested coordinate system of features, as written in the request. */
  outSR?: string
  /** Reports that the work begins, if the service has its own queue. */
  begin(): void
  /** Aborted when the task should stop, because nobody is waiting for it anymore. */
  signal: AbortSignal
  /** Adds a message about the progress. */
  info(text: string): void
  /** Adds a warning about something that differs from the request. */
  warn(text: string): void
  /** Draws a map for printing. */
  print(request: Omit<PrintRequest, 'origin'>): ReturnType<Printer['print']>
  /** Stores a file for a while and returns its URL. */
  storeFile(file: { name: string; type: string; data: Buffer }): Promise<string>
  /** Loads the file that a value refers to. */
  openFile(file: FileValue): Promise<{ name: string; data: Buffer }>
  /** Reads the records of a table, a GeoJSON file, or a zipped shapefile. */
  readLayers(file: FileValue): Promise<FileLayer[]>
  /** Like `readLayers`, but for records that were sent without a file. */
  convertRecords(name: string, features: FileFeature[]): Promise<FileLayer[]>
  /** Reads the first band of a GeoTIFF. */
  readRaster(file: FileValue): Promise<GeoRaster>
}

export interface Task<I extends Inputs = Inputs, O extends Outputs = Outputs> {
  label: string
  description: string
  inputs: I
  outputs: O
  /** Whether it responds quickly and changes nothing, so that GET requests are allowed. */
  allowsGet?: true
  /** The privileges that users need to run the task. Without any, everyone can run it. */
  privileges?: string[]
  run(values: InputValues<I>, run: Run): Results<O> | Promise<Results<O>>
}

/** A geoprocessing service: several tasks under one URL. */
export interface TaskService {
  /** Path below `rest/services`. */
  name: string
  description: string
  /** Whether clients should submit jobs instead of waiting for the response. Both work. */
  runsAsJobs?: true
  /** Whether its tasks are queued where their work is done, separately from those of other services. */
  hasOwnQueue?: true
  /** Whether clients should show a job's results as a map image instead of drawing them. */
  hasMap?: true
  /** The version to report, if it differs from that of the other services. Uploads need version 10.1 or later. */
  version?: number
  /** By their names in URLs. */
  tasks: Record<string, Task>
}

/** Describes a task. The types of its values are inferred from its inputs. */
export default function task<const I extends Inputs, const O extends Outputs>(description: Task<I, O>): Task {
  return description as unknown as Task
}
