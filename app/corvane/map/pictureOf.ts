import type CorvaneMap from '../map'

/** Copies what the map shows right now to a single canvas, or only what some of its elements show. */
export default function pictureOf(
  { engineMap }: Pick<CorvaneMap, 'engineMap'>,
  nodes?: (Element | null)[],
): HTMLCanvasElement {
  const ratio = engineMap.getPixelRatio()
  const viewport = engineMap.getViewport()!
  const view = viewport.getBoundingClientRect()
  const picture = document.createElement('canvas')
  picture.width = view.width * ratio
  picture.height = view.height * ratio
  const context = picture.getContext('2d')!
  context.scale(ratio, ratio)
  for (const canvas of (nodes ?? [viewport]).flatMap((node) => [
    ...(node?.querySelectorAll('canvas') ?? []),
  ])) {
    const { left, top, width, height } = canvas.getBoundingClientRect()
    if (!canvas.width || !canvas.height || !width || !height) continue
    context.globalAlpha = opacityOf(canvas, viewport)
    context.drawImage(canvas, left - view.left, top - view.top, width, height)
  }
  return picture
}

/** The opacity of an element combined with that of all elements around it. */
function opacityOf(element: HTMLElement, end: HTMLElement): number {
  let opacity = 1
  for (let node: HTMLElement | null = element; node && node !== end; node = node.parentElement)
    opacity *= Number(node.style.opacity || 1)
  return opacity
}
