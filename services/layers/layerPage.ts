import type { Field } from '../database/Table'
import type { Page } from '../Endpoints'
import { addressOf, linkTo, pathTo } from '../pages/addresses'
import frame from '../pages/frame'
import html, { type Markup } from '../pages/html'
import list from '../pages/list'

interface Named {
  id: number
  name: string
}

interface Layer extends Named {
  type: string
  description: string
  copyrightText: string
  capabilities: string
  geometryType?: string
  /** Empty if no record has a location. */
  extent?: object | null
  fields?: Field[]
  subLayers: Named[]
  relationships?: (Named & { relatedTableId: number })[]
  minScale: number
  maxScale: number
  hasAttachments?: boolean
}

const shapes: Record<string, string> = {
  corvaneGeometryPoint: 'Points',
  corvaneGeometryMultipoint: 'Multipoints',
  corvaneGeometryPolyline: 'Lines',
  corvaneGeometryPolygon: 'Areas',
}

/** A web page that describes a layer or table, its fields, and its source. */
const layerPage: Page = (layer: Layer, request) => {
  const { name, type, description, fields = [], subLayers, relationships = [], minScale, maxScale } = layer
  const address = addressOf(request)
  const beside = (id: number) => linkTo(request, address.replace(/\d+$/, String(id)))
  return frame(
    name,
    html`${pathTo(request)}
    <h1>${name}</h1>
    <p class="soft">${type}</p>
    <p>${description}</p>
    ${
      layer.extent &&
      html`<img class="picture" src="${linkTo(request, `${address}/info/thumbnail`)}"
      width="640" height="400" alt="A map of the layer">`
    }
    ${
      subLayers.length > 0 &&
      html`<h2>Layers</h2>
      <ul>${subLayers.map((inner) => html`<li><a href="${beside(inner.id)}">${inner.name}</a></li>`)}</ul>`
    }
    ${fields.length > 0 && html`<h2>Fields</h2>${fieldTable(fields)}`}
    <h2>About</h2>
    ${list([
      ['Source', layer.copyrightText],
      ['Shows', shapes[layer.geometryType ?? '']],
      ['Visible scales', scaleText(minScale, maxScale)],
      ['Attachments', layer.hasAttachments && 'Records can have photos and files'],
      [
        'Related to',
        relationships.length > 0 &&
          html`${relationships.map((other) => html`<a href="${beside(other.relatedTableId)}">${other.name}</a> `)}`,
      ],
      ['Supports', layer.capabilities.split(',').join(', ')],
      ['For developers', html`<a href="${linkTo(request, address, { f: 'json' })}">Description as JSON</a>`],
    ])}`,
    'sheet',
  )
}
export default layerPage

const types: Record<Field['type'], string> = {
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
      ({ name, alias, type, domain }) => html`<tr><td>${alias}</td><td>${types[type]}${valuesOf(domain)}</td>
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
