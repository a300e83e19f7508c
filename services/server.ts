import type { Socket } from 'node:net'
import { constants } from 'node:zlib'
import compress from '@fastify/compress'
import files from '@fastify/static'
import fastify, {
  type ConnectionError,
  type FastifyError,
  type FastifyInstance,
  type FastifyReply,
  type FastifyRequest,
} from 'fastify'
import faultOf from './database/faultOf'
import { originOf } from './Endpoints'
import { isNotWritable, notWritableMessage } from './FolderNotWritable'
import readURL from './readURL'
import registerConnections from './requests/registerConnections'
import registerForms from './requests/registerForms'
import registerResponses from './requests/registerResponses'
import registerTurns from './requests/registerTurns'
import Traffic from './requests/Traffic'
import ServiceFault from './ServiceFault'
import registerSecurityHeaders, { pagePolicy, strictPolicy } from './safeguards'
import type Settings from './settings'
import type Counts from './stores/Counts'
import registerSwitches, { rewriteUrl } from './switches'

/** The server without its services: how it reads requests, and what all responses have in common. */
export default async function createServer(
  settings: Settings,
  applicationFolder: string,
  counts: Counts,
  hasSwitches = false,
): Promise<FastifyInstance> {
  const server = fastify({
    // Phones with a weak signal need this long to upload a photo.
    requestTimeout: 600_000,
    // For clients that neither read the response nor send anything.
    connectionTimeout: 630_000,
    // A web server on the same machine may connect with IPv4 or IPv6.
    trustProxy: settings.loadBalancers?.map((text) => (text === '127.0.0.1' ? 'loopback' : text)) ?? false,
    handlerTimeout: 600_000,
    forceCloseConnections: 'idle',
    rewriteUrl: (request) => rewriteUrl(request, hasSwitches),
    frameworkErrors: (error, request, reply) => sendError(error, request, reply),
    clientErrorHandler: rejectInvalidData,
    http: { requireHostHeader: false },
    routerOptions: {
      caseSensitive: false,
      ignoreTrailingSlash: true,
      maxParamLength: 1000,
      querystringParser: (text) => Object.fromEntries(new URLSearchParams(text)),
    },
  })
  registerErrors(server)
  registerConnections(server)
  registerTurns(server)
  registerOrigins(server, settings)
  registerSecurityHeaders(server, settings)
  if (hasSwitches) registerSwitches(server, counts)
  const traffic = new Traffic()
  await registerForms(server, traffic)
  registerResponses(server, traffic)
  await server.register(compress, {
    threshold: 2048,
    encodings: ['br', 'gzip'],
    brotliOptions: { params: { [constants.BROTLI_PARAM_QUALITY]: 4 } },
  })
  await server.register(files, {
    root: applicationFolder,
    dotfiles: 'ignore',
    preCompressed: true,
    cacheControl: false,
    setHeaders: (response, path) => {
      response.setHeader('vary', 'Accept-Encoding')
      response.setHeader('cache-control', isHashed(path) ? 'public, max-age=31536000, immutable' : 'no-cache')
      if (!/\.html(\.br)?$/.test(path)) return
      // In the builder, signed-in users publish with a single click, so its policy is stricter.
      const isBuilder = /[/\\]builder[/\\]index\.html(\.br)?$/.test(path)
      response.setHeader('content-security-policy', (isBuilder ? strictPolicy : pagePolicy)(settings))
    },
  })
  return server
}

const notFound = 'There is nothing here.'
/** Headers that describe the content, which an error response doesn't have. */
const contentHeaders = ['content-encoding', 'cache-control', 'etag', 'last-modified']

function registerErrors(server: FastifyInstance) {
  server.setErrorHandler(sendError)
  server.setNotFoundHandler((request, reply) => {
    if (isService(request)) return reply.code(200).send(new ServiceFault(404, notFound).toJSON())
    return reply.code(404).type('text/plain').send(notFound)
  })
}

function sendError(error: FastifyError | Error, request: FastifyRequest, reply: FastifyReply) {
  const knownFault = error instanceof ServiceFault ? error : faultOf(error)
  const fault =
    knownFault ?? missingFileFault(error, request) ?? invalidRequestFault(error) ?? internalFault(error)
  // The services draw maps with requests to themselves, and some of those fail when the server closes.
  const isClosing = 'code' in error && error.code === 'FST_ERR_REOPENED_CLOSE_SERVER'
  if (!knownFault && !isClosing && fault.code === 500)
    console.error(
      `${request.method} ${pathOf(request)} failed:`,
      isNotWritable(error) ? `${notWritableMessage} ${'path' in error ? error.path : ''}`.trim() : error,
    )
  for (const name of contentHeaders) reply.removeHeader(name)
  if (knownFault || isService(request)) return reply.code(200).send(fault.toJSON())
  return reply.code(fault.code).type('text/plain').send(fault.message)
}

/** A file can be deleted after it was found. */
function missingFileFault(error: FastifyError | Error, request: FastifyRequest): ServiceFault | undefined {
  if ('code' in error && error.code === 'ENOENT' && !isService(request))
    return new ServiceFault(404, notFound)
}

/** The error for a request that can't be read. */
function invalidRequestFault(error: FastifyError | Error): ServiceFault | undefined {
  const status = 'statusCode' in error ? (error.statusCode ?? 500) : 500
  if (status === 413) return new ServiceFault(413, 'The request is too large.')
  // Only request data can be nested too deeply for the call stack.
  const isTooDeep = error instanceof RangeError && error.message.includes('call stack')
  if (status < 500 || isTooDeep) return new ServiceFault(400, 'The request can’t be read.', [error.message])
}

function internalFault(error: Error): ServiceFault {
  return new ServiceFault(500, isNotWritable(error) ? notWritableMessage : 'The service failed to respond.')
}

/** Responds to data that isn't an HTTP request. */
function rejectInvalidData(error: ConnectionError, socket: Socket) {
  if (!socket.writable || error.code === 'ECONNRESET') return void socket.destroy()
  const text = JSON.stringify(new ServiceFault(400, 'The request can’t be read.', [error.message]))
  const head = [
    'HTTP/1.1 400 Bad Request',
    'Content-Type: application/json; charset=utf-8',
    'Connection: close',
  ]
  socket.end([...head, `Content-Length: ${Buffer.byteLength(text)}`, '', text].join('\r\n'))
}

/** Services report errors in an `error` record, and files by the status of the response. */
function isService(request: FastifyRequest): boolean {
  return /\/(rest|sharing)(\/|$)/i.test(pathOf(request))
}

function pathOf(request: FastifyRequest): string {
  return request.url.split('?')[0]
}

/** Any page can send requests, but only trusted ones can send credentials. */
function registerOrigins(server: FastifyInstance, settings: Settings) {
  server.decorateRequest('isUntrusted', false)
  server.addHook('onRequest', async (request, reply) => {
    // URLs in responses contain the host name, so it has to be valid.
    if (!/^[\w.-]+(:\d+)?$|^\[[\da-f:.]+\](:\d+)?$/i.test(request.host ?? '')) {
      throw new ServiceFault(400, 'The request has no valid host name.')
    }
    const { origin, 'sec-fetch-site': site } = request.headers
    // Pages request a script with and without an origin, and should find it in the browser's cache either way.
    const isSameForAll = isHashed(pathOf(request))
    if (!isSameForAll) reply.header('vary', 'Origin')
    if (!isSameForAll && origin && isTrusted(origin, request, settings)) {
      reply.header('access-control-allow-origin', origin).header('access-control-allow-credentials', 'true')
    } else {
      // Browsers recognize pages of the same origin, even if a proxy hides the original URL from this server.
      request.isUntrusted = !!origin && site !== 'same-origin'
      reply.header('access-control-allow-origin', '*')
    }
    if (request.method !== 'OPTIONS') return
    return reply
      .code(204)
      .header('access-control-allow-methods', 'GET, HEAD, POST, OPTIONS')
      .header('access-control-allow-headers', request.headers['access-control-request-headers'] ?? '*')
      .header('access-control-max-age', '600')
      .send()
  })
}

/** Whether a page is one of these services, listed in the settings, or under development on this machine. */
export function isTrusted(origin: string, request: FastifyRequest, settings: Settings): boolean {
  if (origin === originOf(request) || settings.trustedOrigins.includes(origin)) return true
  const localHostPattern = /^(localhost|127\.0\.0\.1|\[::1\])$/
  return localHostPattern.test(request.hostname) && localHostPattern.test(readURL(origin)?.hostname ?? '')
}

/** Files that have a hash of their content in their name never change. */
function isHashed(path: string): boolean {
  return /[/\\]assets[/\\].*-[\w-]{8}\.\w+(\.br)?$/.test(path)
}
