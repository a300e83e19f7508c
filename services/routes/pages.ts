import type { Page } from '../Endpoints'
import servicePage from '../layers/servicePage'
import frame from '../pages/frame'
import html from '../pages/html'
import list from '../pages/list'
import { breadcrumbs, linkTo, urlOf } from '../pages/urls'
import type { describeLayer, describeService } from './describe'
import travelModes from './travelModes'

const title = (name: string) => name.replaceAll('_', ' ')

export const networkPage: Page = (service: ReturnType<typeof describeService>, request) =>
  servicePage(
    { ...service, layers: service.routeLayers.map((name) => ({ id: name, name: title(name) })) },
    request,
  )

/** Shows the travel modes, and how many stops a request can contain. */
export const networkLayerPage: Page = (layer: ReturnType<typeof describeLayer>, request) =>
  frame(
    title(layer.layerName),
    html`${breadcrumbs(request)}
    <h1>${title(layer.layerName)}</h1>
    <p class="soft">Route layer</p>
    <p>${layer.serviceDescription}</p>
    <h2>Travel modes</h2>
    <ul>${travelModes.map(
      ({ name, description }) => html`<li>${name} <span class="soft">${description}</span></li>`,
    )}</ul>
    <h2>About</h2>
    ${list([
      ['Stops', `Up to ${layer.serviceLimits.Route_MaxStops}, in the given or the best order`],
      ['Traffic', 'Streets are slower during rush hour'],
      [
        'For developers',
        html`<a href="${linkTo(request, urlOf(request), { f: 'json' })}">Description as JSON</a>`,
      ],
    ])}`,
    'sheet',
  )
