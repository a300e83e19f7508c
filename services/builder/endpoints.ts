import { existsSync, readdirSync, statSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import type { FastifyReply, FastifyRequest } from 'fastify'
import type { Endpoints } from '../Endpoints'

const sources = fileURLToPath(new URL('../../app/', import.meta.url))

/** Where portals have the application and its builder. The query string specifies the item to open. */
const [viewerPath, builderPath] = ['/portal/apps/panelview', '/portal/apps/panelforge']

/** Serves the application and its builder, and lists the widgets, themes, and configurations to choose from. */
const endpoints: Endpoints = (server, { application }) => {
  // Widgets may have been added to the built application.
  const folders = [sources, application]
  server.get('/builder', (request, reply) => sendPage(request, reply, 'builder/index.html'))
  server.get('/builder/widgets.json', () => listWidgets(folders))
  server.get('/builder/themes.json', () => listThemes(folders))
  server.get('/builder/configs.json', () => listConfigs(folders))
  server.get('/configs/*', (request, reply) => {
    const file = `configs/${(request.params as { '*': string })['*']}`
    return reply.sendFile(file, isNewer(sources + file, application + file) ? sources : application)
  })
  server.get(viewerPath, (request, reply) => sendPage(request, reply, 'index.html'))
  server.get(`${viewerPath}/*`, (request, reply) => reply.sendFile((request.params as { '*': string })['*']))
  server.get(builderPath, (request, reply) => reply.redirect(`/builder/${queryOf(request)}`))
}
export default endpoints

/**
 * Whether a file was saved after the application was built. Such changes take effect at once, as in the builder's list.
 */
function isNewer(file: string, other: string): boolean {
  if (!file.endsWith('.json')) return false
  const [time = 0, otherTime = 0] = [file, other].map(
    (path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs,
  )
  return time > otherTime
}

/** Pages refer to their files relative to their folder, so the URL has to end with a slash. */
function sendPage(request: FastifyRequest, reply: FastifyReply, file: string): FastifyReply {
  const path = request.url.split('?')[0]!
  return path.endsWith('/') ? reply.sendFile(file) : reply.redirect(`${path}/${queryOf(request)}`)
}

function queryOf({ url }: FastifyRequest): string {
  return url.includes('?') ? url.slice(url.indexOf('?')) : ''
}

/** A theme is a folder with a manifest. */
function listThemes(folders: string[]): string[] {
  return listIn(folders, 'themes', (path) => existsSync(`${path}/manifest.json`))
}

function listConfigs(folders: string[]): string[] {
  return listIn(folders, 'configs', (path) => /\/[^./][^/]*\.json$/.test(path))
}

function listIn(folders: string[], name: string, matches: (path: string) => boolean): string[] {
  const directories = folders.map((folder) => `${folder}${name}/`).filter(existsSync)
  const found = directories.flatMap((directory) =>
    readdirSync(directory).filter((entry) => matches(directory + entry)),
  )
  return [...new Set(found)].sort()
}

/** The module IDs of all widgets in the application's folders. */
function listWidgets(folders: string[]): string[] {
  const found = folders.flatMap((folder) => widgetsIn(folder, 'widgets'))
  return [...new Set(found)]
}

/** Doesn't search the folders of widgets: they contain no other widgets, but thousands of files. */
function widgetsIn(folder: string, path: string): string[] {
  if (existsSync(`${folder}${path}/manifest.json`)) return [`${path}/Widget`]
  if (!statSync(folder + path, { throwIfNoEntry: false })?.isDirectory()) return []
  return readdirSync(folder + path).flatMap((name) => widgetsIn(folder, `${path}/${name}`))
}
