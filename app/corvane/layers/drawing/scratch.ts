let context: CanvasRenderingContext2D | null = null

/** A canvas for measuring, which is never shown. */
export function getScratchContext(): CanvasRenderingContext2D {
  context ??= document.createElement('canvas').getContext('2d')!
  return context
}
