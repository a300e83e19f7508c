declare const isMarkup: unique symbol

/**
 * Markup that is safe to insert into the page. Functions that insert markup require this type, so that no name, title,
 * or error from outside gets there unchecked. `escapeHTML` creates it from text, `sanitizeHTML` from markup.
 */
export type Markup = string & { readonly [isMarkup]: true }

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** Escapes text for use in markup and in quoted attributes. */
export function escapeHTML(text: unknown): Markup {
  return String(text ?? '').replace(/[&<>"']/g, (character) => entities[character]!) as Markup
}

/**
 * Escapes a value for position `at` in an author's markup. That may be in an attribute without quotes, where a space
 * would start the next attribute.
 */
export function escapeWithin(value: unknown, markup: string, at: number): string {
  const text = escapeHTML(value)
  if (!markup.slice(0, at).includes('<')) return text
  return text.replace(/[\t\n\f\r =]/g, (character) => `&#${character.charCodeAt(0)};`)
}

/**
 * Replaces `${name}` and `${path.to.name}` with values from a record. They are escaped, so that text never becomes
 * markup. Missing values become empty text.
 */
export function fillTemplate(template: string, record: object): string {
  return template.replace(/\$\{\s*([\w.$-]+)\s*\}/g, (_, path: string) => {
    let value: unknown = record
    for (const key of path.split('.')) value = (value as Record<string, unknown> | null | undefined)?.[key]
    return escapeHTML(value)
  })
}

/** The last templates parsed. Lists and tables create thousands of controls from the same few. */
const cache = new Map<string, HTMLElement>()
const cacheLimit = 16

/** Creates an element from markup. If the markup has no single root element, a `div` is put around it. */
export function toElement(markup: string): HTMLElement {
  let root = cache.get(markup)
  if (!root) {
    root = parse(markup)
    if (cache.size >= cacheLimit) cache.delete(cache.keys().next().value!)
    cache.set(markup, root)
  }
  return document.importNode(root, true)
}

function parse(markup: string): HTMLElement {
  const { content } = Object.assign(document.createElement('template'), { innerHTML: markup })
  const [root, ...others] = [...content.childNodes].filter(isVisible)
  if (root instanceof HTMLElement && !others.length) return root
  const wrapper = document.createElement('div')
  wrapper.append(content)
  return wrapper
}

function isVisible(node: Node): boolean {
  return node instanceof Element || (node instanceof Text && !!node.data.trim())
}
