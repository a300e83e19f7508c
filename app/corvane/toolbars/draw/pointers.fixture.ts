import { cdp } from 'vitest/browser'

/** Sends real input through the browser, in which the test page is a frame. */
interface Input {
  send(method: string, parameters: object): Promise<unknown>
}
type Pixel = [x: number, y: number]

// The first message opens the connection. Others that are sent in the meantime would arrive out of order.
await (cdp() as Input).send('Input.setIgnoreInputEvents', { ignore: false })

function onPage(element: Element, [x, y]: Pixel): { x: number; y: number } {
  const frame = window.frameElement!.getBoundingClientRect()
  const box = element.getBoundingClientRect()
  const scale = frame.width / innerWidth
  return { x: frame.x + (box.x + x) * scale, y: frame.y + (box.y + y) * scale }
}

/** A mouse whose positions are in pixels from the element's top left corner. */
export function mouseOn(element: Element) {
  let at: Pixel = [0, 0]
  const send = (type: string, more: object = {}) =>
    (cdp() as Input).send('Input.dispatchMouseEvent', {
      type: `mouse${type}`,
      ...onPage(element, at),
      button: 'left',
      clickCount: 1,
      ...more,
    })
  const mouse = {
    async move(...places: Pixel[]) {
      for (at of places) await send('Moved', { button: 'none', buttons: mouse.isDown ? 1 : 0 })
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
    async click(...places: Pixel[]) {
      await Promise.all(places.flatMap((place) => [mouse.move(place), mouse.press(), mouse.release()]))
    },
    async drag(start: Pixel, ...places: Pixel[]) {
      await mouse.move(start)
      await mouse.press()
      await mouse.move(...places)
      await mouse.release()
    },
  }
  return mouse
}

/**
 * Touches the first position, moves a finger over the others, and lifts it. Everything is sent at once, so that two
 * taps in one `Promise.all` are a double tap even on a busy machine.
 */
export async function touch(element: Element, ...places: Pixel[]): Promise<void> {
  const send = (type: string, ...touchPoints: object[]) =>
    (cdp() as Input).send('Input.dispatchTouchEvent', { type: `touch${type}`, touchPoints })
  await Promise.all([
    ...places.map((place, index) => send(index ? 'Move' : 'Start', onPage(element, place))),
    send('End'),
  ])
}
