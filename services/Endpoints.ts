import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type Catalog from './catalog/Catalog'
import type Database from './database/Database'
import handleOnce from './handleOnce'
import { messagePage } from './pages/frame'
import sendPage from './pages/sendPage'
import textsFor from './pages/textsFor'
import parametersOf from './parametersOf'
import type Items from './portal/Items'
import ServiceFault from './ServiceFault'
import type Settings from './settings'
import type Counts from './stores/Counts'
import type Store from './stores/Store'
import type { StoredFile } from './stores/Store'
import type Stores from './stores/Stores'

export { parametersOf }

/** What all groups of endpoints work with. */
export interface Context {
  database: Database
  catalog: Catalog
  settings: Settings
  /** Storage for everything that isn't a record of a layer. */
  stores: Stores
  /** The folder of the built application, with a trailing slash. */
  application: string
  /** The folder where administrators put files for the services. Without a data folder, it is temporary. */
  folder: string
  /** The user who sent the request, by its token. Throws a fault with code 498 if the token isn't valid. */
  userOf(request: FastifyRequest): string | null
  /** The portal's items. */
  items: Items
  /** Whether a user may see an item. False if the item was deleted. */
  canSeeItem(user: string | null, item: string): boolean
  /** Whether a user has a privilege such as "features:user:edit". False if nobody is signed in. */
  hasPrivilege(user: string | null, privilege: string): boolean
}

/**
 * Registers the URLs of a group of services. Each operation has its own file. At startup, the `endpoints.ts` of each
 * folder next to this file is loaded, and its default export is called.
 */
export type Endpoints = (server: FastifyInstance, context: Context) => void | Promise<void>

/** A file that was posted with a form. */
export interface UploadedFile {
  /** The name of the form field. */
  field: string
  name: string
  type: string
  data: Buffer
}

declare module 'fastify' {
  interface FastifyInstance {
    counts: Counts
    /** The responses to requests that a browser may send again. */
    responses: Store<StoredFile>
  }
  interface FastifyRequest {
    uploads: UploadedFile[]
    /** Whether the request comes from a page that is neither one of the services' own nor a trusted one. */
    isUntrusted: boolean
  }
}

export type Handler = (request: FastifyRequest, reply: FastifyReply) => unknown

/** Renders a response as an HTML page. */
// biome-ignore lint/suspicious/noExplicitAny: each page knows the response of its operation
export type Page = (response: any, request: FastifyRequest) => string

/**
 * Registers an operation that only reads, for GET and posted forms alike. The handler's result is sent as JSON, or as a
 * page, if there is one, to people who open the URL in a browser. `largeParameters` names parameters that may be large.
 */
export function registerReadOperation(
  server: FastifyInstance,
  url: string,
  handler: Handler,
  page?: Page,
  largeParameters: string[] = [],
) {
  server.route({
    method: ['GET', 'POST'],
    url,
    config: { largeParameters, onlyReads: true },
    handler: async (request, reply) => {
      if (!page) return handler(request, reply)
      reply.header('vary', 'Accept, Origin')
      if (!wantsPage(request)) return handler(request, reply)
      try {
        return sendPage(reply, page(await handler(request, reply), request))
      } catch (error) {
        if (!(error instanceof ServiceFault)) throw error
        const { code } = error
        // The portal knows the user or asks them to sign in, and then returns to this URL.
        if (code === 498 || code === 499) {
          return reply.redirect(`/portal/home/service.html?${new URLSearchParams({ url: request.url })}`)
        }
        const texts = textsFor(request)
        return sendPage(reply.code(code === 404 ? 404 : 403), messagePage(texts, texts.notFound))
      }
    },
  })
}

/** The options of all routes that change something. */
export const formOnly = { onRequest: async (request: FastifyRequest) => requireForm(request) }

/**
 * Registers an operation that changes something, or that is expensive and stores its result. Requests with the same
 * `idempotencyKey` are handled only once.
 */
export function registerWriteOperation(
  server: FastifyInstance,
  url: string,
  handler: Handler,
  largeParameters: string[] = [],
) {
  server.route({
    ...formOnly,
    method: ['GET', 'POST'],
    url,
    handler: handleOnce(handler),
    config: { largeParameters },
  })
}

/**
 * Anyone can make a link, and the user who opens it may have rights. So changes have to be posted as a form, by a
 * program, the services' own pages, or trusted ones, and all values must be in the form: of the parameters in the URL,
 * only `f` and `token` are kept.
 */
export function requireForm(request: FastifyRequest) {
  if (request.method !== 'POST')
    throw new ServiceFault(405, 'This request makes changes, so it must be posted as a form.')
  if (request.isUntrusted) {
    const { origin } = request.headers
    throw new ServiceFault(
      403,
      `Pages from ${origin} can't make changes here because the settings don't list it as trusted.`,
    )
  }
  const query = request.query as Record<string, string | undefined>
  // A request for another URL ends up here if a map adds "?x=" to this one, or a configuration uses it as its proxy.
  const texts = Object.entries(query).flat()
  if (texts.some((text) => text?.includes('/'))) throw new ServiceFault(400, 'The URL contains another URL.')
  const { f, token } = query
  request.query = { ...(f && { f }), ...(token && { token }) }
}

/** Whether to respond with a page: if `f` says so, or a browser asks for HTML. Programs get JSON. */
function wantsPage(request: FastifyRequest): boolean {
  const { f } = parametersOf(request)
  if (f) return f.toLowerCase() === 'html'
  return request.method === 'GET' && /\btext\/html\b/i.test(request.headers.accept ?? '')
}

/** The URL that the request was sent to, up to the port. URLs in responses start with it. */
export function originOf(request: FastifyRequest): string {
  return `${request.protocol}://${request.host}`
}
