import type { Field } from '../database/Table'
import type { Page } from '../Endpoints'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import list from '../pages/list'
import { breadcrumbs, linkTo, urlOf } from '../pages/urls'

interface NamedItem {
  id: number
  name: string
}

interface Layer extends NamedItem {
  type: string
  description: string
  copyrightText: string
  capabilities: string
  geometryType?: string
  /** Empty if no record has a location. */
  extent?: object | null
  fields?: Field[]
  subLayers: NamedItem[]
  relationships?: (NamedItem & { relatedTableId: number })[]
  minScale: number
  maxScale: number
  hasAttachments?: boolean
}

const geometryNames: Record<string, string> = {
  corvaneGeometryPoint: 'Points',
  corvaneGeometryMultipoint: 'Multipoints',
  corvaneGeometryPolyline: 'Lines',
  corvaneGeometryPolygon: 'Areas',
}

/** A web page that describes a layer or table, its fields, and its source. */
const layerPage: Page = (layer: Layer, request) => {
  const { name, type, description, fields = [], subLayers, relationships = [], minScale, maxScale } = layer
  const url = urlOf(request)
  const linkToLayer = (id: number) => linkTo(request, url.replace(/\d+$/, String(id)))
  return frame(
    name,
    html`${breadcrumbs(request)}
    <h1>${name}</h1>
    <p class="soft">${type}</p>
    <p>${description}</p>
    ${
      layer.extent &&
      html`<img class="picture" src="${linkTo(request, `${url}/info/thumbnail`)}"
      width="640" height="400" alt="A map of the layer">`
    }
    ${
      subLayers.length > 0 &&
      html`<h2>Layers</h2>
      <ul>${subLayers.map((subLayer) => html`<li><a href="${linkToLayer(subLayer.id)}">${subLayer.name}</a></li>`)}</ul>`
    }
    ${fields.length > 0 && html`<h2>Fields</h2>${fieldTable(fields)}`}
    <h2>About</h2>
    ${list([
      ['Source', layer.copyrightText],
      ['Shows', geometryNames[layer.geometryType ?? '']],
      ['Visible scales', scaleText(minScale, maxScale)],
      ['Attachments', layer.hasAttachments && 'Records can have photos and files'],
      [
        'Related to',
        relationships.length > 0 &&
          html`${relationships.map((other) => html`<a href="${linkToLayer(other.relatedTableId)}">${other.name}</a> `)}`,
      ],
      ['Supports', layer.capabilities.split(',').join(', ')],
      ['For developers', html`<a href="${linkTo(request, url, { f: 'json' })}">Description as JSON</a>`],
    ])}`,
    'sheet',
  )
}
export default layerPage

const typeNames: Record<Field['type'], string> = {
  corvaneFieldTypeOID: 'Record ID',
  corvaneFieldTypeGlobalID: 'Global record ID',
  corvaneFieldTypeString: 'Text',
  corvaneFieldTypeInteger: 'Whole number',
  corvaneFieldTypeSmallInteger: 'Whole number',
  corvaneFieldTypeDouble: 'Number',
  corvaneFieldTypeSingle: 'Number',
  corvaneFieldTypeDate: 'Date and time',
}

export function fieldTable(fields: Field[]): Markup {
  return html`<div class="table" tabindex="0" role="region" aria-label="Fields"><table>
    <thead><tr><th>Name</th><th>Type</th><th>Field</th></tr></thead>
    <tbody>${fields.map(
      ({
        name,
        alias,
        type,
        domain,
      }) => html`<tr><td>${alias}</td><td>${typeNames[type]}${valuesOf(domain)}</td>
        <td>${name}</td></tr>`,
    )}</tbody></table></div>`
}

function valuesOf(domain: Field['domain']): string {
  if (domain?.type === 'codedValue') return `: ${domain.codedValues.map(({ name }) => name).join(', ')}`
  return domain?.type === 'range' ? ` from ${domain.range[0]} to ${domain.range[1]}` : ''
}

function scaleText(minScale: number, maxScale: number): string | false {
  const text = (scale: number) => `1:${scale.toLocaleString('en')}`
  if (minScale && maxScale) return `From ${text(minScale)} to ${text(maxScale)}`
  return minScale ? `From ${text(minScale)} and closer` : maxScale > 0 && `Up to ${text(maxScale)}`
}
