import type { FastifyRequest } from 'fastify'
import html, { type Markup } from './html'
import { titleOf } from './titles'

/** The path of the requested page, without its parameters. */
export function urlOf(request: FastifyRequest): string {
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
export function breadcrumbs(request: FastifyRequest): Markup {
  const [, root, rest] = /^(.*?\/rest\/services)\/?(.*)$/i.exec(urlOf(request)) ?? []
  const segments = (rest ?? '').split('/').filter(Boolean)
  const serviceIndex = segments.findIndex((segment) => /Server$/i.test(segment))
  const ends = [
    ...(serviceIndex === 2 ? [1] : []),
    ...(serviceIndex > 0 && segments.length > serviceIndex + 1 ? [serviceIndex + 1] : []),
  ]
  const links = ends.map((end) => {
    const path = `${root}/${segments.slice(0, end).join('/')}`
    return html` / <a href="${linkTo(request, path)}">${titleOf(decodeURIComponent(segments[end === 1 ? 0 : end - 2]))}</a>`
  })
  return html`<p class="path"><a href="${linkTo(request, root)}">Services</a>${links}</p>`
}
