import { readFileSync } from 'node:fs'
import type { Family } from '../Family'
import { park, rain } from './pictures'

const texts = {
  'nationalParks.kml': 'application/vnd.google-earth.kml+xml',
  'sights.kml': 'application/vnd.google-earth.kml+xml',
  'events.xml': 'application/rss+xml; charset=utf-8',
}
const pictures = { 'park.png': park, 'rain.png': rain }

/** Plain files for layers that read such: two of KML with their pictures, and a feed of places. */
const family: Family = (server) => {
  for (const [name, type] of Object.entries(texts)) {
    const text = readFileSync(new URL(name, import.meta.url), 'utf8')
    server.get(`/files/${name}`, (_, reply) => reply.type(type).send(text))
  }
  for (const [name, draw] of Object.entries(pictures)) {
    server.get(`/files/${name}`, async (_, reply) => reply.type('image/png').send(await draw().encode('png')))
  }
}
export default family
