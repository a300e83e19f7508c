import { readFileSync } from 'node:fs'
import type { Endpoints } from '../Endpoints'
import { writeRaster } from '../formats/GeoRaster'
import getGroundRaster from './getGroundRaster'
import { drawPark, drawRain } from './images'

const textFiles = {
  'nationalParks.kml': 'application/vnd.google-earth.kml+xml',
  'sights.kml': 'application/vnd.google-earth.kml+xml',
  'events.xml': 'application/rss+xml; charset=utf-8',
  'districtFunds.csv': 'text/csv; charset=utf-8',
  // With the encoding of old spreadsheets.
  'calls.csv': 'text/csv; charset=windows-1252',
  'bicycleCounts.csv': 'text/csv; charset=utf-8',
}
const imageFiles = { 'park.png': drawPark, 'rain.png': drawRain }

/** Sample files for layers and tasks: KML with its images, a feed of locations, tables, and a raster. */
const endpoints: Endpoints = (server) => {
  for (const [name, type] of Object.entries(textFiles)) {
    const text = readFileSync(new URL(name, import.meta.url), 'utf8')
    const data = Buffer.from(text, type.endsWith('1252') ? 'latin1' : 'utf8')
    server.get(`/files/${name}`, (_, reply) => reply.type(type).send(data))
  }
  for (const [name, draw] of Object.entries(imageFiles)) {
    const data = once(() => draw().encode('png'))
    server.get(`/files/${name}`, async (_, reply) => reply.type('image/png').send(await data()))
  }
  const raster = once(() => writeRaster(getGroundRaster()))
  server.get('/files/ground.tif', (_, reply) => reply.type('image/tiff').send(raster()))
}
export default endpoints

/** Creates a file when it is first requested, and keeps it, because creating it takes longer than sending it. */
function once<T>(create: () => T): () => T {
  let result: T | undefined
  return () => (result ??= create())
}
