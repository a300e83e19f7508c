declare const isMarkup: unique symbol

/**
 * Markup that may stand in the page. Whoever shows some asks for this type, so that no name, title or error gets there
 * as a stranger wrote it: `escapeHTML` makes it of a text, `sanitizeHTML` of what an author wrote as markup.
 */
export type Markup = string & { readonly [isMarkup]: true }

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** Text as it may stand in markup and in a quoted attribute. */
export function escapeHTML(text: unknown): Markup {
  return String(text ?? '').replace(/[&<>"']/g, (character) => entities[character]!) as Markup
}

/**
 * A value for a place in what an author wrote as markup. There it may stand in a tag without quotes around it, where a
 * blank would begin the next attribute.
 */
export function escapeWithin(value: unknown, markup: string, at: number): string {
  const text = escapeHTML(value)
  if (!markup.slice(0, at).includes('<')) return text
  return text.replace(/[\t\n\f\r =]/g, (character) => `&#${character.charCodeAt(0)};`)
}

/**
 * Fills `${name}` and `${path.to.name}` from a record, escaped, so that a text can never become markup.
 * A name that the record doesn't have gives the empty text.
 */
export function fillTemplate(template: string, record: object): string {
  return template.replace(/\$\{\s*([\w.$-]+)\s*\}/g, (_, path: string) => {
    let value: unknown = record
    for (const key of path.split('.')) value = (value as Record<string, unknown> | null | undefined)?.[key]
    return escapeHTML(value)
  })
}

/** The last ones read: lists and tables make thousands of the same few controls in turn. */
const known = new Map<string, HTMLElement>()
const knownAtMost = 16

/** The root element of a piece of markup; what has none gets one around it. */
export function toElement(markup: string): HTMLElement {
  let root = known.get(markup)
  if (!root) {
    root = parse(markup)
    if (known.size >= knownAtMost) known.delete(known.keys().next().value!)
    known.set(markup, root)
  }
  return document.importNode(root, true)
}

function parse(markup: string): HTMLElement {
  const { content } = Object.assign(document.createElement('template'), { innerHTML: markup })
  const [root, ...others] = [...content.childNodes].filter(isSeen)
  if (root instanceof HTMLElement && !others.length) return root
  const around = document.createElement('div')
  around.append(content)
  return around
}

function isSeen(node: Node): boolean {
  return node instanceof Element || (node instanceof Text && !!node.data.trim())
}
