import type Feature from 'ol/Feature'
import type BaseLayer from 'ol/layer/Base'

/** A table with a feature's attributes, or nothing if its layer hides all fields. */
export default function featureTable(feature: Feature, layer: BaseLayer): HTMLTableElement | undefined {
  const { fieldAliases, fieldImages, fieldLabels } = layer.getProperties()
  if (Object.values(fieldImages).every((image) => image === 'Hidden')) return
  const table = document.createElement('table')
  for (const [name, value] of Object.entries(feature.getProperties())) {
    if (name === feature.getGeometryName()) continue
    const row = table.insertRow()
    const alias = `${fieldAliases[name] ?? name}:`
    const isInline = fieldLabels[name] === 'inline label'
    if (isInline) row.append(createElement('th', alias))
    const cell = row.insertCell()
    if (!isInline) cell.colSpan = 2
    if (fieldLabels[name] === 'header label') cell.append(createElement('strong', alias), createElement('br'))
    if (value === null) continue
    if (fieldImages[name] === 'Photo') cell.append(createPhoto(String(value)))
    else cell.append(...linkUrls(String(value)))
  }
  return table
}

function createElement(tag: string, text = ''): HTMLElement {
  return Object.assign(document.createElement(tag), { textContent: text })
}

function createPhoto(value: string): HTMLImageElement {
  const name = value.replace(/[\\/:]/g, '_').trim()
  return Object.assign(new Image(), { src: `images/${encodeURIComponent(name)}`, alt: '' })
}

/** The text, with links in place of its URLs. */
function linkUrls(text: string): (string | HTMLElement)[] {
  return text.split(/(https?:\/\/[^\s<>"]*[^\s<>"'.,;:!?)\]])/i).map((part, i) => {
    if (i % 2 === 0) return part
    return Object.assign(createElement('a', part), {
      href: part,
      target: '_blank',
      rel: 'noopener noreferrer',
    })
  })
}
