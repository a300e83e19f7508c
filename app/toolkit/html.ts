import createPurifier, { type Config, type DOMPurify } from 'dompurify'
import absolute from './absolute'
import { escapeHTML, type Markup } from './template'

/** What a page in a frame may do: play, and show itself in full. It reaches neither this page nor its data. */
const frameRights = 'allow-scripts allow-popups allow-forms allow-presentation'
const frameFeatures = 'fullscreen; encrypted-media; picture-in-picture'

/** Nobody types into what a stranger wrote, and nothing in it opens or presses what lies elsewhere. */
const usual = {
  ADD_ATTR: ['target'],
  FORBID_TAGS: ['style', 'form', 'input', 'textarea', 'select'],
  FORBID_ATTR: ['for', 'popover', 'popovertarget', 'popovertargetaction', 'command', 'commandfor'],
}

let purifier: DOMPurify | undefined

function purify(text: string, config: Config): string {
  // Most texts have no markup, and the page starts sooner without a purifier.
  if (!/[<>&]/.test(text)) return text
  purifier ??= makePurifier()
  return purifier.sanitize(text, config)
}

function makePurifier(): DOMPurify {
  const made = createPurifier(window)
  made.addHook('afterSanitizeAttributes', secureLink)
  made.addHook('uponSanitizeElement', secureFrame)
  // Pictures that came in an archive.
  made.addHook('uponSanitizeAttribute', ({ tagName }, attribute) => {
    const { attrName, attrValue } = attribute
    if (tagName === 'IMG' && attrName === 'src' && attrValue.startsWith('blob:'))
      attribute.forceKeepAttr = true
  })
  return made
}

/**
 * A link never replaces the application: the page opens beside it, and gets no hold on it. One to a place in the text
 * stays here, and a mailbox or a telephone is no page.
 */
function secureLink(node: Element): void {
  const address = node.getAttribute('href') ?? node.getAttribute('xlink:href')
  if (address === null) return
  // In some browsers a formula may be a link, but can't say where it opens.
  if (node instanceof MathMLElement) for (const name of ['href', 'xlink:href']) node.removeAttribute(name)
  else if (!['a', 'area'].includes(node.localName)) return
  else if (/^\s*(#|(mailto|tel|sms|callto):)/i.test(address)) node.removeAttribute('target')
  else {
    node.setAttribute('target', '_blank')
    node.setAttribute('rel', 'noopener noreferrer')
  }
}

function secureFrame(node: Node): void {
  if (!(node instanceof Element) || node.tagName !== 'IFRAME') return
  const source = node.getAttribute('src')
  const url = source ? absolute(source) : null
  if (!url || !/^https?:$/.test(url.protocol)) {
    node.remove()
    return
  }
  // With its own origin's rights, a frame of ours could take its own fetters off.
  const isOurs = url.origin === location.origin
  node.setAttribute('sandbox', isOurs ? frameRights : `${frameRights} allow-same-origin`)
  node.setAttribute('allow', frameFeatures)
  node.setAttribute('loading', 'lazy')
}

/** Markup without scripts, handlers and forms; `showMarkup` puts it into the page. */
export function sanitizeHTML(text: unknown): Markup {
  if (text == null || text === '') return '' as Markup
  return purify(String(text), usual) as Markup
}

/** What an author calls something: where they left it at the name that it has already, that is plain text. */
export function sanitizeLabel(label: string | undefined, name: string | undefined): Markup {
  return label === name ? escapeHTML(name) : sanitizeHTML(label)
}

/** The same for whole pages that an author wrote: videos and maps of other sites stay, in a frame with few rights. */
export function sanitizePage(text: unknown): string {
  if (text == null || text === '') return ''
  return purify(String(text), {
    ...usual,
    ADD_TAGS: ['iframe'],
    ADD_ATTR: ['target', 'sandbox', 'allow', 'allowfullscreen', 'frameborder'],
  })
}

/** The text alone. */
export function stripHTML(text: unknown): string {
  if (text == null) return ''
  return new DOMParser().parseFromString(String(text), 'text/html').body.textContent ?? ''
}
