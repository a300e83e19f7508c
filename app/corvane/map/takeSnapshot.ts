import type CorvaneMap from '../map'

/** Copies what the map shows right now to a single canvas, or only what some of its elements show. */
export default function takeSnapshot(
  { engineMap, layers }: Pick<CorvaneMap, 'engineMap' | 'layers'>,
  nodes?: (Element | null)[],
): HTMLCanvasElement {
  const ratio = engineMap.getPixelRatio()
  const viewport = engineMap.getViewport()!
  const viewportBox = viewport.getBoundingClientRect()
  const snapshot = document.createElement('canvas')
  snapshot.width = viewportBox.width * ratio
  snapshot.height = viewportBox.height * ratio
  const context = snapshot.getContext('2d')!
  context.scale(ratio, ratio)
  for (const canvas of (nodes ?? [viewport]).flatMap((node) => [
    ...(node?.querySelectorAll('canvas') ?? []),
  ])) {
    const { left, top, width, height } = canvas.getBoundingClientRect()
    if (!canvas.width || !canvas.height || !width || !height) continue
    // Swipe shows only a part of some layers.
    const clip = layers.find(
      (layer) => layer.clip && layer._getNodes().some((node) => node.contains(canvas)),
    )?.clip
    context.save()
    if (clip) {
      context.beginPath()
      context.rect(clip.x, clip.y, clip.width, clip.height)
      context.clip()
    }
    context.globalAlpha = opacityOf(canvas, viewport)
    context.drawImage(canvas, left - viewportBox.left, top - viewportBox.top, width, height)
    context.restore()
  }
  return snapshot
}

/** The opacity of an element combined with that of all elements around it. */
function opacityOf(element: HTMLElement, ancestor: HTMLElement): number {
  let opacity = 1
  for (let node: HTMLElement | null = element; node && node !== ancestor; node = node.parentElement)
    opacity *= Number(node.style.opacity || 1)
  return opacity
}
