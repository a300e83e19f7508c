import type { Page } from '../Endpoints'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import list from '../pages/list'
import { kindNames, titleOf } from '../pages/titles'
import { breadcrumbs, linkTo, urlOf } from '../pages/urls'
import { fieldTable } from './layerPage'

interface LayerItem {
  id: number
  name: string
  parentLayerId?: number
}

interface Service {
  description?: string
  serviceDescription?: string
  copyrightText?: string
  capabilities?: string
  layers?: LayerItem[]
  tables?: LayerItem[]
  fields?: Parameters<typeof fieldTable>[0]
  tasks?: string[]
}

/** A web page that describes a service, its contents, and its source. */
const servicePage: Page = (service: Service, request) => {
  const url = urlOf(request)
  const [name, kind] = url.split('/').slice(-2).map(decodeURIComponent)
  const { layers = [], tables = [], fields = [], tasks = [], copyrightText, capabilities } = service
  const kindName = Object.entries(kindNames).find(([type]) => type.toLowerCase() === kind.toLowerCase())?.[1]
  const link = (layer: LayerItem) =>
    html`<a href="${linkTo(request, `${url}/${layer.id}`)}">${layer.name}</a>`
  const renderLayers = (parent: number): Markup[] =>
    layers
      .filter(({ parentLayerId = -1 }) => parentLayerId === parent)
      .map((layer) => {
        const children = renderLayers(layer.id)
        return html`<li>${link(layer)}${children.length > 0 && html`<ul>${children}</ul>`}</li>`
      })
  const hasThumbnail = /^(map|feature|image)server$/i.test(kind)
  return frame(
    titleOf(name),
    html`${breadcrumbs(request)}
    <h1>${titleOf(name)}</h1>
    <p class="soft">${kindName}</p>
    <p>${service.description || service.serviceDescription}</p>
    ${
      hasThumbnail &&
      html`<img class="picture" src="${linkTo(request, `${url}/info/thumbnail`)}"
      width="640" height="400" alt="Map of the service">`
    }
    ${layers.length > 0 && html`<h2>Layers</h2><ul>${renderLayers(-1)}</ul>`}
    ${tables.length > 0 && html`<h2>Tables</h2><ul>${tables.map((table) => html`<li>${link(table)}</li>`)}</ul>`}
    ${
      tasks.length > 0 &&
      html`<h2>Tasks</h2><ul>${tasks.map(
        (task) =>
          html`<li><a href="${linkTo(request, `${url}/${encodeURIComponent(task)}`)}">${titleOf(task)}</a></li>`,
      )}</ul>`
    }
    ${fields.length > 0 && html`<h2>Fields</h2>${fieldTable(fields)}`}
    <h2>About</h2>
    ${list([
      ['Source', copyrightText],
      ['Supports', capabilities?.split(',').join(', ')],
      ['For developers', html`<a href="${linkTo(request, url, { f: 'json' })}">Description as JSON</a>`],
    ])}`,
    'sheet',
  )
}
export default servicePage
