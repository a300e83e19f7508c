import ServiceFault, { takesTooLong } from '../ServiceFault'

export type Row = Record<string, unknown>

export interface Statement {
  text: string
  parameters?: unknown[]
  /** What `COPY ... FROM '/dev/blob'` reads. */
  data?: string
  /** A statement that must give a row; with none, it fails. */
  required?: boolean
}

/** What is said of a statement that was given up. */
export const tooLong = 'The statement took too long.'

/** Whether a statement changes nothing: it may be left out once nobody waits for it, and be run again. */
export function isReading({ text }: Statement): boolean {
  return /^\s*SELECT\b/i.test(text)
}

/** What is said where there's nobody to ask. */
export const away = new ServiceFault(503, 'The database can’t be reached just now. Try again in a moment.')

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

/** Up to so much a statement is computed where the tables are: nobody notices. */
export const lightEffort = 8000

/** Milliseconds for what takes more: whoever sends such a thing keeps nobody else's from its turn for ever. */
export const longestEffort = 15_000

/** Milliseconds after which a statement that only reads gives way to others who wait. */
export const longestReading = 800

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

/** What whoever sent the parameters is told of a computation that failed. */
export function explain(error: Error): never {
  throw isTooLong(error) ? takesTooLong() : error
}

/** Where the records are, wherever that is. One place for all that asks it: the same statements run everywhere. */
export default interface Database {
  /** How long a statement may take, in milliseconds. */
  timeLimit: number
  /** One statement with its parameters ($1, $2, ...); values never go into the text. */
  query<T extends Row = Row>(text: string, parameters?: unknown[]): Promise<T[]>
  /**
   * A statement that only computes with its parameters and reads no table but that of reference systems. What takes
   * more effort than a little neither holds up those who read nor goes on for long.
   */
  compute<T extends Row = Row>(text: string, parameters?: unknown[], effort?: number): Promise<T[]>
  /** Several statements that all happen or none; answers the rows of each. */
  transaction(statements: Statement[]): Promise<Row[][]>
  /** Changes whenever a record of one of the tables does: what was made of them holds as long as it doesn't. */
  stampOf(tables: string[]): Promise<string>
  /** Whoever starts next may go on: what it would make as well is there. */
  started?(): Promise<void>
  close(): Promise<void>
}
