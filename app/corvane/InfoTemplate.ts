import { escapeHTML, escapeWithin } from 'toolkit/template'
import type Graphic from './graphic'
import type { Attributes } from './graphic'

/** Markup or an element, or a promise if it takes time to create. */
export type Content = string | HTMLElement | Promise<string | HTMLElement>
export type TemplatePart = string | HTMLElement | ((graphic: Graphic) => Content)

export interface InfoTemplateJSON {
  title?: TemplatePart
  content?: TemplatePart
}

/** The title and content of a pop-up. `${FIELD}` stands for an attribute, and `${*}` for all of them. */
export default class InfoTemplate {
  readonly declaredClass: string = 'corvane.InfoTemplate'
  title: TemplatePart
  content: TemplatePart

  constructor(title: TemplatePart | InfoTemplateJSON = '${*}', content: TemplatePart = '${*}') {
    const json = typeof title === 'object' && !(title instanceof HTMLElement) ? title : { title, content }
    this.title = json.title ?? '${*}'
    this.content = json.content ?? '${*}'
  }

  setTitle(title: TemplatePart): this {
    this.title = title
    return this
  }

  setContent(content: TemplatePart): this {
    this.content = content
    return this
  }

  getTitle(graphic: Graphic): Content {
    return fill(this.title, graphic)
  }

  getContent(graphic: Graphic): Content {
    return fill(this.content, graphic)
  }

  toJson(): InfoTemplateJSON {
    return { title: this.title, content: this.content }
  }
}

function fill(part: TemplatePart, graphic: Graphic): Content {
  if (typeof part === 'function') return part(graphic)
  return typeof part === 'string' ? fillAttributes(part, graphic) : part
}

/** Escapes the values, so that the data of a feature can't become markup. */
function fillAttributes(text: string, { attributes, markup }: Graphic): string {
  return text.replace(/\$\{([^}]+)\}/g, (_, placeholder: string, offset: number) => {
    const name = placeholder.trim()
    if (name === '*') return listAttributes(attributes)
    return markup?.includes(name) ? String(attributes[name]) : escapeWithin(attributes[name], text, offset)
  })
}

function listAttributes(attributes: Attributes): string {
  return Object.entries(attributes)
    .map(([name, value]) => `${escapeHTML(name)} = ${escapeHTML(value)}<br>`)
    .join('')
}
