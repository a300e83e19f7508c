import type { FastifyInstance, FastifyReply, FastifyRequest } from 'fastify'
import type { LayerEntry, ServiceEntry } from '../catalog/types'
import {
  type Context,
  type Handler,
  type Page,
  parametersOf,
  registerReadOperation,
  registerWriteOperation,
} from '../Endpoints'
import ServiceFault from '../ServiceFault'

export type Kind = ServiceEntry['kinds'][number]

/** A request to a service, by a user who has access to it. */
export interface ServiceCall {
  service: ServiceEntry
  kind: Kind
  request: FastifyRequest
  reply: FastifyReply
  parameters: Record<string, string | undefined>
  user: string | null
}

export interface LayerCall extends ServiceCall {
  layer: LayerEntry
}

type Register<Call> = (
  server: FastifyInstance,
  context: Context,
  kinds: Kind[],
  path: string,
  handler: (call: Call) => unknown,
  page?: Page,
) => void

/** Registers a read-only operation at a path below every service of certain kinds, in any folder. */
export const registerServiceOperation: Register<ServiceCall> = (
  server,
  context,
  kinds,
  path,
  handler,
  page,
) => {
  for (const [url, handle] of handlersOf(context, kinds, path, handler))
    registerReadOperation(server, url, handle, page)
}

/** Like `registerServiceOperation`, but for an operation that changes something. */
export const registerServiceAction: Register<ServiceCall> = (server, context, kinds, path, handler) => {
  for (const [url, handle] of handlersOf(context, kinds, path, handler))
    registerWriteOperation(server, url, handle)
}

/** Registers a read-only operation at a path below every layer. */
export const registerLayerOperation: Register<LayerCall> = (server, context, kinds, path, handler, page) =>
  registerServiceOperation(server, context, kinds, layerRoute + path, withLayer(context, handler), page)

/** Like `registerLayerOperation`, but for an operation that changes something. */
export const registerLayerAction: Register<LayerCall> = (server, context, kinds, path, handler) =>
  registerServiceAction(server, context, kinds, layerRoute + path, withLayer(context, handler))

const layerRoute = '/:layer(^\\d+$)'

function handlersOf(
  context: Context,
  kinds: Kind[],
  path: string,
  handler: (call: ServiceCall) => unknown,
): [url: string, handler: Handler][] {
  const combinations = ['/server', '/demo/server'].flatMap((root) =>
    [':name', ':folder/:name'].flatMap((name) => kinds.map((kind) => ({ root, name, kind }))),
  )
  return combinations.map(({ root, name, kind }) => [
    `${root}/rest/services/${name}/${kind}${path}`,
    async (request, reply) => {
      const service = findService(context, request, kind, root === '/demo/server')
      const user = requireAccess(context, request, service)
      return handler({ service, kind, request, reply, parameters: parametersOf(request), user })
    },
  ])
}

function withLayer({ catalog }: Context, handler: (call: LayerCall) => unknown) {
  return (call: ServiceCall) => {
    const { layer: id } = call.request.params as { layer: string }
    const layer = catalog.findLayer(call.service, Number(id))
    if (!layer) throw new ServiceFault(404, `The service has no layer ${id}.`)
    if (layer.broken) throw new ServiceFault(500, `The data of the layer "${layer.name}" can't be opened.`)
    return handler({ ...call, layer })
  }
}

function findService({ catalog }: Context, request: FastifyRequest, kind: Kind, hosted: boolean) {
  const { folder, name } = request.params as { folder?: string; name: string }
  const service = catalog.findService(folder ? `${folder}/${name}` : name, hosted)
  if (!service?.kinds.includes(kind)) throw new ServiceFault(404, 'The service doesn’t exist.')
  return service
}

/** Returns the user who sent the request. Throws an error if that user has no access to the service. */
export function requireAccess(
  context: Context,
  request: FastifyRequest,
  service: ServiceEntry,
): string | null {
  return requireUserAccess(context, context.userOf(request), service)
}

export function requireUserAccess(
  context: Context,
  user: string | null,
  service: ServiceEntry,
): string | null {
  const { item, secured } = service
  if (item && !context.items.find(item)) throw new ServiceFault(404, 'The service doesn’t exist.')
  if (item ? context.canSeeItem(user, item) : !secured) return user
  if (!user) throw new ServiceFault(499, 'Token Required')
  if (item || (service.privilege && !context.hasPrivilege(user, service.privilege))) {
    throw new ServiceFault(403, 'You do not have permissions to access this resource.')
  }
  return user
}
