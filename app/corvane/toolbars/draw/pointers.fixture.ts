import { cdp } from 'vitest/browser'

/** The browser's own input, of which the test page is a frame. */
interface Input {
  send(method: string, parameters: object): Promise<unknown>
}
type Pixel = [x: number, y: number]

// The first message opens the line to the browser; others sent meanwhile would overtake each other.
await (cdp() as Input).send('Input.setIgnoreInputEvents', { ignore: false })

function onPage(element: Element, [x, y]: Pixel): { x: number; y: number } {
  const frame = window.frameElement!.getBoundingClientRect()
  const box = element.getBoundingClientRect()
  const scale = frame.width / innerWidth
  return { x: frame.x + (box.x + x) * scale, y: frame.y + (box.y + y) * scale }
}

/** A mouse over an element, in pixels from its corner. */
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
    /** All at once, so that two clicks at one place are a double click on a busy machine, too. */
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
 * One finger: goes down at the first place, over the others, and up again. All of it is sent at once, so that two
 * taps in one `Promise.all` are a double tap on a busy machine, too.
 */
export async function touch(element: Element, ...places: Pixel[]): Promise<void> {
  const send = (type: string, ...touchPoints: object[]) =>
    (cdp() as Input).send('Input.dispatchTouchEvent', { type: `touch${type}`, touchPoints })
  await Promise.all([
    ...places.map((place, index) => send(index ? 'Move' : 'Start', onPage(element, place))),
    send('End'),
  ])
}
