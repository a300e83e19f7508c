import type { FastifyRequest } from 'fastify'
import { type Endpoints, originOf } from '../Endpoints'
import { currentVersion, describeField } from '../layers/describe'
import { registerServiceOperation, requireAccess, type ServiceCall } from '../layers/layerOperation'
import servicePage from '../layers/servicePage'
import Broadcast from './Broadcast'
import type Stream from './Stream'
import buses from './sources/buses'
import cars from './sources/cars'
import ploughs from './sources/ploughs'

const streams: Record<NonNullable<ServiceCall['service']['stream']>, Stream> = { buses, cars, ploughs }

/** Stream services: a description like that of a layer, and a WebSocket that sends observations. */
const endpoints: Endpoints = (server, context) => {
  const broadcasts = new Map<Stream, Broadcast>()
  const describeStream = ({ service, request }: ServiceCall) =>
    describe(service, streams[service.stream!], originOf(request) + request.url.split('?')[0])
  registerServiceOperation(server, context, ['StreamServer'], '', describeStream, servicePage)

  server.server.on('upgrade', (request, socket, head) => {
    // A client that disconnects early must only end its own connection.
    socket.on('error', () => socket.destroy())
    const [path, search] = (request.url ?? '').split('?')
    const upgradeRequest = {
      query: Object.fromEntries(new URLSearchParams(search)),
      headers: request.headers,
    }
    const [, hosted, name] =
      /^\/(demo\/)?server\/rest\/services\/([\w/]+)\/StreamServer\/subscribe\/?$/i.exec(path) ?? []
    const service = name ? context.catalog.findService(name, !!hosted) : undefined
    if (!service?.stream || !mayListen(upgradeRequest as FastifyRequest, service)) {
      // Close the socket after the response. Otherwise, a client could keep the connection open forever.
      socket.once('finish', () => socket.destroy())
      socket.end(
        `HTTP/1.1 ${service?.stream ? '403 Forbidden' : '404 Not Found'}\r\nConnection: close\r\n\r\n`,
      )
      return
    }
    const stream = streams[service.stream]
    const broadcast = broadcasts.get(stream) ?? new Broadcast(stream, context.database)
    broadcasts.set(stream, broadcast)
    broadcast.join(request, socket, head)
  })
  server.addHook('preClose', async () => {
    for (const broadcast of broadcasts.values()) broadcast.close()
  })

  function mayListen(request: FastifyRequest, service: ServiceCall['service']): boolean {
    try {
      requireAccess(context, request, service)
      return true
    } catch {
      return false
    }
  }
}
export default endpoints

function describe({ description, copyright }: ServiceCall['service'], stream: Stream, url: string) {
  const { fields, geometryType, displayField, trackIdField, startTimeField, renderer } = stream
  return {
    currentVersion,
    description,
    copyrightText: copyright ?? '',
    type: 'Stream Layer',
    geometryType,
    displayField,
    objectIdField: null,
    spatialReference: { wkid: 4326, latestWkid: 4326 },
    fields: fields.map(describeField),
    timeInfo: { trackIdField, startTimeField, endTimeField: null },
    drawingInfo: { renderer },
    capabilities: 'broadcast,subscribe',
    streamUrls: [{ transport: 'ws', urls: [url.replace(/^http/, 'ws')] }],
  }
}
