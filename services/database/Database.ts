import ServiceFault, { timeoutFault } from '../ServiceFault'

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
export const noDataFound = 'P0002'

/** The error message of a statement that was stopped. */
export const timeoutMessage = 'The statement took too long.'

/** Whether a statement only reads. Then it can be skipped if nobody waits for it, and be repeated. */
export function isReadOnly({ text }: Statement): boolean {
  return /^\s*SELECT\b/i.test(text)
}

/** The keywords of statements that may change something. */
export const changeKeywords = /\b(INSERT|UPDATE|DELETE|CREATE|ALTER|DROP)\b/i

export const unreachableFault = new ServiceFault(
  503,
  'The database can’t be reached right now. Try again in a moment.',
)

/** The error for changes that were interrupted before the database confirmed them. */
export const unknownOutcomeFault = new ServiceFault(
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
    readonly statementIndex: number,
  ) {
    super(message)
  }
}

/** Coordinate systems from this ID on were added to those of the database. */
export const firstCustomSystem = 910_000

/** Computations up to this effort can run in the database itself without delaying anyone noticeably. */
export const moderateEffort = 8000

/** Any computation up to this effort takes only a moment. */
export const trivialEffort = 500

/** Milliseconds after which a statement that only reads is stopped if others are waiting. */
export const maxReadTime = 800

/**
 * The limits for the separate databases for work that takes minutes: how many users can have one at the same time, and
 * how many can wait for one.
 */
export const scratchDatabaseLimits = { maxUsers: 4, maxWaiting: 50 }

/** Estimates the effort of a computation from the length of its parameters. */
export function estimateEffort(parameters: unknown[]): number {
  return parameters.reduce<number>(
    (sum, value) => sum + (typeof value === 'string' || Array.isArray(value) ? value.length : 0),
    0,
  )
}

export function isTimeout(error: unknown): boolean {
  return error instanceof DatabaseError && error.message === timeoutMessage
}

/** Whether the geometry library failed. In the embedded database, such errors have no code. */
export function isGeometryFailure(error: unknown): boolean {
  return error instanceof DatabaseError && !error.code && !isTimeout(error)
}

/** Throws the error of a failed computation in a form that its sender understands. */
export function rethrowForCaller(error: Error): never {
  throw isTimeout(error) ? timeoutFault() : error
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
  scratchDatabase<T>(work: (scratchDatabase: Database) => Promise<T>, signal: AbortSignal): Promise<T>
  /** A text that changes whenever the tables' records do. What was cached with the same stamp is still valid. */
  stampOf(tables: string[]): Promise<string>
  /** Lets the next process start, now that everything they share has been created. */
  releaseStartupLock?(): Promise<void>
  close(): Promise<void>
}
