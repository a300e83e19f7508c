import type { FastifyRequest } from 'fastify'
import html, { type Markup } from './html'
import { wordsOf } from './names'

/** The path of the requested page, without its parameters. */
export function addressOf(request: FastifyRequest): string {
  return request.url.split('?')[0].replace(/\/$/, '')
}

/** A link from one page of the services to another. It includes the visitor's token, if there is one. */
export function linkTo(
  request: FastifyRequest,
  path: string,
  parameters: Record<string, string> = {},
): string {
  const { token } = request.query as { token?: string }
  const text = new URLSearchParams({ ...parameters, ...(token && { token }) }).toString()
  return text ? `${path}?${text}` : path
}

/** The path to a service or layer, with links to the pages above it. */
export function pathTo(request: FastifyRequest): Markup {
  const [, root, below] = /^(.*?\/rest\/services)\/?(.*)$/i.exec(addressOf(request)) ?? []
  const steps = (below ?? '').split('/').filter(Boolean)
  const service = steps.findIndex((step) => /Server$/i.test(step))
  const ends = [
    ...(service === 2 ? [1] : []),
    ...(service > 0 && steps.length > service + 1 ? [service + 1] : []),
  ]
  const links = ends.map((end) => {
    const path = `${root}/${steps.slice(0, end).join('/')}`
    return html` / <a href="${linkTo(request, path)}">${wordsOf(decodeURIComponent(steps[end === 1 ? 0 : end - 2]))}</a>`
  })
  return html`<p class="path"><a href="${linkTo(request, root)}">Services</a>${links}</p>`
}
