import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import { getRandomString } from './texts'

/**
 * The nearest element that passes the test, from this one up. `limit` is the number of levels to go up, or the last
 * element to check.
 */
export function getAncestorDom(
  element: HTMLElement,
  test: (element: HTMLElement) => boolean,
  limit: number | HTMLElement = Number.POSITIVE_INFINITY,
): HTMLElement | null {
  let level = 0
  for (let node: HTMLElement | null = element; node; node = node.parentElement, level++) {
    if (typeof limit === 'number' && level > limit) return null
    if (test(node)) return node
    if (node === limit) return null
  }
  return null
}

const doubleClickTime = 250

/**
 * Holds back single clicks until it is clear that no second one follows, so that a double click isn't also two clicks.
 */
export function bindClickAndDblclickEvents(
  element: HTMLElement,
  onClick: (event: MouseEvent) => void,
  onDoubleClick: (event: MouseEvent) => void,
): Handle {
  let timer: ReturnType<typeof setTimeout> | undefined
  return handles(
    listen(element, 'click', (event) => {
      clearTimeout(timer)
      if (event.detail > 1) return
      timer = setTimeout(() => onClick(event), doubleClickTime)
    }),
    listen(element, 'dblclick', (event) => {
      clearTimeout(timer)
      onDoubleClick(event)
    }),
    { remove: () => clearTimeout(timer) },
  )
}

export function isScrollToBottom(container: HTMLElement): boolean {
  return container.scrollTop + container.clientHeight >= container.scrollHeight - 1
}

/** Makes a click on the label select the button or check box. */
export function combineRadioCheckBoxWithLabel(input: HTMLElement, label: HTMLElement): void {
  const isChoice =
    input instanceof HTMLInputElement && ['radio', 'checkbox'].includes(input.type.toLowerCase())
  if (!isChoice || !(label instanceof HTMLLabelElement)) return
  input.id ||= `input_${getRandomString()}`
  label.htmlFor = input.id
  label.style.cursor = 'pointer'
}

/** Centers an element's content vertically. */
export function setVerticalCenter(element: HTMLElement): void {
  element.classList.add('kesto-vertical-center')
}

/** The outermost window around the page that can be accessed. */
export function getAncestorWindow(): Window {
  let ancestor: Window = window
  try {
    while (ancestor.parent !== ancestor && ancestor.parent.location.href) ancestor = ancestor.parent
  } catch {
    // A window of another origin can't be accessed.
  }
  return ancestor
}

let lastMeasurement: Promise<unknown> = Promise.resolve()

/** Measures an image in pixels. Images are measured one after the other, out of sight. */
export function getImagesSize(url: string): Promise<[number, number]> {
  if (!/^https?:/i.test(url ?? '')) return Promise.reject()
  const size = lastMeasurement.then(() => measure(url))
  lastMeasurement = size.catch(() => {})
  return size
}

function measure(url: string): Promise<[number, number]> {
  const id = '__test-image-size'
  // Use a new element for each URL, so that a late response for an earlier one isn't taken for this one's.
  document.getElementById(id)?.remove()
  const image = Object.assign(new Image(), { id })
  Object.assign(image.style, { position: 'absolute', left: '-9999px', top: '-9999px' })
  document.body.append(image)
  return new Promise((resolve, reject) => {
    const timer = setTimeout(reject, 5000)
    image.addEventListener('error', () => {
      clearTimeout(timer)
      reject()
    })
    image.addEventListener('load', () => {
      clearTimeout(timer)
      const { offsetWidth: width, offsetHeight: height } = image
      if (!width || !height || (width === 1 && height === 1)) reject()
      else resolve([width, height])
    })
    image.src = url
  })
}
