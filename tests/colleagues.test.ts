import type { Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import {
  clickIfPresent,
  crashAndReopen,
  dropAndReopen,
  fillSignInForm,
  openApplication,
  runInPage,
  signIn,
  signInAtPortal,
  stopDrawing,
} from './openPage'

const configQuery = '?config=configs/editing.json'
const furnitureLayer = '/server/rest/services/PublicSpace/FeatureServer/1'
/** This layer stores who created each feature. */
const requestsLayer = '/demo/server/rest/services/OwnRequests/FeatureServer/0'

interface Feature {
  attributes: Record<string, unknown>
  geometry: { x: number; y: number }
}

let spotCount = 0

/** A location with no features except those that the test adds. */
const emptySpot = (): [number, number] => [-96.1 - 0.01 * ++spotCount, 40.3 + (Date.now() % 100_000) * 1e-6]

async function sendRequest<T>(
  layer: string,
  operation: string,
  parameters: Record<string, string>,
): Promise<T> {
  const body = new URLSearchParams({ f: 'json', ...parameters })
  const response = await fetch(`${inject('services')}${layer}/${operation}`, { method: 'POST', body })
  return response.json() as Promise<T>
}

async function findFeaturesAt(layer: string, [x, y]: [number, number]): Promise<Feature[]> {
  const { features } = await sendRequest<{ features: Feature[] }>(layer, 'query', {
    geometry: [x - 0.002, y - 0.002, x + 0.002, y + 0.002].join(),
    geometryType: 'corvaneGeometryEnvelope',
    inSR: '4326',
    outSR: '102100',
    outFields: '*',
    orderByFields: 'OBJECTID',
  })
  return features
}

/** Opens the editor with the location at the center of the map. */
async function openEditor(page: Page, spot: [number, number]): Promise<void> {
  await stopDrawing(page)
  await page.waitForFunction('_viewerMap.getLayer("requests")?.loaded')
  await page.evaluate(`_viewerMap.centerAndZoom(${JSON.stringify(spot)}, 16)`)
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await page.getByLabel('Pothole').waitFor()
}

async function getMapCenter(page: Page): Promise<[number, number]> {
  const { x, y, width, height } = (await page.locator('.corvane-map-surface').boundingBox())!
  return [x + width / 2, y + height / 2]
}

test("two users who edit the same record never overwrite each other's text or shape without being asked", async () => {
  const spot = emptySpot()
  const [x, y] = spot
  const bench = { geometry: { x, y, spatialReference: { wkid: 4326 } }, attributes: { KIND: 1, MODEL: 1 } }
  await sendRequest(furnitureLayer, 'applyEdits', { adds: JSON.stringify([bench]) })
  const stored = async () => (await findFeaturesAt(furnitureLayer, spot))[0]!
  const remark = async () => (await stored()).attributes['REMARK']
  const pages = await Promise.all([0, 1].map(() => openApplication(configQuery)))
  const [ann, bob] = pages.map(({ page }) => page) as [Page, Page]
  const [annsField, bobsField] = [ann, bob].map((page) => page.getByRole('textbox', { name: 'Remark' }))
  for (const page of [ann, bob]) {
    await openEditor(page, spot)
    await page.mouse.click(...(await getMapCenter(page)))
    await page.getByRole('textbox', { name: 'Remark' }).waitFor()
  }
  const fillRemark = async (text: string) => {
    await bobsField!.fill(text)
    await bobsField!.press('Enter')
  }
  await annsField!.fill('Gas is off')
  await annsField!.press('Enter')
  await expect.poll(remark).toBe('Gas is off')

  await fillRemark('Road closed')
  const question = bob.getByText(/Someone else has changed this in the meantime: Remark \(Gas is off\)/)
  await question.waitFor()
  expect(await question.evaluate((node) => node.getBoundingClientRect().bottom)).toBeLessThan(
    await bob.locator('.atiDeleteButton').evaluate((node) => node.getBoundingClientRect().top),
  )
  await bob.getByRole('button', { name: 'Reset' }).click()
  expect([await bobsField!.inputValue(), await remark()]).toEqual(['Gas is off', 'Gas is off'])
  await fillRemark('Road closed')
  await expect.poll(remark).toBe('Road closed')
  await annsField!.fill('All clear')
  await annsField!.press('Enter')
  await ann.getByText(/in the meantime: Remark \(Road closed\)/).waitFor()
  await ann.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(remark).toBe('All clear')
  // Undo restores the value that was there before, even if it was someone else's.
  await ann.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(remark).toBe('Road closed')

  const readX = async () => (await stored()).geometry.x
  const drag = async (page: Page, distance: number) => {
    const [left, top] = await getMapCenter(page)
    await page.mouse.move(left, top)
    await page.mouse.down()
    await page.mouse.move(left + distance, top, { steps: 5 })
    await page.mouse.up()
  }
  const before = await readX()
  await drag(ann, 60)
  await expect.poll(readX).toBeGreaterThan(before + 10)
  await drag(bob, -60)
  await bob.getByText(/in the meantime: Location or shape/).waitFor()
  expect(await readX()).toBeGreaterThan(before + 10)
  await bob.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(readX).toBeLessThan(before - 10)

  // Edits of a feature that someone has deleted can't be undone, but they don't block earlier ones.
  const { attributes } = await stored()
  await sendRequest(furnitureLayer, 'applyEdits', { deletes: String(attributes['OBJECTID']) })
  const undo = bob.getByRole('button', { name: 'Undo' })
  for (const _ of [1, 2]) {
    await undo.click()
    await bob.getByText(/could not be undone/).waitFor()
    await bob.locator('.notice').getByRole('button', { name: 'Close' }).click()
  }
  await expect.poll(() => undo.isDisabled()).toBe(true)
})

test('edits that wait for a connection are saved as their author, even if another user signs in first', async () => {
  const spot = emptySpot()
  const { page: first } = await openApplication(configQuery)
  const context = first.context()
  const description = first.getByRole('textbox', { name: 'Description' })
  const stored = async () =>
    (await findFeaturesAt(requestsLayer, spot)).map(({ attributes }) => [
      attributes['DESCRIPTION'],
      attributes['CREATED_BY'],
    ])
  const notices = (page: Page) => page.locator('.corvaneMapNotices')
  const signOut = "const { default: id } = await import('corvane/IdentityManager'); id.destroyCredentials()"
  // Sign out once now. This loads what the page needs to sign out later without a connection.
  await runInPage(first, signOut)
  await signIn(first)
  await openEditor(first, spot)
  const draw = async (dx: number) => {
    const [x, y] = await getMapCenter(first)
    await first.getByLabel('Pothole').click()
    await first.mouse.click(x + dx, y)
  }
  await draw(0)
  await description.fill('Deep')
  await description.press('Enter')
  await expect.poll(stored).toEqual([['Deep', 'publisher']])

  await context.setOffline(true)
  await description.fill('Deeper')
  await first.locator('.closeButton').click()
  await draw(60)
  await expect.poll(() => notices(first).innerText()).toContain('2 changes waiting')
  await runInPage(first, signOut)
  await expect
    .poll(() => notices(first).innerText())
    .toContain('2 changes are waiting for publisher to sign in')
  await context.setOffline(false)
  await first.close()

  const openNext = async () => {
    const page = await context.newPage()
    await page.goto(`${inject('services')}/${configQuery}`)
    await expect
      .poll(() => notices(page).innerText())
      .toContain('2 changes are waiting for publisher to sign in')
    return page
  }
  const viewerPage = await openNext()
  await signIn(viewerPage, 'viewer')
  await viewerPage.close()
  const next = await openNext()
  expect(await stored()).toEqual([['Deep', 'publisher']])
  await signIn(next)
  await expect.poll(stored).toEqual([
    ['Deeper', 'publisher'],
    [null, 'publisher'],
  ])
  await expect.poll(() => notices(next).count()).toBe(0)
})

test('the next user at the same computer gets a page of their own, with nothing from the previous user', async () => {
  const spot = emptySpot()
  const [x, y] = spot
  const bench = {
    geometry: { x, y, spatialReference: { wkid: 4326 } },
    attributes: { KIND: 1, REMARK: 'Hole' },
  }
  await sendRequest(furnitureLayer, 'applyEdits', { adds: JSON.stringify([bench]) })
  const remark = async () => (await findFeaturesAt(furnitureLayer, spot))[0]!.attributes['REMARK']
  const { page } = await openApplication(configQuery)
  const context = page.context()
  const questions: string[] = []
  page.on('dialog', (dialog) => {
    questions.push(dialog.type())
    void dialog.accept()
  })
  const field = page.getByRole('textbox', { name: 'Remark' })
  const selectBench = async () => {
    await page.getByLabel('Pothole').waitFor()
    await page.waitForFunction('_viewerMap.getLayer("furniture")?.graphics.length')
    await page.mouse.click(...(await getMapCenter(page)))
    await field.waitFor()
  }
  const fillRemark = async (text: string) => {
    await field.fill(text)
    await field.press('Enter')
  }
  const expectWaiting = (username: string) =>
    page.getByText(`1 change is waiting for ${username} to sign in`).waitFor()

  await signInAtPortal(page, 'publisher')
  await page.waitForFunction('_viewerMap.getLayer("furniture")?.loaded')
  await page.evaluate(`_viewerMap.centerAndZoom(${JSON.stringify(spot)}, 16)`)
  await page.getByRole('button', { name: 'Edit', exact: true }).click()
  await selectBench()
  await context.route(/applyEdits/, (route) => route.abort())
  await fillRemark('Hole at no. 12')
  await page.getByText(/Not saved/).waitFor()
  await Promise.all([page.waitForEvent('load'), page.getByText('Sign Out').click()])
  await context.unroute(/applyEdits/)
  await expectWaiting('publisher')

  await signInAtPortal(page, 'viewer')
  // The map is where it was, and the tool is open.
  await selectBench()
  expect(await page.getByRole('button', { name: 'Undo' }).isDisabled()).toBe(true)
  await fillRemark('Gas, 40 people evacuated')
  await expect.poll(remark).toBe('Gas, 40 people evacuated')

  // The session ends while the user types, and the first user signs in.
  await context.clearCookies()
  const tokens = await runInPage<string[]>(
    page,
    "const { default: id } = await import('corvane/IdentityManager'); return id.credentials.map(({ token }) => token)",
  )
  await context.route(/\/rest\//, (route) => {
    const request = route.request()
    const sent = decodeURIComponent(request.url() + (request.postData() ?? ''))
    const isExpired = tokens.some((token) => sent.includes(token))
    return isExpired
      ? route.fulfill({ json: { error: { code: 498, message: 'Invalid token.' } } })
      : route.fallback()
  })
  const [popup] = await Promise.all([page.waitForEvent('popup'), fillRemark('All clear')])
  await Promise.all([page.waitForEvent('load'), fillSignInForm(popup, 'publisher')])
  await page.locator('.signin-section').getByText('publisher').waitFor()
  await expectWaiting('viewer')
  await page
    .getByText(/Someone else has changed this in the meantime: Remark \(Gas, 40 people evacuated\)/)
    .waitFor()
  expect([await remark(), questions]).toEqual(['Gas, 40 people evacuated', []])
})

test('signing out changes the user of that page, and nothing else', async () => {
  const { page } = await openApplication('?marker=-96.7;40.8;;Meet&level=14')
  const other = await page.context().newPage()
  await other.goto(page.url())
  await signIn(other, 'viewer')
  await signInAtPortal(page, 'publisher')

  await page.getByRole('button', { name: 'Basemap Gallery' }).click()
  await page.getByRole('link', { name: 'Night Lights' }).click()
  const getBasemapUrl = () => page.evaluate('_viewerMap.getLayer(_viewerMap.layerIds[0]).url')
  await expect.poll(getBasemapUrl).toMatch(/\/Night\/MapServer$/)
  await page.getByRole('button', { name: 'Legend' }).click()
  await page.evaluate('_viewerMap.panBy(0.3, 0.2)')
  await page.waitForFunction('!_viewerMap.isMoving')
  const readState = async () => [
    await getBasemapUrl(),
    await page.evaluate('[_viewerMap.getLevel(), Math.round(_viewerMap.extent.getCenter().x)]'),
    await page.locator('.kesto-widget-legend').isVisible(),
  ]
  const lastState = await readState()
  await Promise.all([page.waitForEvent('load'), page.getByText('Sign Out').click()])
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  await expect.poll(readState).toEqual(lastState)
  await page.locator('.signin-section').getByText('Sign In').waitFor()
  expect(await other.locator('.signin-section').innerText()).toContain('viewer')

  await signInAtPortal(page, 'publisher')
  const name = page.locator('.signin-section').getByText('publisher')
  const [account] = await Promise.all([page.context().waitForEvent('page'), name.click()])
  await Promise.all([page.waitForEvent('load'), account.getByText('Sign out').click()])
  await page.locator('.signin-section').getByText('Sign In').waitFor()

  // Many users sign out and close the window at once, however long the portal takes to respond. An open builder stays
  // as it is, and asks who the user is before it saves again.
  const status = async () => {
    const { request } = page.context()
    return (await request.get(`${inject('services')}/portal/home/user.html`, { maxRedirects: 0 })).status()
  }
  await signInAtPortal(page, 'publisher')
  expect(await status()).toBe(200)
  const builder = await page.context().newPage()
  await builder.goto(`${inject('services')}/builder/`)
  const author = builder.frameLocator('#application').locator('.signin-section')
  await author.getByText('publisher').waitFor()
  const session = await page.context().newCDPSession(page)
  const network = { offline: false, latency: 1000, downloadThroughput: -1, uploadThroughput: -1 }
  await session.send('Network.emulateNetworkConditions', network)
  await page.getByText('Sign Out').click()
  await Promise.all([page.waitForEvent('close'), page.close({ runBeforeUnload: true })])
  await expect.poll(status).toBe(302)
  await builder.locator('#sign-in').waitFor()
})

test('users who may not see the map can try again with another account', async () => {
  const serve = async (page: Page) => {
    page.once('popup', (popup) => fillSignInForm(popup, 'viewer'))
    await page.route('**/content/items/where-people-live?*', (route) => {
      const code = route.request().url().includes('token=') ? 403 : 499
      return route.fulfill({ json: { error: { code, message: 'Not for you' } } })
    })
  }
  const { page } = await openApplication('', { serve })
  await page.getByText("can't be opened").waitFor()
  const retryButton = page.getByRole('button', { name: 'Try again' })
  const [popup] = await Promise.all([page.waitForEvent('popup'), retryButton.click()])
  await popup.getByText('Use another account').waitFor()
})

test('edits for a service that is down when the next page opens are saved as soon as their layer has loaded', async () => {
  const spot = emptySpot()
  const { page } = await openApplication(configQuery)
  const context = page.context()
  await openEditor(page, spot)
  await context.setOffline(true)
  await page.getByLabel('Pothole').click()
  await page.mouse.click(...(await getMapCenter(page)))
  await page.getByText(/didn't confirm that your work was saved|was not saved/).waitFor()
  await context.route(/OwnRequests/, (route) => route.fulfill({ status: 503 }))
  const next = await dropAndReopen(page)
  const retryButton = next.getByRole('button', { name: 'Try again' })
  await retryButton.waitFor()
  await context.unroute(/OwnRequests/)
  await clickIfPresent(retryButton)
  await expect.poll(async () => (await findFeaturesAt(requestsLayer, spot)).length).toBe(1)
})

test('text typed on a page that crashed is offered again, and saved only if the user agrees', async () => {
  const spot = emptySpot()
  const [x, y] = spot
  const attributes = { KIND: 1, MODEL: 1, REMARK: 'Loose' }
  const bench = { geometry: { x, y, spatialReference: { wkid: 4326 } }, attributes }
  await sendRequest(furnitureLayer, 'applyEdits', { adds: JSON.stringify([bench]) })
  const remark = async () => (await findFeaturesAt(furnitureLayer, spot))[0]!.attributes['REMARK']
  const { page } = await openApplication(configQuery)
  await openEditor(page, spot)
  await page.mouse.click(...(await getMapCenter(page)))
  const field = page.getByRole('textbox', { name: 'Remark' })
  await field.press('End')
  await field.pressSequentially(', and a nail sticks out')
  await expect.poll(() => page.evaluate('Object.values(localStorage).join()')).toContain('sticks out')
  expect([await field.evaluate((node) => node.matches(':focus')), await remark()]).toEqual([true, 'Loose'])

  const message = 'The change was not saved in “Street furniture”. Remark (Loose, and a nail sticks out)'
  let next = await crashAndReopen(page)
  await next.getByText(message).waitFor()
  // If the user doesn't respond, the next page asks again.
  next = await crashAndReopen(next)
  await next.getByText(message).waitFor()
  await next.evaluate("dispatchEvent(new Event('online'))")
  await next.getByText(message).waitFor()
  expect(await remark()).toBe('Loose')
  await next.getByRole('button', { name: 'Try again' }).click()
  await expect.poll(remark).toBe('Loose, and a nail sticks out')
})
