import type { PrintDefinition } from 'corvane/tasks/PrintTask'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import openWidget from '../openWidget.fixture'
import nls from './nls/strings.json'
import type { PrintConfig } from './PrintConfig'
import type Widget from './Widget'

async function open(webMap: string, config: PrintConfig = {}) {
  const map = await openWebMap(webMap)
  const widget = await openWidget<Widget>('Print', { map, config, appConfig: { title: 'Town & Country' } })
  await vi.waitUntil(() => widget.print)
  const print = widget.print!
  await expect.element(page.getByRole('button', { name: nls.print, exact: true })).toBeEnabled()
  const executeSpy = vi.spyOn(print.printTask.printGp, 'execute')
  /** Clicks "Print", and returns what is sent to the service. */
  const press = async (): Promise<Record<string, unknown> & PrintDefinition> => {
    executeSpy.mockClear()
    await userEvent.click(page.getByRole('button', { name: nls.print, exact: true }))
    const content = executeSpy.mock.calls[0]?.[0] as Record<string, string> | undefined
    const definition = content && (JSON.parse(content['Web_Map_as_JSON']!) as PrintDefinition)
    return { ...content, ...definition! }
  }
  return { widget, print, map, press }
}

const selectOption = (name: string, value: string) =>
  userEvent.selectOptions(page.getByLabelText(name), value)
const openSettings = () => userEvent.click(page.getByRole('button', { name: nls.settings }))

test('prints only the texts that the current layout has room for', async () => {
  const { press, map } = await open('demonstration', {
    defaultAuthor: 'Miller &amp; Sons',
    defaultFormat: 'JPG',
  })
  const layouts = [...document.querySelectorAll('option')].map(({ value }) => value)
  expect(layouts.slice(0, 5)).toEqual([
    ...['A3 Landscape', 'A3 Portrait', 'A4 Landscape', 'A4 Portrait'],
    'MAP_ONLY',
  ])
  // Browsers change the texts when they translate the page.
  for (const option of document.querySelectorAll('option')) option.textContent += '.'
  await selectOption(nls.layout, 'A3 Landscape')
  await openSettings()
  await userEvent.fill(page.getByLabelText('Sheet'), ' 7 ')
  await userEvent.fill(page.getByRole('textbox', { name: nls.forceScale }), '2500')
  const sheet = await press()
  expect(sheet).toMatchObject({
    Format: 'JPG',
    Layout_Template: 'A3 Landscape',
    printFlag: true,
    layoutOptions: {
      titleText: 'Town & Country',
      authorText: 'Miller & Sons',
      copyrightText: map.attribution!.domNode.textContent,
      customTextElements: [{ Project: '' }, { Sheet: '7' }],
    },
  })
  // The town is at latitude 40.8, where Web Mercator draws everything a third larger.
  expect(sheet.mapOptions.scale! / 2500).toBeCloseTo(1.32, 2)

  await userEvent.fill(page.getByLabelText(nls.title), '')
  await selectOption(nls.layout, 'MAP_ONLY')
  expect((await press()).layoutOptions).toMatchObject({
    titleText: '',
    authorText: '',
    copyrightText: '',
    customTextElements: [],
    legendOptions: { operationalLayers: [] },
  })
})

test('centers the sheet on the part of the map that panels don’t cover', async () => {
  const { press, map } = await open('demonstration')
  map.measureCover = () => ({ left: 0, top: 0, right: 0, bottom: map.height / 2 })
  const { xmin, xmax, ymin, ymax } = (await press()).mapOptions.extent
  const { x, y } = map.toScreen({ x: (xmin + xmax) / 2, y: (ymin + ymax) / 2 }, true)
  expect([x / map.width, y / map.height]).toEqual([expect.closeTo(0.5), expect.closeTo(0.25)])
})

test('focuses a missing or invalid field instead of printing', async () => {
  const { press, print } = await open('demonstration')
  await userEvent.fill(page.getByLabelText(nls.title), ' ')
  expect(await press()).toEqual({})
  expect(document.activeElement).toBe(print.title.inputNode)
  await expect.element(page.getByText(nls.titleNeeded)).toBeVisible()
  await userEvent.fill(page.getByLabelText(nls.title), 'Trees')
  for (const [box, value] of [
    [print.settings.dpi, '96'],
    [print.settings.width, '670'],
    [print.settings.forcedScale, '500'],
  ] as const) {
    if (!box.domNode.checkVisibility()) await openSettings()
    await userEvent.fill(box.inputNode, '-1')
    await userEvent.keyboard('{Escape}')
    expect(await press()).toEqual({})
    expect(document.activeElement).toBe(box.inputNode)
    await userEvent.fill(box.inputNode, value)
  }
  expect((await press()).layoutOptions).toMatchObject({ titleText: 'Trees' })
  expect(print.count).toBe(2)
})

test('the legend lists only what the web map lists in its legend', async () => {
  const { press, map } = await open('every-kind')
  const { subLayerIds } = (await press()).layoutOptions!.legendOptions!.operationalLayers!.find(
    ({ id }) => id === 'land',
  )!
  expect(map.getLayer('land')).toBeTruthy()
  expect(subLayerIds).not.toContain(7)
  expect(subLayerIds!.length).toBeGreaterThan(0)
})

test('requests no layouts or formats from the portal’s print tool, and sends it defaults for an image', async () => {
  const serviceURL = `${inject('services')}/portal/sharing/tools/newPrint`
  const { press } = await open('demonstration', { serviceURL })
  expect(document.querySelectorAll('select:not([hidden] *)')).toHaveLength(0)
  const { Format, Layout_Template, layoutOptions } = await press()
  expect([Format, Layout_Template, layoutOptions!.titleText]).toEqual(['PNG32', 'MAP_ONLY', ''])
})

test('adopts the name of the user who signs in, unless another author was entered', async () => {
  const { widget, print } = await open('demonstration')
  const { author } = print.settings
  widget.onSignIn({ userId: 'viewer' })
  widget.onSignIn({})
  expect(author.value).toBe('viewer')
  author.value = 'Survey office'
  widget.onSignIn({ userId: 'publisher' })
  expect(author.value).toBe('Survey office')
})
