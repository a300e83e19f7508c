import { readFileSync } from 'node:fs'
import type { BrowserContextOptions, Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { openApplication, phone, reusePage, signIn, stopDrawing } from './openPage'
import simulateFailure, { advanceToTimeout, failures } from './simulateFailure'

const config = JSON.parse(readFileSync(new URL('../app/configs/city.json', import.meta.url), 'utf8'))
// Each page begins with the same part of the map.
config.keepAppState = false
// Without other tools around the map, clicks hit their targets.
config.widgetOnScreen.widgets.length = 1
config.widgetPool.widgets = config.widgetPool.widgets.filter(({ id }: { id: string }) => id === 'edit')

const projectsLayer = '/server/rest/services/CityProjects/FeatureServer/1'
const requestsLayer = '/demo/server/rest/services/CitizenRequests/FeatureServer/0'

interface Feature {
  attributes: Record<string, unknown>
  geometry: { rings: number[][][]; x: number; y: number }
}

let spotCount = 0

const openNext = reusePage()

/** Opens the editor on an empty part of the map that no other test uses. With options, opens a separate page. */
async function open(options?: BrowserContextOptions) {
  const opening = options ? openApplication('', { config, ...options }) : openNext(config)
  const { page, errors } = await opening
  const [longitude, latitude] = [-97.5 - 0.1 * ++spotCount, 40 + 0.001 * (Date.now() % 100_000) * 1e-2]
  const openEditor = async () => {
    await page.locator('.corvane-map-surface').waitFor()
    await stopDrawing(page)
    await page.waitForFunction('_viewerMap.getLayer("requests")?.loaded')
    await page.evaluate(`_viewerMap.centerAndZoom([${longitude}, ${latitude}], 17)`)
    await page.getByRole('button', { name: 'Edit', exact: true }).click()
    await page.getByLabel('Pothole').waitFor()
  }
  await openEditor()
  /** The features that the service has in the map's extent. */
  const stored = async (layer: string): Promise<Feature[]> => {
    const extent = await page.evaluate('JSON.stringify(_viewerMap.extent.toJson())')
    const query = new URLSearchParams({
      f: 'json',
      outFields: '*',
      orderByFields: 'OBJECTID',
      geometry: extent as string,
      geometryType: 'corvaneGeometryEnvelope',
    })
    const response = await fetch(`${inject('services')}${layer}/query?${query}`)
    return ((await response.json()) as { features: Feature[] }).features
  }
  const names = async () => (await stored(projectsLayer)).map(({ attributes }) => attributes['NAME'])
  return { page, errors, openEditor, stored, names }
}

const left = 200
const top = 200

/** Returns a position on the page. `x` and `y` are pixels from a point of the map that nothing covers. */
const pointAt = (x: number, y: number): [number, number] => [left + x, top + y]

async function drawSquare(page: Page, x = 0, size = 100) {
  await page.getByRole('option', { name: 'New project' }).click()
  for (const [dx, dy] of [
    [0, 0],
    [size, 0],
    [size, size],
  ] as const) {
    await page.mouse.click(...pointAt(x + dx, dy))
    await page.waitForTimeout(350)
  }
  await page.mouse.dblclick(...pointAt(x, size))
}

async function drag(page: Page, from: [number, number], to: [number, number]) {
  await page.mouse.move(...from)
  await page.mouse.down()
  await page.mouse.move(...to, { steps: 5 })
  await page.mouse.up()
}

const widths = (features: Feature[]) =>
  features.map(({ geometry }) => {
    const all = geometry.rings.flat().map(([x]) => x!)
    return Math.max(...all) - Math.min(...all)
  })

test('a polygon can be drawn, named, moved, reshaped, cut, and merged, and all of that can be undone and redone', async () => {
  const { page, errors, stored, names } = await open()
  const undo = page.getByRole('button', { name: 'Undo' })
  const redo = page.getByRole('button', { name: 'Redo' })
  await drawSquare(page)
  const name = page.getByRole('textbox', { name: /Name/ })
  await expect.poll(() => name.inputValue()).toBe('New project')

  // Typed text is saved, even if the user clicks on something else right away.
  await name.fill('My square')
  await page.mouse.click(...pointAt(-100, -50))
  await expect.poll(names).toEqual(['My square'])
  await name.waitFor({ state: 'hidden' })
  const [size = 0] = widths(await stored(projectsLayer))
  const originalWidths = [expect.closeTo(size, 1)]

  await page.mouse.click(...pointAt(50, 50))
  await name.waitFor()
  const corner = async () => (await stored(projectsLayer))[0]!.geometry.rings[0]![0]![0]!
  const before = await corner()
  await drag(page, pointAt(20, 20), pointAt(60, 20))
  await expect.poll(corner).toBeGreaterThan(before + 10)
  await undo.click()
  await expect.poll(corner).toBeCloseTo(before, 3)
  expect(await names()).toEqual(['My square'])
  await redo.click()
  await expect.poll(corner).toBeGreaterThan(before + 10)
  await undo.click()
  await expect.poll(corner).toBeCloseTo(before, 3)

  // A click on the selected feature switches from scaling it to editing its vertices.
  await page.mouse.click(...pointAt(50, 50))
  await drag(page, pointAt(100, 100), pointAt(150, 100))
  await expect.poll(async () => widths(await stored(projectsLayer))[0]).toBeGreaterThan(size * 1.4)
  await undo.click()
  await expect.poll(async () => widths(await stored(projectsLayer))).toEqual(originalWidths)

  await page.getByRole('button', { name: 'Cut' }).click()
  await page.mouse.click(...pointAt(30, -30))
  await page.waitForTimeout(350)
  await page.mouse.dblclick(...pointAt(30, 130))
  await expect.poll(names).toEqual(['My square', 'My square'])
  expect(widths(await stored(projectsLayer)).reduce((sum, width) => sum + width)).toBeCloseTo(size, 1)
  await undo.click()
  await expect.poll(async () => widths(await stored(projectsLayer))).toEqual(originalWidths)
  await redo.click()
  await expect.poll(names).toEqual(['My square', 'My square'])

  await page.getByRole('button', { name: 'New selection' }).click()
  await drag(page, pointAt(-20, -20), pointAt(140, 140))
  await page.getByRole('button', { name: 'Merge' }).click()
  await expect.poll(async () => widths(await stored(projectsLayer))).toEqual(originalWidths)
  await undo.click()
  await expect.poll(names).toEqual(['My square', 'My square'])
  for (const remaining of [['My square'], ['New project'], []]) {
    await undo.click()
    await expect.poll(names).toEqual(remaining)
  }
  expect(errors).toEqual([])
})

test('the first change can be undone while it is still being saved', async () => {
  const { page, openEditor, stored } = await open()
  const description = page.getByRole('textbox', { name: 'Description' })
  await page.getByLabel('Pothole').click()
  await page.mouse.click(...pointAt(0, 0))
  await description.waitFor()
  await page.reload()
  await openEditor()
  const readX = async () => (await stored(requestsLayer))[0]!.geometry.x
  const before = await readX()
  await page.mouse.click(...pointAt(0, 0))
  await description.waitFor()

  let release = () => {}
  const undone = new Promise<void>((resolve) => (release = resolve))
  const positions: number[] = []
  await page.route(/applyEdits/, async (route) => {
    await undone
    await route.continue()
    await route.request().response()
    positions.push(await readX())
  })
  await drag(page, pointAt(0, 0), pointAt(60, 0))
  await page.getByRole('button', { name: 'Undo' }).click()
  release()
  await expect.poll(() => positions.length).toBe(2)
  expect(positions[0]).toBeGreaterThan(before + 10)
  expect(positions[1]).toBeCloseTo(before, 3)
})

test('however a save fails, nothing is lost and nothing is added twice', async () => {
  const { page, stored } = await open({})
  const retryButton = page.getByRole('button', { name: 'Try again' })
  const description = page.getByRole('textbox', { name: 'Description' })
  await page.clock.install()
  const loseResponse = async () => {
    // The request arrives, but the response doesn't.
    await page.route(/applyEdits/, async (route) => {
      await route.fetch()
      await route.abort()
    })
    return () => page.unroute(/applyEdits/)
  }
  const simulations = [
    ...failures.map((failure) => () => simulateFailure(page, /applyEdits/, failure)),
    loseResponse,
  ]
  for (const [index, simulate] of simulations.entries()) {
    const stopFailure = await simulate()
    await page.getByLabel('Pothole').click()
    await page.mouse.click(...pointAt(40 * index, 0))
    await advanceToTimeout(page, () => retryButton.isVisible())
    await stopFailure()
    await retryButton.click()
    await expect.poll(() => stored(requestsLayer)).toHaveLength(index + 1)
    await description.waitFor()
    await expect.poll(() => retryButton.count()).toBe(0)
    await page.locator('.closeButton').click()
  }

  // Text that couldn't be saved is reported, even after its field has closed.
  const last = pointAt(40 * (simulations.length - 1), 0)
  await page.mouse.click(...last)
  const stopFailure = await simulateFailure(page, /applyEdits/, 'error')
  await description.fill('Deep')
  await page.mouse.click(...pointAt(0, -60))
  const retryNotice = page.locator('.notice').getByRole('button', { name: 'Try again' })
  await retryNotice.waitFor()
  await stopFailure()
  await retryNotice.click()
  await expect.poll(async () => (await stored(requestsLayer)).at(-1)!.attributes['DESCRIPTION']).toBe('Deep')
  // The page gets the response after the service has saved the text.
  await retryButton.waitFor({ state: 'hidden' })

  // A move that couldn't be saved is undone, and repeated by the next try.
  const readX = async () => (await stored(requestsLayer)).at(-1)!.geometry.x
  const before = await readX()
  const stopMoveFailure = await simulateFailure(page, /applyEdits/, 'error')
  await page.mouse.click(...last)
  await description.waitFor()
  await drag(page, last, [last[0] + 60, last[1]])
  await page.getByText(/resting/).waitFor()
  await stopMoveFailure()
  expect(await readX()).toBe(before)
  await retryButton.click()
  await expect.poll(readX).toBeGreaterThan(before + 10)
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(readX).toBeCloseTo(before, 3)
})

test('tapping a selected feature opens its pop-up, and presses no button in it', async () => {
  // On a page this high, the pop-up's buttons fit beside the widget.
  const { page, stored } = await open({ ...phone, viewport: { width: 390, height: 1500 } })
  const [remove, close] = ['.atiDeleteButton', '.closeButton'].map((name) => page.locator(name))
  await page.getByLabel('Pothole').tap()
  await page.touchscreen.tap(200, 160)
  await remove!.waitFor()
  const { x, y, width, height } = (await remove!.boundingBox())!
  const [left, top] = [x + width / 2, y + height / 2]
  await close!.tap()
  await remove!.waitFor({ state: 'hidden' })
  await page.evaluate(`(async () => {
    const { geometry } = _viewerMap.getLayer('requests').getSelectedFeatures()[0]
    await _viewerMap.centerAt(geometry)
    const { x, y } = _viewerMap.container.getBoundingClientRect()
    const target = _viewerMap.toMap({ x: ${left} - x, y: ${top} - y })
    await _viewerMap.centerAt(geometry.offset(geometry.x - target.x, geometry.y - target.y))
  })()`)
  await page.touchscreen.tap(left, top)
  await remove!.waitFor()
  // If the tap had hit the button, the request would have been sent by now.
  await page.waitForTimeout(500)
  expect([await remove!.isVisible(), (await stored(requestsLayer)).length]).toEqual([true, 1])
  await remove!.tap()
  await expect.poll(() => stored(requestsLayer)).toEqual([])
})

test('nothing can be drawn on a layer that was hidden in the meantime', async () => {
  const { page, errors } = await open()
  const show = (isShown: boolean) =>
    page.evaluate(`_viewerMap.getLayer('requests').setVisibility(${isShown})`)
  await page.getByRole('option', { name: 'Pothole' }).click()
  await show(false)
  await page.getByRole('option', { name: 'Pothole' }).waitFor({ state: 'detached' })
  expect(await page.locator('.selectedItem').count()).toBe(0)
  // Drawing on another layer continues.
  await page.getByRole('option', { name: 'New project' }).click()
  await show(true)
  await page.getByRole('option', { name: 'Pothole' }).waitFor()
  expect(await page.locator('.selectedItem').textContent()).toContain('New project')
  expect(errors).toEqual([])
})

const editorFor = (featureLayer: object) => ({ editor: { layerInfos: [{ featureLayer }] } })

test.each([
  [editorFor({ id: 'requests' }), [false, true]],
  [editorFor({ url: `https://${new URL(inject('services')).host}${requestsLayer}/` }), [false, true]],
  [{}, [true, true]],
])(
  'the pop-up offers editing only for the layers that the widget is set up for: %j',
  async (settings, expected) => {
    const customConfig = structuredClone(config)
    customConfig.widgetPool.widgets[0].config = settings
    const { page } = await openNext(customConfig)
    await page.waitForFunction(
      'globalThis._viewerMap?.loaded && ["requests", "projects"].every((id) => _viewerMap.getLayer(id)?.graphics.length)',
    )
    const offersEditing = async (id: string, isExpected = false) => {
      const [x, y] = (await page.evaluate(`(async () => {
      _viewerMap.infoWindow.hide()
      const center = _viewerMap.getLayer('${id}').graphics[0].geometry.getExtent().getCenter()
      await _viewerMap.centerAndZoom(center, 18)
      const { x, y } = _viewerMap.container.getBoundingClientRect()
      const pixel = _viewerMap.toScreen(center)
      return [pixel.x + x, pixel.y + y]
    })()`)) as [number, number]
      await page.mouse.click(x, y)
      await page.locator('.actionList .zoomTo').waitFor()
      const button = page.locator('.actionList .edit')
      await (isExpected ? button.waitFor() : page.waitForTimeout(300))
      return button.isVisible()
    }
    expect([
      await offersEditing('projects', expected[0]),
      await offersEditing('requests', expected[1]),
    ]).toEqual(expected)
  },
)

test('on a phone, a feature can be selected, gets a photo, and is still there after a reload', async () => {
  const { page, errors, openEditor } = await open(phone)
  const description = page.getByRole('textbox', { name: 'Description' })
  const photoLink = page.getByRole('link', { name: 'hole.png' })
  const tap = (x: number) => page.touchscreen.tap(150 + x, 160)
  await signIn(page)
  await page.getByLabel('Pothole').tap()
  await tap(0)
  await description.fill('As deep as a boot')
  await page.locator('.closeButton').tap()
  await description.waitFor({ state: 'hidden' })

  // A tap close to the feature selects it, too.
  await tap(12)
  await description.waitFor()
  const buffer = readFileSync(new URL('../app/widgets/Edit/images/icon.png', import.meta.url))
  await page.locator('input[type=file]').setInputFiles({ name: 'hole.png', mimeType: 'image/png', buffer })
  await photoLink.waitFor()
  // The service accepts a token only from the page that it was issued for.
  const [photoPage] = await Promise.all([page.context().waitForEvent('page'), photoLink.tap()])
  await photoPage.locator('img').waitFor()
  expect(photoPage.url()).toContain('token=')
  await photoPage.close()

  await page.reload()
  await openEditor()
  await tap(0)
  await photoLink.waitFor()
  expect([await description.inputValue(), errors]).toEqual(['As deep as a boot', []])
})

test('without a connection, all edits wait in a single notice, and none are lost when the page closes', async () => {
  const { page, openEditor, stored } = await open(phone)
  const description = page.getByRole('textbox', { name: 'Description' })
  const notice = page.locator('.corvaneMapNotices .notice')
  const buffer = readFileSync(new URL('../app/widgets/Edit/images/icon.png', import.meta.url))
  const addPhoto = (name: string) =>
    page.locator('input[type=file]').setInputFiles({ name, mimeType: 'image/png', buffer })
  const draw = async (x: number) => {
    await page.getByLabel('Pothole').tap()
    await page.touchscreen.tap(150 + x, 160)
  }
  const readFirst = async () => {
    const [{ attributes }] = (await stored(requestsLayer)) as [Feature]
    const files = `${inject('services')}${requestsLayer}/${attributes['OBJECTID']}/attachments?f=json`
    const { attachmentInfos } = (await (await fetch(files)).json()) as { attachmentInfos: { name: string }[] }
    return [attributes['DESCRIPTION'], ...attachmentInfos.map(({ name }) => name)]
  }
  await draw(0)
  await description.waitFor()

  await page.context().setOffline(true)
  await description.fill('Deep')
  await addPhoto('hole.png')
  await page.locator('.failure').waitFor()
  await page.locator('.closeButton').tap()
  for (const [index, x] of [60, 120].entries()) {
    await draw(x)
    await expect.poll(() => notice.innerText()).toContain(`${index + 3} changes wait`)
  }
  expect(await notice.count()).toBe(1)
  await page.context().setOffline(false)
  await expect.poll(() => stored(requestsLayer)).toHaveLength(3)
  await expect.poll(readFirst).toEqual(['Deep', 'hole.png'])
  await expect.poll(() => notice.count()).toBe(0)

  // The page closes while the user is typing, and its requests don't arrive.
  await page.touchscreen.tap(150, 160)
  await description.waitFor()
  const stopFailure = await simulateFailure(page, /applyEdits|addAttachment/, 'silence')
  await addPhoto('again.png')
  await description.fill('As deep as a boot')
  await page.reload()
  await openEditor()
  expect(await readFirst()).toEqual(['Deep', 'hole.png'])
  await stopFailure()
  await page.reload()
  await openEditor()
  await expect.poll(readFirst).toEqual(['As deep as a boot', 'hole.png', 'again.png'])
  expect(await notice.count()).toBe(0)
})
