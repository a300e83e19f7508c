import { cdp } from 'vitest/browser'

/** Sends real input through the debugging protocol. Positions are on the page around the test's frame. */
interface Input {
  send(method: string, parameters: object): Promise<unknown>
}
type Pixel = [x: number, y: number]

// The first message opens the connection. Others that are sent in the meantime would arrive out of order.
await (cdp() as Input).send('Input.setIgnoreInputEvents', { ignore: false })

function toPagePoint(element: Element, [x, y]: Pixel): { x: number; y: number } {
  const frame = window.frameElement!.getBoundingClientRect()
  const box = element.getBoundingClientRect()
  const scale = frame.width / innerWidth
  return { x: frame.x + (box.x + x) * scale, y: frame.y + (box.y + y) * scale }
}

/** A mouse or a pen whose positions are in pixels from the element's top left corner. */
export function mouseOn(element: Element, pointerType: 'mouse' | 'pen' = 'mouse') {
  let mousePosition: Pixel = [0, 0]
  const send = (type: string, options: object = {}) =>
    (cdp() as Input).send('Input.dispatchMouseEvent', {
      type: `mouse${type}`,
      pointerType,
      ...toPagePoint(element, mousePosition),
      button: 'left',
      clickCount: 1,
      ...options,
    })
  const mouse = {
    async move(...positions: Pixel[]) {
      for (mousePosition of positions) await send('Moved', { button: 'none', buttons: mouse.isDown ? 1 : 0 })
    },
    isDown: false,
    async press() {
      mouse.isDown = true
      await send('Pressed')
    },
    async release() {
      mouse.isDown = false
      await send('Released')
    },
    /** Sends everything at once, so that two clicks at one position are a double click even on a busy machine. */
    async click(...positions: Pixel[]) {
      await Promise.all(
        positions.flatMap((position) => [mouse.move(position), mouse.press(), mouse.release()]),
      )
    },
    async drag(start: Pixel, ...positions: Pixel[]) {
      await mouse.move(start)
      await mouse.press()
      await mouse.move(...positions)
      await mouse.release()
    },
  }
  return mouse
}

/**
 * Touches the first position, moves a finger over the others, and lifts it. Everything is sent at once, so that two
 * taps in one `Promise.all` are a double tap even on a busy machine.
 */
export async function touch(element: Element, ...positions: Pixel[]): Promise<void> {
  const send = (type: string, ...touchPoints: object[]) =>
    (cdp() as Input).send('Input.dispatchTouchEvent', { type: `touch${type}`, touchPoints })
  await Promise.all([
    ...positions.map((position, index) => send(index ? 'Move' : 'Start', toPagePoint(element, position))),
    send('End'),
  ])
}
