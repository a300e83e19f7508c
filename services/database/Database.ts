import ServiceFault, { takesTooLong } from '../ServiceFault'

export type Row = Record<string, unknown>

export interface Statement {
  text: string
  parameters?: unknown[]
  /** What `COPY ... FROM '/dev/blob'` reads. */
  data?: string
  /** The statement fails if it returns fewer rows than this. */
  required?: number
}

/** PostgreSQL's code for a statement that returned fewer rows than required. */
export const missing = 'P0002'

/** The error message of a statement that was stopped. */
export const tooLong = 'The statement took too long.'

/** Whether a statement only reads. Then it can be skipped if nobody waits for it, and be repeated. */
export function isReading({ text }: Statement): boolean {
  return /^\s*SELECT\b/i.test(text)
}

/** The keywords of statements that may change something. */
export const changes = /\b(INSERT|UPDATE|DELETE|CREATE|ALTER|DROP)\b/i

export const unreachable = new ServiceFault(
  503,
  'The database can’t be reached right now. Try again in a moment.',
)

/** The error for changes that were interrupted before the database confirmed them. */
export const outcomeUnknown = new ServiceFault(
  503,
  'The connection to the database was lost, so your changes may not have been saved. Check before you try again.',
)

/** The database's error for a statement that failed. */
export class DatabaseError extends Error {
  constructor(
    message: string,
    /** PostgreSQL's five-character error code. */
    readonly code: string | undefined,
    /** The index of the statement in its transaction. */
    readonly statement: number,
  ) {
    super(message)
  }
}

/** Coordinate systems from this ID on were added to those of the database. */
export const firstOwnSystem = 910_000

/** Computations up to this effort can run in the database itself without delaying anyone noticeably. */
export const lightEffort = 8000

/** Any computation up to this effort takes only a moment. */
export const slightEffort = 500

/** Milliseconds after which a statement that only reads is stopped if others are waiting. */
export const longestReading = 800

/**
 * The limits for workshops, the separate databases for work that takes minutes: how many users can have one at the same
 * time, and how many can wait for one.
 */
export const workshops = { people: 4, mostWaiting: 50 }

/** Estimates the effort of a computation from the length of its parameters. */
export function effortOf(parameters: unknown[]): number {
  return parameters.reduce<number>(
    (sum, value) => sum + (typeof value === 'string' || Array.isArray(value) ? value.length : 0),
    0,
  )
}

export function isTooLong(error: unknown): boolean {
  return error instanceof DatabaseError && error.message === tooLong
}

/** Whether the geometry library failed. In the embedded database, such errors have no code. */
export function isUncomputable(error: unknown): boolean {
  return error instanceof DatabaseError && !error.code && !isTooLong(error)
}

/** Throws the error of a failed computation in a form that its sender understands. */
export function explain(error: Error): never {
  throw isTooLong(error) ? takesTooLong() : error
}

/** The database with the records, embedded or on a server. The same statements work in both. */
export default interface Database {
  /** How long a statement may take, in milliseconds. */
  timeLimit: number
  /** How long a computation may take, in milliseconds, so that nobody holds up others forever. */
  computingLimit: number
  /** Runs one statement with its parameters ($1, $2, ...). Never put values into the text. */
  query<T extends Row = Row>(text: string, parameters?: unknown[]): Promise<T[]>
  /**
   * Runs a statement that only computes with its parameters, and reads no table except `spatial_ref_sys`. If it takes
   * more than a little effort, it runs without delaying those who read, and has a time limit.
   */
  compute<T extends Row = Row>(text: string, parameters?: unknown[], effort?: number): Promise<T[]>
  /**
   * Runs several statements, either all or none, and returns the rows of each. If they take long, use `inParts`: others
   * can read in between, and see no changes until the end. Then no two statements may touch the same record, and the
   * last one has to change all tables whose changes count for `stampOf`.
   */
  transaction(statements: Statement[], inParts?: boolean): Promise<Row[][]>
  /**
   * Lends a separate database for work that takes minutes, while others read and edit as usual. It only contains
   * records that are copied there, and results have to be copied back. The signal cancels the work.
   */
  workshop<T>(work: (workshop: Database) => Promise<T>, signal: AbortSignal): Promise<T>
  /** Changes whenever a record of one of the tables does. Until then, whatever was made from them is valid. */
  stampOf(tables: string[]): Promise<string>
  /** Lets the next process start, now that everything they share has been created. */
  started?(): Promise<void>
  close(): Promise<void>
}
