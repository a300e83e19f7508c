let context: CanvasRenderingContext2D | null = null

/** A canvas that only measures. */
export function scratch(): CanvasRenderingContext2D {
  context ??= document.createElement('canvas').getContext('2d')!
  return context
}
