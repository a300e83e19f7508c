import { readFileSync } from 'node:fs'
import type { Family } from '../Family'

const files = {
  '': ['page.html', 'text/html; charset=utf-8'],
  'builder.js': ['builder.js', 'text/javascript; charset=utf-8'],
  'builder.css': ['builder.css', 'text/css; charset=utf-8'],
} as const

/**
 * A stand-in for the application's builder, for trying and testing: it frames the application in its two
 * builder modes, sends it changes and saves what comes of them.
 */
const family: Family = (server) => {
  // The page's own files are named relative to it.
  server.get('/builder', (request, reply) =>
    request.url.split('?')[0]!.endsWith('/') ? send(reply, '') : reply.redirect('/builder/'),
  )
  for (const name of ['builder.js', 'builder.css'] as const) {
    server.get(`/builder/${name}`, (_, reply) => send(reply, name))
  }
}
export default family

function send(reply: { type(type: string): { send(text: string): unknown } }, name: keyof typeof files) {
  const [file, type] = files[name]
  return reply.type(type).send(readFileSync(new URL(file, import.meta.url), 'utf8'))
}
