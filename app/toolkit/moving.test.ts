import { afterEach, expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { fadeIn, fadeOut, slide } from './fade'
import Mover from './Mover'
import ResizeHandle from './ResizeHandle'
import topic from './topic'

let node: HTMLElement

function makeBox(style: string, inner = ''): HTMLElement {
  document.body.style.margin = '0'
  node = document.createElement('div')
  node.style.cssText = `position: absolute; ${style}`
  node.innerHTML = inner
  document.body.append(node)
  return node
}

afterEach(() => {
  node.remove()
  vi.restoreAllMocks()
})

const drag = (from: Element, x: number, y: number) =>
  userEvent.dragAndDrop(from, document.body, {
    sourcePosition: { x: 5, y: 5 },
    targetPosition: { x, y },
    steps: 4,
  })

it('a handle moves an element within its bounds, without resizing it', async () => {
  document.body.style.height = '600px'
  makeBox('right: 20px; left: 100px; top: 50px; height: 80px', '<h2>Title</h2><button>Close</button>')
  const width = node.offsetWidth
  const handle = node.querySelector('h2')!
  handle.style.margin = '0'
  const mover = new Mover(node, { handle, within: () => ({ l: 0, t: 40, w: width + 60, h: 400 }) })
  const log: string[] = []
  for (const type of ['first-move', 'move', 'move-stop'] as const)
    mover.on(type, () => log.at(-1) !== type && log.push(type))
  const start = topic.subscribe('/dnd/move/start', (startedMover) =>
    log.push(startedMover.node === node ? 'topic' : 'other'),
  )

  await drag(handle, 125, 155)
  expect([node.offsetLeft, node.offsetTop, node.offsetWidth]).toEqual([60, 150, width])
  expect(log).toEqual(['topic', 'first-move', 'move', 'move-stop'])
  await drag(handle, 1, 1)
  expect([node.offsetLeft, node.offsetTop]).toEqual([0, 40])

  log.length = 0
  await userEvent.click(handle)
  await drag(node.querySelector('button')!, 300, 300)
  mover.destroy()
  await drag(handle, 300, 300)
  expect(log).toEqual([])
  expect([node.offsetLeft, node.offsetTop]).toEqual([0, 40])
  start.remove()
})

it.each([
  ['ltr', 'left: 100px', 1],
  ['rtl', 'left: 400px', -1],
])(
  'the corner resizes an element by pointer and by keyboard on %s pages',
  async (direction, position, sign) => {
    makeBox(`${position}; top: 50px; width: 200px; height: 100px; direction: ${direction}`)
    const sizes: object[] = []
    const onResize = (size: object) => sizes.push(size)
    const handle = new ResizeHandle({ target: node, minWidth: 150, minHeight: 60, onResize })
    const corner = handle.domNode
    corner.style.cssText =
      'position: absolute; inset-inline-end: 0; bottom: 0; width: 10px; height: 10px; padding: 0; border: 0'
    const from = corner.getBoundingClientRect()
    const edge = sign > 0 ? from.right : from.left
    const [x, y] = [edge + sign * 40, from.bottom + 30]
    await drag(corner, x, y)
    await drag(corner, edge - sign * 190, 55)
    corner.focus()
    await userEvent.keyboard(sign > 0 ? '{ArrowRight}' : '{ArrowLeft}')
    expect(sizes).toEqual([
      { w: 245, h: 135 },
      { w: 150, h: 60 },
      { w: 220, h: 100 },
    ])
    handle.destroy()
    expect(document.querySelector('.toolkit-resize-outline')).toBeNull()
  },
)

it('fades to the end, and continues from where a canceled fade stopped', async () => {
  makeBox('width: 10px; height: 10px; opacity: 0')
  const opacity = () => Number(getComputedStyle(node).opacity)
  const opening = fadeIn(node, 150)
  expect(opacity()).toBeLessThan(0.5)
  expect(await opening.finished).toBe(true)
  expect(opacity()).toBe(1)

  const closing = fadeOut(node, 1000)
  await new Promise((resolve) => setTimeout(resolve, 400))
  closing.cancel()
  expect(await closing.finished).toBe(false)
  const half = opacity()
  expect(half).toBeGreaterThan(0.1)
  expect(half).toBeLessThan(0.9)
  const reopening = fadeIn(node, 50)
  expect(opacity()).toBeCloseTo(half, 1)
  await reopening.finished
  expect(opacity()).toBe(1)
})

it('skips animations without a duration, and all if the user prefers reduced motion', () => {
  makeBox('top: 5px')
  fadeOut(node, 0)
  expect(getComputedStyle(node).opacity).toBe('0')
  vi.spyOn(window, 'matchMedia').mockReturnValue({ matches: true } as MediaQueryList)
  slide(node, { top: 70 }, 1000)
  expect(node.offsetTop).toBe(70)
})
