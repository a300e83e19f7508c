import type { Locator } from 'playwright-core'
import { expect, test } from 'vitest'
import application from '../app/config.json'
import { leaveMapBlank, openApplication, phone, runInPage } from './openPage'

const coverStyle = 'position: fixed; inset: 0; z-index: 99999; background: white'
const hugeStyle = 'inline-size: 9000px; block-size: 9000px'
/** Markup that could cover the page, or trick users into typing something. */
const hostileMarkup = `<span class="strange">
  <a href="https://other.example/" target="_top" style="${coverStyle}">Sign in <input type="password"></a>
  <form action="https://other.example/"><b style="${coverStyle}">Your name <textarea></textarea></b></form>
  <iframe src="https://other.example/" style="${coverStyle}"></iframe>
  <b style="position: absolute; margin: -4000px; ${hugeStyle}; z-index: 99999">A</b>
  <i style="display: inline-block; transform: scale(900); z-index: 99999">B</i>
  <u style="position: relative; box-shadow: 0 0 0 9000px white; z-index: 99999">C</u>
  <s style="display: inline-block; ${hugeStyle}">D</s>
  <dialog id="all" popover></dialog><button popovertarget="all">E</button></span>`

const widget = (label: string, config: object) => ({ uri: `widgets/${label}/Widget`, label, config })
const extent = { xmin: -1e7, ymin: 4e6, xmax: -9e6, ymax: 5e6, spatialReference: { wkid: 102100 } }
const bookmarks2D = ['One', 'Two'].map((name) => ({ name: name + hostileMarkup, extent }))
const config = {
  ...application,
  widgetPool: {
    ...application.widgetPool,
    groups: [],
    widgets: [
      widget('About', { about: { aboutContent: '<h3>The city</h3>${map.description}' } }),
      widget('Bookmark', { bookmarks2D, bookmarks3D: [] }),
    ],
  },
}

const openCode = {
  tool: (label: string) => `const { widgetManager } = _panelManager
    _viewerMap.itemInfo.item.description = ${JSON.stringify(hostileMarkup)}
    let id
    widgetManager.appConfig.visitElement((element) => element.label === '${label}' && (id ??= element.id))
    await widgetManager.triggerWidgetOpen(id)`,
  popup: `const { default: PopupTemplate } = await import('corvane/controls/PopupTemplate')
    const { default: Graphic } = await import('corvane/graphic')
    const template = new PopupTemplate(${JSON.stringify({ title: `Oak${hostileMarkup}`, description: hostileMarkup })})
    const center = _viewerMap.extent.getCenter()
    _viewerMap.infoWindow.setFeatures([new Graphic(center, null, {}, template)])
    _viewerMap.infoWindow.show(center)`,
  message: `const { default: Message } = await import('kesto/controls/Message')
    const { sanitizeHTML } = await import('toolkit/html')
    new Message({ title: 'Done', message: sanitizeHTML(${JSON.stringify(hostileMarkup)}) })`,
}

/** Finds markup that covers something outside its box, controls to type in, and links that would replace the page. */
const findProblems = `
  const found = new Set()
  for (let x = 5; x < innerWidth; x += 20)
    for (let y = 5; y < innerHeight; y += 20) {
      const box = document.elementFromPoint(x, y)?.closest('.strange')?.parentElement.getBoundingClientRect()
      if (box && (x < box.left - 5 || y < box.top - 5 || x > box.right + 5 || y > box.bottom + 5))
        found.add('outside its box')
    }
  for (const { localName } of document.querySelectorAll('.strange :is(input, textarea, form, iframe, [popover])'))
    found.add(localName)
  for (const { target } of document.querySelectorAll('.strange a')) if (target !== '_blank') found.add('link')
  return document.querySelector('.strange') ? [...found] : ['nothing to see']`

test.each([
  ['in a window', {}],
  ['on a phone', phone],
])('%s, markup from strangers stays inside its box', async (_, device) => {
  const options = { config, ...device, serve: leaveMapBlank, reducedMotion: 'reduce' } as const
  const { page, errors } = await openApplication('', options)
  await page.waitForFunction(
    "globalThis._viewerMap?.loaded && document.querySelector('.corvaneScalebarLine')",
  )
  const button = (name: string) => page.getByRole('button', { name, exact: true }).last()
  /** Where markup is shown, what has to be usable beside it, and the button that leads to the next step. */
  const steps: [code: string, adjacentControls: Locator[], next: Locator][] = [
    [openCode.tool('About'), [page.getByText('The city')], button('Close')],
    [
      openCode.tool('Bookmark'),
      [page.locator('.kesto-bookmark-image-node .picture').last()],
      button('Close'),
    ],
    [openCode.popup, [button('Close')], button('Maximize')],
    ['', [], button('Close')],
    [openCode.message, [button('OK')], button('Close')],
  ]
  for (const [code, adjacentControls, next] of steps) {
    await runInPage(page, code)
    await page.locator('.strange').last().waitFor({ state: 'attached' })
    expect(await runInPage(page, findProblems), code).toEqual([])
    for (const locator of adjacentControls) await locator.click({ trial: true, timeout: 20_000 })
    await next.click({ timeout: 20_000 })
  }
  expect(errors).toEqual([])
})
