import type { EngineOptions } from './engine'

/** The room for a drawing, in pixels, and its letters. */
export interface Room {
  width: number
  height: number
  fontFamily: string
  /** How wide a text is. */
  measure: (text: string) => number
}

// The drawing takes the colours of the page around it, also when they change.
export const colors = {
  text: 'currentcolor',
  quiet: 'var(--kesto-text-quiet)',
  faint: 'var(--kesto-border)',
  strong: 'var(--kesto-border-strong)',
  ground: 'var(--kesto-background)',
}

export const fontSize = 12
/** Left to the engine it follows a letter that many fonts lack. */
export const lineHeight = 15

export function sharedOptions({ fontFamily }: Room): EngineOptions {
  // A drawing that grows while its room changes would stop half-way.
  return { animation: false, textStyle: { fontFamily, fontSize } }
}

export function shorten(name: string, longest: number): string {
  return name.length > longest ? `${name.slice(0, longest)}...` : name
}
