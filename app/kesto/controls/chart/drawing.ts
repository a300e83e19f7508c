import type { EngineOptions } from './engine'

/** The size of a drawing in pixels, and its font. */
export interface DrawingArea {
  width: number
  height: number
  fontFamily: string
  /** Returns the width of a text in pixels. */
  measureText: (text: string) => number
}

// The colors of the page. As CSS values, they also follow later changes.
export const colors = {
  text: 'currentcolor',
  quiet: 'var(--kesto-text-quiet)',
  faint: 'var(--kesto-border)',
  strong: 'var(--kesto-border-strong)',
  background: 'var(--kesto-background)',
}

export const fontSize = 12
/** In pixels. By default, the drawing library would derive it from a character that many fonts lack. */
export const lineHeight = 15

export function sharedOptions({ fontFamily }: DrawingArea): EngineOptions {
  // If the chart is resized during an animation, the animation stops halfway.
  return { animation: false, textStyle: { fontFamily, fontSize } }
}

export function shorten(name: string, maxLength: number): string {
  return name.length > maxLength ? `${name.slice(0, maxLength)}...` : name
}
