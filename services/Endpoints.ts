import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type Catalog from './catalog/Catalog'
import type Database from './database/Database'
import { messagePage } from './pages/frame'
import sendPage from './pages/sendPage'
import textsFor from './pages/textsFor'
import parametersOf from './parametersOf'
import type Items from './portal/Items'
import ServiceFault from './ServiceFault'
import type Settings from './settings'
import type Stores from './stores/Stores'

export { parametersOf }

/** What every family of services gets to work with. */
export interface Context {
  database: Database
  catalog: Catalog
  settings: Settings
  /** Where everything else is kept. */
  stores: Stores
  /** The folder of the built application, with a slash at its end. */
  application: string
  /** Where whoever runs the services leaves files for them; a passing one where nothing is kept. */
  folder: string
  /** Who asks, by the request's token; throws a fault with code 498 for a token that isn't valid. */
  userOf(request: FastifyRequest): string | null
  /** What the portal holds. */
  items: Items
  /** Whether a user may see an item; one that was deleted is nobody's. */
  maySee(user: string | null, item: string): boolean
  /** Whether a user has a privilege such as "features:user:edit"; nobody signed in has none. */
  may(user: string | null, privilege: string): boolean
}

/**
 * A family registers its addresses; each operation is a file of its own. The `endpoints.ts` of every folder
 * beside this file is loaded at start, its default export is the family.
 */
export type Endpoints = (server: FastifyInstance, context: Context) => void | Promise<void>

/** A file that came with a posted form. */
export interface UploadedFile {
  /** The form's field. */
  field: string
  name: string
  type: string
  data: Buffer
}

declare module 'fastify' {
  interface FastifyRequest {
    uploads: UploadedFile[]
    /** Whether it comes from a page that is neither the services' own nor a trusted one. */
    isForeign: boolean
  }
}

export type Handler = (request: FastifyRequest, reply: FastifyReply) => unknown

/** Writes an answer as a page for people. */
// biome-ignore lint/suspicious/noExplicitAny: each page knows the answers of its own operation.
export type Page = (answer: any, request: FastifyRequest) => string

/**
 * Answers an address that only reads, for GET and posted forms alike; what the handler gives is sent as JSON, or as
 * a page to people who look at an address that has one. `large` names parameters that are meant to be.
 */
export function operation(
  server: FastifyInstance,
  url: string,
  handler: Handler,
  page?: Page,
  large: string[] = [],
) {
  server.route({
    method: ['GET', 'POST'],
    url,
    config: { large, onlyReads: true },
    handler: async (request, reply) => {
      if (!page) return handler(request, reply)
      reply.header('vary', 'Accept, Origin')
      if (!wantsPage(request)) return handler(request, reply)
      try {
        return sendPage(reply, page(await handler(request, reply), request))
      } catch (error) {
        if (!(error instanceof ServiceFault)) throw error
        const { code } = error
        // The portal knows who looks, or asks; then it leads back here.
        if (code === 498 || code === 499) {
          return reply.redirect(`/portal/home/service.html?${new URLSearchParams({ url: request.url })}`)
        }
        const texts = textsFor(request)
        return sendPage(reply.code(code === 404 ? 404 : 403), messagePage(texts, texts.notFound))
      }
    },
  })
}

/** What routes have in common that change something. */
export const formOnly = { onRequest: async (request: FastifyRequest) => expectForm(request) }

/** Answers an address that changes something, or that costs much and leaves something. */
export function action(server: FastifyInstance, url: string, handler: Handler, large: string[] = []) {
  server.route({ ...formOnly, method: ['GET', 'POST'], url, handler, config: { large } })
}

/**
 * Anybody can write an address, and whoever opens it may have rights. So what changes something takes a posted form
 * alone, from a program, the services' own pages or trusted ones, and finds in it what is to change: of the address's
 * parameters only `f` and `token` are left.
 */
export function expectForm(request: FastifyRequest) {
  if (request.method !== 'POST')
    throw new ServiceFault(405, 'This request makes changes, so it must be posted as a form.')
  if (request.isForeign) {
    const { origin } = request.headers
    throw new ServiceFault(
      403,
      `Pages from ${origin} can't make changes here because the settings don't list it as trusted.`,
    )
  }
  const asked = request.query as Record<string, string | undefined>
  // A question comes here when a map names this address with a "?x=" behind it, or a configuration as its proxy.
  const texts = Object.entries(asked).flat()
  if (texts.some((text) => text?.includes('/')))
    throw new ServiceFault(400, 'The address contains another address.')
  const { f, token } = asked
  request.query = { ...(f && { f }), ...(token && { token }) }
}

/** Whether a person asks: by name, or with a browser that is after pages. Programs get their JSON. */
function wantsPage(request: FastifyRequest): boolean {
  const { f } = parametersOf(request)
  if (f) return f.toLowerCase() === 'html'
  return request.method === 'GET' && /\btext\/html\b/i.test(request.headers.accept ?? '')
}

/** The address that the request came to, up to the port: answers that name other addresses begin with it. */
export function originOf(request: FastifyRequest): string {
  return `${request.protocol}://${request.host}`
}
