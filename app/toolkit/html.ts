import createPurifier, { type Config, type DOMPurify } from 'dompurify'
import parseUrl from './parseUrl'
import { escapeHTML, type Markup } from './template'

/** What pages in frames may do, such as play videos in full screen. They can't access this page or its data. */
const frameRights = 'allow-scripts allow-popups allow-forms allow-presentation'
const frameFeatures = 'fullscreen; encrypted-media; picture-in-picture'

/** Markup from others can't contain input fields, or buttons that operate other parts of the page. */
const defaultConfig = {
  ADD_ATTR: ['target'],
  FORBID_TAGS: ['style', 'form', 'input', 'textarea', 'select'],
  FORBID_ATTR: ['for', 'popover', 'popovertarget', 'popovertargetaction', 'command', 'commandfor'],
}

let purifier: DOMPurify | undefined

function purify(text: string, config: Config): string {
  // Most texts have no markup, and the page starts faster without creating a purifier.
  if (!/[<>&]/.test(text)) return text
  purifier ??= makePurifier()
  return purifier.sanitize(text, config)
}

function makePurifier(): DOMPurify {
  const instance = createPurifier(window)
  instance.addHook('afterSanitizeAttributes', secureLink)
  instance.addHook('uponSanitizeElement', secureFrame)
  // Keep images from an archive, which have blob URLs.
  instance.addHook('uponSanitizeAttribute', ({ tagName }, attribute) => {
    const { attrName, attrValue } = attribute
    if (tagName === 'IMG' && attrName === 'src' && attrValue.startsWith('blob:'))
      attribute.forceKeepAttr = true
  })
  return instance
}

/**
 * Links open in a new tab, which can't access the application. Links within the text stay on the page, and those for
 * mail or phone don't open one.
 */
function secureLink(node: Element): void {
  const url = node.getAttribute('href') ?? node.getAttribute('xlink:href')
  if (url === null) return
  // In some browsers, MathML elements can be links, but don't support `target`.
  if (node instanceof MathMLElement) for (const name of ['href', 'xlink:href']) node.removeAttribute(name)
  else if (!['a', 'area'].includes(node.localName)) return
  else if (/^\s*(#|(mailto|tel|sms|callto):)/i.test(url)) node.removeAttribute('target')
  else {
    node.setAttribute('target', '_blank')
    node.setAttribute('rel', 'noopener noreferrer')
  }
}

function secureFrame(node: Node): void {
  if (!(node instanceof Element) || node.tagName !== 'IFRAME') return
  const source = node.getAttribute('src')
  const url = source ? parseUrl(source) : null
  if (!url || !/^https?:$/.test(url.protocol)) {
    node.remove()
    return
  }
  // With `allow-same-origin`, a framed page from our own server could remove its sandbox.
  const isSameOrigin = url.origin === location.origin
  node.setAttribute('sandbox', isSameOrigin ? frameRights : `${frameRights} allow-same-origin`)
  node.setAttribute('allow', frameFeatures)
  node.setAttribute('loading', 'lazy')
}

/** Removes scripts, event handlers, and forms from markup. Use `showMarkup` to insert the result into the page. */
export function sanitizeHTML(text: unknown): Markup {
  if (text == null || text === '') return '' as Markup
  return purify(String(text), defaultConfig) as Markup
}

/** Markup for an author's label. If the author kept the default, it is the plain name, which is escaped as text. */
export function sanitizeLabel(label: string | undefined, name: string | undefined): Markup {
  return label === name ? escapeHTML(name) : sanitizeHTML(label)
}

/** Like `sanitizeHTML`, but keeps frames with limited rights, such as videos and maps from other sites. */
export function sanitizePage(text: unknown): string {
  if (text == null || text === '') return ''
  return purify(String(text), {
    ...defaultConfig,
    ADD_TAGS: ['iframe'],
    ADD_ATTR: ['target', 'sandbox', 'allow', 'allowfullscreen', 'frameborder'],
  })
}

/** Returns the text without markup. */
export function stripHTML(text: unknown): string {
  if (text == null) return ''
  return new DOMParser().parseFromString(String(text), 'text/html').body.textContent ?? ''
}
