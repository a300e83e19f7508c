import { existsSync, readdirSync } from 'node:fs'
import { basename } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Family } from '../Family'

/** The application's sources, and the built one, to which widgets can have been added. */
const applications = ['app', 'dist'].map((name) => fileURLToPath(new URL(`../../${name}/`, import.meta.url)))

/** Where a portal keeps the application and its builder; the address names the item to open. */
const [viewer, editor] = ['/portal/apps/panelview', '/portal/apps/panelforge']

/** The addresses of the application and its builder, and what lies in its folder to choose from. */
const family: Family = (server) => {
  server.get('/builder', (request, reply) => sendPage(request, reply, 'builder/index.html'))
  server.get('/builder/widgets.json', () => listWidgets())
  server.get('/builder/themes.json', () => listThemes())
  server.get('/builder/configs.json', () => listConfigs())
  server.get(viewer, (request, reply) => sendPage(request, reply, 'index.html'))
  server.get(`${viewer}/*`, (request, reply) => reply.sendFile((request.params as { '*': string })['*']))
  server.get(editor, (request, reply) => reply.redirect(`/builder/${queryOf(request)}`))
}
export default family

/** A page names its own files relative to its folder, so the address has to end with a slash. */
function sendPage(request: FastifyRequest, reply: FastifyReply, file: string): FastifyReply {
  const path = request.url.split('?')[0]!
  return path.endsWith('/') ? reply.sendFile(file) : reply.redirect(`${path}/${queryOf(request)}`)
}

function queryOf({ url }: FastifyRequest): string {
  return url.includes('?') ? url.slice(url.indexOf('?')) : ''
}

/** A theme is a folder with a manifest. */
function listThemes(): string[] {
  return listIn('themes', (path) => existsSync(`${path}/manifest.json`))
}

function listConfigs(): string[] {
  return listIn('configs', (path) => path.endsWith('.json'))
}

function listIn(name: string, isMeant: (path: string) => boolean): string[] {
  const folders = applications.map((application) => `${application}${name}/`).filter(existsSync)
  const found = folders.flatMap((folder) => readdirSync(folder).filter((entry) => isMeant(folder + entry)))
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
