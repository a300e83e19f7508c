import { readFileSync } from 'node:fs'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Family } from '../Family'

const files = {
  '': ['page.html', 'text/html; charset=utf-8'],
  'builder.js': ['builder.js', 'text/javascript; charset=utf-8'],
  'furnish.js': ['furnish.js', 'text/javascript; charset=utf-8'],
  'builder.css': ['builder.css', 'text/css; charset=utf-8'],
} as const

/** Where a portal keeps the application and its builder; the address names the item to open. */
const [viewer, editor] = ['/portal/apps/panelview', '/portal/apps/panelforge']

/**
 * A stand-in for the application's builder, for trying and testing: it frames the application in its two
 * builder modes, sends it changes and saves what comes of them.
 */
const family: Family = (server) => {
  server.get('/builder', (request, reply) => inFolder(request, reply) ?? send(reply, ''))
  for (const name of ['builder.js', 'furnish.js', 'builder.css'] as const) {
    server.get(`/builder/${name}`, (_, reply) => send(reply, name))
  }
  server.get(viewer, (request, reply) => inFolder(request, reply) ?? reply.sendFile('index.html'))
  server.get(`${viewer}/*`, (request, reply) => reply.sendFile((request.params as { '*': string })['*']))
  server.get(editor, (request, reply) => reply.redirect(`/builder/${queryOf(request)}`))
}
export default family

/** A page names its own files relative to its folder, so the address has to end with a slash. */
function inFolder(request: FastifyRequest, reply: FastifyReply): FastifyReply | undefined {
  const path = request.url.split('?')[0]!
  return path.endsWith('/') ? undefined : reply.redirect(`${path}/${queryOf(request)}`)
}

function queryOf({ url }: FastifyRequest): string {
  return url.includes('?') ? url.slice(url.indexOf('?')) : ''
}

function send(reply: FastifyReply, name: keyof typeof files): FastifyReply {
  const [file, type] = files[name]
  return reply.type(type).send(readFileSync(new URL(file, import.meta.url), 'utf8'))
}
