import type { FastifyInstance, FastifyRequest } from 'fastify'
import type Catalog from './catalog/Catalog'
import type Database from './database/Database'

/** What every family of services gets to work with. */
export interface Context {
  database: Database
  catalog: Catalog
  /** Where files that must outlast a restart lie. */
  folder: string
  /** Who asks, by the request's token; throws a fault with code 498 for a token that isn't valid. */
  userOf(request: FastifyRequest): string | null
}

/** A family registers its addresses; each operation is a file of its own. */
export type Family = (server: FastifyInstance, context: Context) => void | Promise<void>

/** The parameters of a request, from its address and its form alike; the form's win. */
export function parametersOf(request: FastifyRequest): Record<string, string> {
  return { ...(request.query as object), ...(isRecord(request.body) ? request.body : {}) } as Record<
    string,
    string
  >
}

function isRecord(value: unknown): value is object {
  return typeof value === 'object' && value !== null && !Buffer.isBuffer(value)
}
