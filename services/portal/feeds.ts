import { originOf, parametersOf, registerReadOperation } from '../Endpoints'
import Reader from '../printing/Reader'
import readURL from '../readURL'
import disconnectSignal from '../requests/disconnectSignal'
import { refuseRelayed } from '../requests/relayed'
import ServiceFault from '../ServiceFault'
import FeedReader from './feed/FeedReader'
import type { Operation } from './Portal'

/** Milliseconds. */
const timeout = 20_000
/** Bytes. */
const maxSize = 2 * 1024 * 1024

/** Turns a GeoRSS feed into a feature collection, since a page can't read feeds of other servers. */
const feeds: Operation = (server, portal) => {
  const feedReader = new FeedReader()
  server.addHook('onClose', () => feedReader.close())
  registerReadOperation(server, '/rss', async (request, reply) => {
    refuseRelayed(request)
    const { url = '', outSR } = parametersOf(request)
    if (!readURL(url)) throw new ServiceFault(400, 'The "url" of the feed is missing.')
    const reader = new Reader({
      server,
      context: portal.context,
      origin: originOf(request),
      signal: AbortSignal.any([AbortSignal.timeout(timeout), disconnectSignal(reply)]),
      referer: request.headers.referer ?? request.headers.origin,
      remoteAddress: request.ip,
    })
    const { data, type } = await reader.read(url)
    if (data.length > maxSize) throw new ServiceFault(413, 'The feed is too large.')
    reply.type('application/json; charset=utf-8')
    return feedReader.read(data, type, isMercator(outSR))
  })
}

export default feeds

function isMercator(text = ''): boolean {
  return /\b(102100|3857|102113|900913)\b/.test(text)
}
