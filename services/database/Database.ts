import ServiceFault, { takesTooLong } from '../ServiceFault'

export type Row = Record<string, unknown>

export interface Statement {
  text: string
  parameters?: unknown[]
  /** What `COPY ... FROM '/dev/blob'` reads. */
  data?: string
  /** So many rows it must give; with fewer, it fails. */
  required?: number
}

/** PostgreSQL's code for a statement that gave fewer rows than it must. */
export const missing = 'P0002'

/** What is said of a statement that was given up. */
export const tooLong = 'The statement took too long.'

/** Whether a statement changes nothing: it may be left out once nobody waits for it, and be run again. */
export function isReading({ text }: Statement): boolean {
  return /^\s*SELECT\b/i.test(text)
}

/** What statements have that may change something. */
export const changes = /\b(INSERT|UPDATE|DELETE|CREATE|ALTER|DROP)\b/i

/** What is said where there's nobody to ask. */
export const unreachable = new ServiceFault(
  503,
  'The database can’t be reached right now. Try again in a moment.',
)

/** What is said of a change whose end nobody has seen. */
export const outcomeUnknown = new ServiceFault(
  503,
  'The connection to the database was lost, so your changes may not have been saved. Check before you try again.',
)

/** What the database said of a statement that failed. */
export class DatabaseError extends Error {
  constructor(
    message: string,
    /** PostgreSQL's five characters. */
    readonly code: string | undefined,
    /** Which one of a transaction's statements it was. */
    readonly statement: number,
  ) {
    super(message)
  }
}

/** Reference systems from this number on were added to the database's own. */
export const firstOwnSystem = 910_000

/** Up to so much may well be computed where the tables are: nobody notices. */
export const lightEffort = 8000

/** Up to so much takes but a moment, whatever it is. */
export const slightEffort = 500

/** Milliseconds after which a statement that only reads gives way to others who wait. */
export const longestReading = 800

/** How many people have a workshop at once, each one of his own, and how much may wait for one. */
export const workshops = { people: 4, mostWaiting: 50 }

/** What it takes to compute with parameters, as far as their length tells. */
export function effortOf(parameters: unknown[]): number {
  return parameters.reduce<number>(
    (sum, value) => sum + (typeof value === 'string' || Array.isArray(value) ? value.length : 0),
    0,
  )
}

export function isTooLong(error: unknown): boolean {
  return error instanceof DatabaseError && error.message === tooLong
}

/** Whether the geometry library failed in the embedded database, which gives no code then. */
export function isUncomputable(error: unknown): boolean {
  return error instanceof DatabaseError && !error.code && !isTooLong(error)
}

/** What whoever sent the parameters is told of a computation that failed. */
export function explain(error: Error): never {
  throw isTooLong(error) ? takesTooLong() : error
}

/** Where the records are, wherever that is. One place for all that asks it: the same statements run everywhere. */
export default interface Database {
  /** How long a statement may take, in milliseconds. */
  timeLimit: number
  /** How long something may be computed, in milliseconds: who sends it keeps nobody else from his turn for ever. */
  computingLimit: number
  /** One statement with its parameters ($1, $2, ...); values never go into the text. */
  query<T extends Row = Row>(text: string, parameters?: unknown[]): Promise<T[]>
  /**
   * A statement that only computes with its parameters and reads no table but that of reference systems. What takes
   * more effort than a little neither holds up those who read nor goes on for long.
   */
  compute<T extends Row = Row>(text: string, parameters?: unknown[], effort?: number): Promise<T[]>
  /**
   * Several statements that all happen or none; answers the rows of each. Many that take long together go `inParts`, so
   * that whoever reads has a turn between them, and sees nothing of them before the end. Then no two of them may touch
   * the same record, and the last one changes all tables whose changes count.
   */
  transaction(statements: Statement[], inParts?: boolean): Promise<Row[][]>
  /**
   * Lends a database of one's own for work of minutes, beside which others read and edit as always. It holds no records
   * but those that are brought there, and what is to stay must be fetched; with the signal the work ends.
   */
  workshop<T>(work: (workshop: Database) => Promise<T>, signal: AbortSignal): Promise<T>
  /** Changes whenever a record of one of the tables does: what was made of them holds as long as it doesn't. */
  stampOf(tables: string[]): Promise<string>
  /** Whoever starts next may go on: what it would make as well is there. */
  started?(): Promise<void>
  close(): Promise<void>
}
