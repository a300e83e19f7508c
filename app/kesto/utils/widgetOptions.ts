import type Control from 'toolkit/Control'

/** Options that all of the framework's controls accept. */
export interface WidgetOptions {
  id?: string
  class?: string
  /** CSS text, or the properties by name. */
  style?: string | Partial<Record<string, string>>
}

export function applyWidgetOptions(
  { domNode }: Control,
  { id, class: className, style }: WidgetOptions,
): void {
  if (id) domNode.id = id
  if (className) domNode.className += ` ${className}`
  if (typeof style === 'string') domNode.style.cssText += style
  else if (style) Object.assign(domNode.style, style)
}
