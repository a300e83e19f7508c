import createPurifier from 'dompurify'

const purifier = createPurifier(window)

// A link of a configuration or a service opens beside the application and gets no hold on it.
purifier.addHook('afterSanitizeAttributes', (node) => {
  if (node.tagName === 'A' && node.hasAttribute('target')) node.setAttribute('rel', 'noopener noreferrer')
})

/** Markup that is safe to put into the page: no scripts, no handlers, no forms of its own. */
export function sanitizeHTML(text: unknown): string {
  if (text == null || text === '') return ''
  return purifier.sanitize(String(text), { ADD_ATTR: ['target'], FORBID_TAGS: ['style', 'form'] })
}

/** The text alone. */
export function stripHTML(text: unknown): string {
  if (text == null) return ''
  return new DOMParser().parseFromString(String(text), 'text/html').body.textContent ?? ''
}
