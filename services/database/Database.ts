export type Row = Record<string, unknown>

export interface Statement {
  text: string
  parameters?: unknown[]
  /** What `COPY ... FROM '/dev/blob'` reads. */
  data?: string
  /** A statement that must give a row; with none, it fails. */
  required?: boolean
}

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

/** Where the records are, wherever that is. One place for all that asks it: the same statements run everywhere. */
export default interface Database {
  /** How long a statement may take, in milliseconds. */
  timeLimit: number
  /** One statement with its parameters ($1, $2, ...); values never go into the text. */
  query<T extends Row = Row>(text: string, parameters?: unknown[]): Promise<T[]>
  /** Several statements that all happen or none; answers the rows of each. */
  transaction(statements: Statement[]): Promise<Row[][]>
  /** Changes whenever a record of one of the tables does: what was made of them holds as long as it doesn't. */
  stampOf(tables: string[]): Promise<string>
  /** Whoever starts next may go on: what it would make as well is there. */
  started?(): Promise<void>
  close(): Promise<void>
}
