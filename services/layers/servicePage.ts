import type { Page } from '../Endpoints'
import { addressOf, linkTo, pathTo } from '../pages/addresses'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import list from '../pages/list'
import { kindNames, wordsOf } from '../pages/names'
import { fieldTable } from './layerPage'

interface LayerLine {
  id: number
  name: string
  parentLayerId?: number
}

interface Service {
  description?: string
  serviceDescription?: string
  copyrightText?: string
  capabilities?: string
  layers?: LayerLine[]
  tables?: LayerLine[]
  fields?: Parameters<typeof fieldTable>[0]
  tasks?: string[]
}

/** A web page that describes a service, its contents, and its source. */
const servicePage: Page = (service: Service, request) => {
  const address = addressOf(request)
  const [name, kind] = address.split('/').slice(-2).map(decodeURIComponent)
  const { layers = [], tables = [], fields = [], tasks = [], copyrightText, capabilities } = service
  const kindName = Object.entries(kindNames).find(([type]) => type.toLowerCase() === kind.toLowerCase())?.[1]
  const link = (layer: LayerLine) =>
    html`<a href="${linkTo(request, `${address}/${layer.id}`)}">${layer.name}</a>`
  const below = (parent: number): Markup[] =>
    layers
      .filter(({ parentLayerId = -1 }) => parentLayerId === parent)
      .map((layer) => {
        const inner = below(layer.id)
        return html`<li>${link(layer)}${inner.length > 0 && html`<ul>${inner}</ul>`}</li>`
      })
  const hasPicture = /^(map|feature|image)server$/i.test(kind)
  return frame(
    wordsOf(name),
    html`${pathTo(request)}
    <h1>${wordsOf(name)}</h1>
    <p class="soft">${kindName}</p>
    <p>${service.description || service.serviceDescription}</p>
    ${
      hasPicture &&
      html`<img class="picture" src="${linkTo(request, `${address}/info/thumbnail`)}"
      width="640" height="400" alt="Map of the service">`
    }
    ${layers.length > 0 && html`<h2>Layers</h2><ul>${below(-1)}</ul>`}
    ${tables.length > 0 && html`<h2>Tables</h2><ul>${tables.map((table) => html`<li>${link(table)}</li>`)}</ul>`}
    ${
      tasks.length > 0 &&
      html`<h2>Tasks</h2><ul>${tasks.map(
        (task) =>
          html`<li><a href="${linkTo(request, `${address}/${encodeURIComponent(task)}`)}">${wordsOf(task)}</a></li>`,
      )}</ul>`
    }
    ${fields.length > 0 && html`<h2>Fields</h2>${fieldTable(fields)}`}
    <h2>About</h2>
    ${list([
      ['Source', copyrightText],
      ['Supports', capabilities?.split(',').join(', ')],
      ['For developers', html`<a href="${linkTo(request, address, { f: 'json' })}">Description as JSON</a>`],
    ])}`,
    'sheet',
  )
}
export default servicePage
