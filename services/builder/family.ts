import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Family } from '../Family'
import { strictPolicy } from '../safeguards'

const types = { html: 'text/html', css: 'text/css', js: 'text/javascript' }

/** The application's sources, and the built one, to which widgets can have been added. */
const applications = ['app', 'dist'].map((name) => fileURLToPath(new URL(`../../${name}/`, import.meta.url)))

/** Where a portal keeps the application and its builder; the address names the item to open. */
const [viewer, editor] = ['/portal/apps/panelview', '/portal/apps/panelforge']

/**
 * A stand-in for the application's builder, for trying and testing: it frames the application in its two
 * builder modes, sends it changes and saves what comes of them.
 */
const family: Family = (server, { settings }) => {
  const policy = strictPolicy(settings)
  server.get(
    '/builder',
    (request, reply) =>
      inFolder(request, reply) ?? send(reply.header('content-security-policy', policy), 'page.html'),
  )
  for (const name of readdirSync(new URL('.', import.meta.url)).filter((name) => /\.(js|css)$/.test(name))) {
    server.get(`/builder/${name}`, (_, reply) => send(reply, name))
  }
  server.get('/builder/widgets.json', () => listWidgets())
  server.get('/builder/themes.json', () => listThemes())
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

function send(reply: FastifyReply, name: string): FastifyReply {
  const type = types[name.split('.').at(-1) as keyof typeof types]
  return reply.type(`${type}; charset=utf-8`).send(readFileSync(new URL(name, import.meta.url), 'utf8'))
}

/** A theme is a folder with a manifest. */
function listThemes(): string[] {
  const folders = applications.map((application) => `${application}themes/`).filter(existsSync)
  const found = folders.flatMap((folder) =>
    readdirSync(folder).filter((name) => existsSync(`${folder}${name}/manifest.json`)),
  )
  return [...new Set(found)].sort()
}

/** The module ids of all widgets that lie in the application's folder. */
function listWidgets(): string[] {
  const found = applications.filter(existsSync).flatMap((application) =>
    readdirSync(`${application}widgets`, { recursive: true, encoding: 'utf8' })
      .filter((path) => basename(path) === 'manifest.json')
      .map((path) => `widgets/${path.replaceAll('\\', '/').replace('manifest.json', 'Widget')}`),
  )
  return [...new Set(found)]
}
