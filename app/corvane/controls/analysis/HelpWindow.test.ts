/*
 * Checks where the help window is placed, and which help page a link opens in various languages.
 * The placement cases call `findHelpPosition` with plain numbers. The language cases click a real
 * link in the document, with `fetch` replaced, and follow the popup until it has been closed
 * again.
 */
import { locale } from 'toolkit/i18n'
import { afterEach, expect, test, vi } from 'vitest'
import findHelpPosition from './shared/findHelpPosition'
import utils from './utils'

// The locale, the document's body and the spy on `fetch` are shared by all cases, so each of them
// has to leave these as it found them.
afterEach(() => {
  vi.restoreAllMocks()
  locale.current = 'en'
  document.body.replaceChildren()
})

const size = { width: 400, height: 520 }
const page = { width: 1366, height: 768 }

// The first case puts the window 40 pixels right of the click and 10 below it: 300 + 40 = 340 and
// 100 + 10 = 110. Near an edge 8 pixels stay free, so the top is 768 - 520 - 8 = 240, and the left
// is 1366 - 400 - 8 = 958.
test.each([
  ['next to the click', { x: 300, y: 100 }, false, { left: 0, right: 360 }, { left: 340, top: 110 }],
  [
    'to the left of a panel on the right',
    { x: 1200, y: 100 },
    false,
    { left: 1006, right: 1366 },
    { left: 556, top: 110 },
  ],
  [
    'to the right of a panel in right-to-left languages',
    { x: 300, y: 100 },
    true,
    { left: 0, right: 360 },
    { left: 400, top: 110 },
  ],
  ['above the bottom edge of the page', { x: 300, y: 700 }, false, null, { left: 340, top: 240 }],
  ['inside the right edge of the page', { x: 1300, y: 5 }, false, null, { left: 958, top: 15 }],
])('help opens %s', (_, click, isRightToLeft, panel, position) => {
  expect(findHelpPosition(click, size, page, isRightToLeft, panel)).toEqual(position)
})

test.each([
  ['en', true, '/help/CreateBuffers.html#distances-PortalOnly'],
  ['pt-br', true, '/help/pt-BR/CreateBuffers.html#distances-PortalOnly'],
  ['nb', true, '/help/no/CreateBuffers.html#distances-PortalOnly'],
  ['pt-br', false, '/help/CreateBuffers.html#distances-PortalOnly'],
  ['he-il', true, '/help/he/CreateBuffers.html#distances-PortalOnly'],
])(
  'a link opens its topic in the language %s if the page is translated: %s',
  async (language, isTranslated, helpPath) => {
    locale.current = language
    vi.spyOn(window, 'fetch').mockImplementation(
      async () => new Response('{}', { status: isTranslated ? 200 : 404 }),
    )
    document.body.innerHTML = '<p><a href="#" corvaneHelpTopic="distances">?</a></p>'
    const link = document.querySelector('a')!
    utils.initHelpLinks(document.body, true, { helpFileName: 'CreateBuffers', isSingleTenant: true })
    // Initializing the same links twice must still leave a single popup after one click.
    utils.initHelpLinks(document.body, true, { helpFileName: 'CreateBuffers', isSingleTenant: true })
    link.click()
    const popups = document.querySelectorAll('.corvaneHelpPopup')
    expect(popups).toHaveLength(1)
    // The frame gets its address asynchronously, so the expectation is polled.
    await expect.poll(() => popups[0]!.querySelector('iframe')!.src).toContain(helpPath)
    expect(popups[0]!.querySelector<HTMLElement>('.actions')!.hidden).toBe(true)
    popups[0]!.querySelector('button')!.click()
    // Browsers send a popover's `toggle` event in a later task, so the element is still in the
    // document right after the click.
    await expect.poll(() => document.querySelector('.corvaneHelpPopup')).toBeNull()
  },
)
