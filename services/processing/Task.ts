import type { FastifyInstance } from 'fastify'
import type { GeometryTypeName } from '../database/Table'
import type { Context } from '../Endpoints'
import type { FileFeature, FileField, FileLayer } from '../formats/FileLayer'
import type GeoRaster from '../formats/GeoRaster'
import type { ReferenceJson } from '../geometry/references'
import type { Renderer } from '../maps/drawing/types'
import type { FeatureJson } from '../maps/placeFeatures'
import type { Order } from '../printing/answers'
import type Printer from '../printing/Printer'

/** A file by its address, or by the number that it got when it was uploaded. */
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

/** The kinds of values that tasks take and give, by their names in a request. */
interface Kinds {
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

export type SingleType = keyof Kinds
export type DataType = SingleType | `GPMultiValue:${SingleType}`

type ValueOf<T extends DataType> = T extends `GPMultiValue:${infer E extends SingleType}`
  ? Kinds[E][]
  : T extends SingleType
    ? Kinds[T]
    : never

export interface Parameter {
  label: string
  dataType: DataType
  description?: string
  /** What those that belong together stand under. */
  category?: string
  /** What a set of features or records holds, as far as it's known before. */
  geometryType?: GeometryTypeName
  fields?: FileField[] | ((context: Context) => Fields)
  /** How features look on the map of the results. */
  renderer?: Renderer
}

export interface Input extends Parameter {
  optional?: true
  /** What counts where a request names nothing. */
  value?: string | number | boolean | object
  /** Nothing else is taken; a list that may change is read at every request. */
  choices?: readonly string[] | ((context: Context) => string[])
}

export type Inputs = Record<string, Input>
type Outputs = Record<string, Parameter>

export type Given<I extends Inputs> = {
  [Name in keyof I]: ValueOf<I[Name]['dataType']> | (I[Name] extends { optional: true } ? undefined : never)
}
/** A text may travel as the record that it would be the text of; what there isn't is left out of the answer. */
type Results<O extends Outputs> = {
  [Name in keyof O]:
    | (O[Name]['dataType'] extends 'GPString' ? string | object : ValueOf<O[Name]['dataType']>)
    | undefined
}

/** One run of a task: what it may use, and how it reports. */
export interface Run {
  server: FastifyInstance
  context: Context
  /** The address that the request came to, without a slash at its end. */
  origin: string
  /** Who asks. */
  user: string | null
  /** Where the request comes from. */
  remoteAddress: string
  /** The page that asks: some tokens are good for it alone. */
  referer?: string
  /** The one of some languages that whoever asks reads. */
  languageOf(names: string[]): string
  /** The reference system that features are wanted in, as a request writes it. */
  outSR?: string
  /** Tells that the work begins, where a service has turns of its own. */
  begin(): void
  /** Tells the task to stop: nobody waits for it any longer. */
  signal: AbortSignal
  /** Tells those who wait how far it is, and afterwards what happened. */
  say(text: string): void
  /** Tells what isn't as it was asked for. */
  warn(text: string): void
  /** Draws a map for paper. */
  print(order: Omit<Order, 'origin'>): ReturnType<Printer['print']>
  /** Keeps a file for a while and answers its address. */
  keep(file: { name: string; type: string; data: Buffer }): Promise<string>
  /** Fetches a file that a value names. */
  open(file: FileValue): Promise<{ name: string; data: Buffer }>
  /** The records of a table, a GeoJSON file or a zipped shapefile. */
  layers(file: FileValue): Promise<FileLayer[]>
  /** The same of records that came without a file. */
  records(name: string, features: FileFeature[]): Promise<FileLayer[]>
  /** The first band of a GeoTIFF. */
  raster(file: FileValue): Promise<GeoRaster>
}

export interface Task<I extends Inputs = Inputs, O extends Outputs = Outputs> {
  label: string
  description: string
  inputs: I
  outputs: O
  /** Whether it answers soon and leaves nothing, so that a mere address may ask it. */
  isQuestion?: true
  /** What a user must be allowed to run it; without any, everybody may. */
  privileges?: string[]
  run(values: Given<I>, run: Run): Results<O> | Promise<Results<O>>
}

/** A geoprocessing service: some tasks under one address. */
export interface TaskService {
  /** Path below `rest/services`. */
  name: string
  description: string
  /** Whether callers had better submit jobs than wait; both work. */
  byJobs?: true
  /** Whether its tasks take turns where their work is done, and not with those of other services. */
  hasOwnTurns?: true
  /** Whether callers had better look at a job's results as a map than draw them. */
  hasMap?: true
  /** If not that of the other services; before 10.1 there were no uploads. */
  version?: number
  /** By the names in their addresses. */
  tasks: Record<string, Task>
}

/** Describes a task; what it is given follows from its inputs. */
export default function task<const I extends Inputs, const O extends Outputs>(description: Task<I, O>): Task {
  return description as unknown as Task
}
