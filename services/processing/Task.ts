import type { FastifyInstance } from 'fastify'
import type { Context } from '../Family'
import type { ReferenceJson } from '../geometry/references'
import type { Renderer } from '../maps/drawing/types'
import type { FeatureJson } from '../maps/placeFeatures'

/** What the features of a set have in common. */
export interface Schema {
  geometryType?: string
  spatialReference?: ReferenceJson
  fields?: { name: string; type: string; alias?: string }[]
}

export interface FeatureSet extends Schema {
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
  GPDataFile: { url: string }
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
  /** How features look on the map of the results. */
  renderer?: Renderer
  /** Of features: callers draw, choose and list them by it. */
  schema?: Schema | ((context: Context) => Schema)
}

export interface Input extends Parameter {
  optional?: true
  /** What counts where a request names nothing. */
  value?: string | number | boolean | object
  /** Nothing else is taken; a list that may change is read at every request. */
  choices?: readonly string[] | ((context: Context) => string[])
}

type Inputs = Record<string, Input>
type Outputs = Record<string, Parameter>

type Given<I extends Inputs> = {
  [Name in keyof I]: ValueOf<I[Name]['dataType']> | (I[Name] extends { optional: true } ? undefined : never)
}
/** A text may travel as the record that it would be the text of. */
type Results<O extends Outputs> = {
  [Name in keyof O]: O[Name]['dataType'] extends 'GPString' ? string | object : ValueOf<O[Name]['dataType']>
}

/** One run of a task: what it may use, and how it reports. */
export interface Run {
  server: FastifyInstance
  context: Context
  /** The address that the request came to, without a slash at its end. */
  origin: string
  /** Where the request comes from. */
  remoteAddress: string
  /** The page that asks: some tokens are good for it alone. */
  referer?: string
  /** The reference system that features are wanted in, as a request writes it. */
  outSR?: string
  /** Tells the task to stop: nobody waits for it any longer. */
  signal: AbortSignal
  /** Tells those who wait how far it is, and afterwards what happened. */
  say(text: string): void
  /** Tells what isn't as it was asked for. */
  warn(text: string): void
  /** Keeps a file for a while and answers its address. */
  keep(file: { name: string; type: string; data: Buffer }): string
}

export interface Task<I extends Inputs = Inputs, O extends Outputs = Outputs> {
  label: string
  description: string
  inputs: I
  outputs: O
  run(values: Given<I>, run: Run): Results<O> | Promise<Results<O>>
}

/** A geoprocessing service: some tasks under one address. */
export interface TaskService {
  /** Path below `rest/services`. */
  name: string
  description: string
  /** Whether callers had better submit jobs than wait; both work. */
  byJobs?: true
  /** By the names in their addresses. */
  tasks: Record<string, Task>
}

/** Describes a task; what it is given follows from its inputs. */
export default function task<const I extends Inputs, const O extends Outputs>(description: Task<I, O>): Task {
  return description as unknown as Task
}
