import { expect, inject, test } from 'vitest'
import { confirmSettings, openFile, save, waitForMapFrame } from './builderPage'
import { openApplication, reusePage, stopDrawing } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const config = {
  ...town,
  widgetOnScreen: {
    widgets: [
      { uri: 'widgets/samplewidgets/Demo/Widget', position: { left: 10, top: 10 } },
      { uri: 'widgets/samplewidgets/WidgetCommunication/WidgetA/Widget', position: { left: 55, top: 10 } },
    ],
  },
}

const openNext = reusePage('builder/#tools', { reducedMotion: 'reduce' }, openFile)

test('the builder changes the running application, and saves the changes', async () => {
  const { page, errors } = await openNext(config)
  const application = page.frameLocator('#application')
  await application.locator('.kesto-widget-onscreen-icon[data-widget-name="Demo"]').click()
  await application.locator('text=some configuration text').waitFor()

  await page.click('#widgets li:has-text("Demo") .settings')
  const field = application.locator('.kesto-widget-demo-setting input')
  await field.fill('<b>mine</b>')
  // The browser asks whether to close the dialog, and the test declines.
  await field.press('Escape')
  expect(await field.inputValue()).toBe('<b>mine</b>')
  await application.locator('.kesto-popup .kesto-btn:visible >> text=OK').click()
  // The panel was open, so it opens again with the new configuration.
  await application.locator('text=This is configurable..[<b>mine</b>]').waitFor()

  await page.click('nav >> text=Look')
  await page.check('#styles [value=red]')
  const titleColor = () =>
    application
      .locator('html')
      .evaluate((root) => getComputedStyle(root).getPropertyValue('--kesto-title-background'))
  await expect.poll(titleColor).toBe('#e83428')

  await page.check('#layouts [value=layout3]')
  const icon = application.locator('.kesto-widget-onscreen-icon[data-widget-name="Demo"]')
  await expect.poll(async () => (await icon.boundingBox())!.x).toBeGreaterThan(1000)

  await page.click('nav >> text=Tools')
  await page.uncheck('#widgets li:has-text("Widget A") input')
  await application
    .locator('.kesto-widget-onscreen-icon[data-widget-name="WidgetA"]')
    .waitFor({ state: 'detached' })

  const saved = await save(page)
  expect(saved.theme.styles[0]).toBe('red')
  // The original configuration works on any computer, and so does the saved one.
  expect([saved.portalUrl, saved.map.portalUrl, saved.geometryService]).toEqual([
    '/portal',
    undefined,
    undefined,
  ])
  const find = (name: string) =>
    saved.widgetOnScreen.widgets.find(({ uri = '' }) => uri.endsWith(`/${name}/Widget`))
  expect(find('Demo')).toMatchObject({ config: { configText: '<b>mine</b>' } })
  expect(find('Demo')).not.toHaveProperty('manifest')
  expect(find('WidgetA').visible).toBe(false)

  await page.click('#preview')
  await waitForMapFrame(page, 'preview')
  await application.locator('.kesto-widget-onscreen-icon[data-widget-name="Demo"]').waitFor()

  // Only the builder shows free slots, with their numbers. The next widget takes the first one.
  await page.click('#preview')
  await waitForMapFrame(page, 'config')
  const placeholders = application.locator('.kesto-widget-placeholder')
  await expect.poll(async () => (await placeholders.allInnerTexts()).join()).toBe('1,2,3,4,5,6,7,8,9,10')
  await page.click('#more li:has-text("Simple") button')
  await application.locator('.kesto-widget-onscreen-icon[data-widget-name="Simple"]').waitFor()
  await expect.poll(() => placeholders.count()).toBe(9)

  // When the user tries another theme and comes back, the first one looks as before.
  await page.click('nav >> text=Look')
  const theme = await page.inputValue('#theme')
  for (const name of ['LaunchpadTheme', theme]) {
    await page.selectOption('#theme', name)
    await expect.poll(async () => (await titleColor()) === '#e83428').toBe(name === theme)
  }
  await page.click('nav >> text=Tools')
  // A page that is closed while it loads files reports an error.
  expect(errors.filter((text) => !text.startsWith('TypeError: Failed to fetch'))).toEqual([])
})

test('a group on the map has a panel for as long as one of its widgets is shown', async () => {
  const widgets = ['Demo', 'Simple'].map((name) => ({ uri: `widgets/samplewidgets/${name}/Widget` }))
  const group = {
    label: 'Both',
    widgets,
    panel: { position: { left: 60, top: 60, width: 300, height: 300 } },
  }
  const { page } = await openNext({ ...config, widgetOnScreen: { groups: [group] } })
  const shown = page.frameLocator('#application').locator('.kesto-panel .kesto-widget')
  const panel = page.frameLocator('#application').locator('.kesto-panel')
  await expect.poll(() => shown.count()).toBe(2)
  const click = (name: string) => page.locator(`#widgets .inner:has-text("${name}") input`).click()
  await click('Demo')
  await expect.poll(() => shown.count()).toBe(1)
  await click('Simple')
  await expect.poll(() => panel.count()).toBe(0)
  await click('Demo')
  await expect.poll(() => shown.count()).toBe(1)
})

test('confirmed settings are kept, even with another theme', async () => {
  const { page, errors } = await openNext({
    ...config,
    theme: { name: 'FoldableTheme' },
    widgetOnScreen: {
      widgets: [
        { uri: 'themes/FoldableTheme/widgets/HeaderController/Widget' },
        { uri: 'widgets/Splash/Widget', visible: false },
      ],
    },
    widgetPool: {
      widgets: [{ uri: 'widgets/LayerList/Widget' }],
      groups: [{ label: 'Both', widgets: [{ uri: 'widgets/Draw/Widget' }, { uri: 'widgets/Print/Widget' }] }],
    },
  })
  const dialog = page.frameLocator('#application').locator('.kesto-popup:not([inert])')
  /** Clicks boxes on a settings page, closes it, and returns the labels of the boxes that were checked then. */
  const edit = async (widget: string, button: 'OK' | 'Cancel', ...boxes: string[]) => {
    await page.locator(`#widgets li:has-text("${widget}") .settings`).click()
    await dialog.waitFor()
    // The panel is inert, because another theme or the preview would discard what the user enters.
    await expect.poll(() => page.locator('#panel[inert]').count()).toBe(1)
    for (const box of boxes) await dialog.getByText(box, { exact: true }).click()
    const checked = await dialog.locator('.kesto-checkbox:has([aria-checked=true])').allInnerTexts()
    await dialog.locator('.kesto-btn:visible', { hasText: button }).click()
    await dialog.waitFor({ state: 'detached' })
    return checked
  }
  const option = 'Let users choose not to see it again'
  expect(await edit('Splash', 'OK')).toContain(option)
  await edit('Splash', 'OK', option)
  expect(await edit('Splash', 'Cancel')).not.toContain(option)

  const checked = await edit('Layer List', 'OK', 'Transparency')
  await edit('Layer List', 'Cancel', 'Zoom To')
  expect(await edit('Layer List', 'Cancel')).toEqual(checked)

  const useTheme = async (name: string) => {
    await page.click('nav >> text=Look')
    await page.selectOption('#theme', name)
    await page.click('nav >> text=Tools')
  }
  const waitUntilShown = (selector: string) => page.frameLocator('#application').locator(selector).waitFor()
  await useTheme('BillboardTheme')
  await waitUntilShown('.kesto-widget-onscreen-icon[title="Layer List"]')
  const other = await edit('Layer List', 'OK', 'Zoom To')
  await useTheme('FoldableTheme')
  await waitUntilShown('.icon-node[title="Layer List"]')
  // The author's groups are in the list, whatever panel the theme uses for them.
  await page.getByRole('button', { name: 'Move Both up' }).waitFor()
  expect(await edit('Layer List', 'Cancel')).toEqual(other)
  expect(other).not.toEqual(checked)
  expect(errors).toEqual([])
})

test("the builder sets the header's logo and links, and removes a tool that was added by mistake", async () => {
  const { page } = await openNext({
    ...town,
    map: mapBelowHeader,
    links: [{ label: 'Parks', url: '/parks', theirs: 1 }],
    widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
  })
  const application = page.frameLocator('#application')
  await waitForMapFrame(page, 'config')
  await page.click('nav >> text=Map')
  await page.fill('#logo', 'images/shortcut.png')
  await page.click('#add-link')
  await page.getByLabel('Name', { exact: true }).last().fill('Town hall')
  await page.getByLabel('URL', { exact: true }).last().fill('https://www.example.org/')
  await page.keyboard.press('Tab')
  await application.getByRole('link', { name: 'Town hall' }).waitFor()
  await expect.poll(() => application.locator('img[src$="images/shortcut.png"]').count()).toBe(1)

  await page.click('nav >> text=Tools')
  const add = (name: string) => page.getByRole('button', { name: `Add ${name} to the map` }).click()
  const icon = (name: string) => application.locator(`.kesto-widget-onscreen-icon[title="${name}"]`)
  for (const name of ['Summary', 'Simple']) {
    await add(name)
    await icon(name).waitFor()
  }
  // Neither icon covers the other.
  for (const name of ['Simple', 'Summary']) await icon(name).click({ trial: true })
  await page.getByRole('button', { name: 'Remove Summary' }).click()
  await icon('Summary').waitFor({ state: 'detached' })
  const { logo, links, widgetOnScreen } = await save(page)
  expect([logo, links]).toEqual([
    'images/shortcut.png',
    [
      { label: 'Parks', url: '/parks', theirs: 1 },
      { label: 'Town hall', url: 'https://www.example.org/' },
    ],
  ])
  const uris = widgetOnScreen.widgets.flatMap(({ uri }: { uri?: string }) => uri ?? [])
  expect(uris).toEqual([headerOf('FoldableTheme').uri, 'widgets/samplewidgets/Simple/Widget'])
})

test('an application that is saved in the portal stays open, even after a reload, and is only one item', async () => {
  const { page, errors } = await openApplication('builder/?appid=mapping-application')
  const application = page.frameLocator('#application')
  await application.locator('.kesto-widget-zoomslider').waitFor()
  await page.click('nav >> text=Map')
  const title = `Trial ${Date.now()}`
  const fill = async (field: string, text: string) => {
    await page.fill(field, text)
    await page.press(field, 'Enter')
  }
  await fill('#title', title)
  await page.selectOption('#map', 'world-cities')
  await expect.poll(() => page.frame({ url: /mode=config/ })!.title()).toBe(title)
  await page.route('**/addItem', (route) => route.fetch().then(() => route.abort()))
  const [signIn] = await Promise.all([page.waitForEvent('popup'), page.click('#copy')])
  // The user can keep working in the meantime.
  const newTitle = `${title}, signed in`
  await fill('#title', newTitle)
  await expect.poll(() => page.frame({ url: /mode=config/ })!.title()).toBe(newTitle)
  const { username, password } = inject('accounts').publisher
  await signIn.fill('[name=username]', username)
  await signIn.fill('[name=password]', password)
  await signIn.press('[name=password]', 'Enter')
  // The portal has already saved it, and saving again doesn't create another item.
  await page.getByText('can’t be reached').waitFor()
  await page.unroute('**/addItem')
  await page.click('#copy')
  const savedLink = page.locator('#message a', { hasText: newTitle })
  await savedLink.waitFor()
  const getItemId = () => new URL(page.url()).searchParams.get('appid')!
  const id = getItemId()
  expect(id).not.toBe('mapping-application')
  // Earlier entries in the history are updated, too. Otherwise, a reload there would open the old application.
  await page.goBack()
  await expect.poll(getItemId).toBe(id)
  expect(new URL(page.url()).hash).toBe('')

  await fill('#subtitle', 'Of our own')
  await page.route('**/update', (route) => route.fulfill({ body: '{}' }))
  await page.click('#publish')
  await page.getByText('The portal couldn’t save the application.').waitFor()
  await page.unroute('**/update')
  await page.click('#publish')
  await savedLink.waitFor()
  await page.reload()
  await waitForMapFrame(page, 'config')
  expect(await page.inputValue('#subtitle')).toBe('Of our own')
  // The list includes items that only their owner can see, because the portal knows the user.
  const ownItems = page.locator('#source option', { hasText: title })
  await expect
    .poll(() => ownItems.evaluateAll((all) => all.map((option) => (option as HTMLOptionElement).value)))
    .toEqual([`appid=${id}`])
  expect(await page.isVisible('#sign-in')).toBe(false)

  // If another window has changed the item in the meantime, the user is asked before it is overwritten.
  const token = await getToken(username, password)
  const item = `${inject('services')}/portal/sharing/rest/content`
  const text = JSON.stringify({ ...config, title: 'Of another window' })
  await page.request.post(`${item}/users/${username}/items/${id}/update`, {
    form: { f: 'json', token, text },
  })
  const [question] = await Promise.all([
    page.waitForEvent('dialog'),
    page.click('#publish', { noWaitAfter: true }),
  ])
  await question.dismiss()
  const stored = async () => (await page.request.get(`${item}/items/${id}/data?f=json&token=${token}`)).json()
  expect(await stored()).toMatchObject({ title: 'Of another window' })
  page.once('dialog', (dialog) => void dialog.accept())
  await page.click('#publish')
  await savedLink.waitFor()

  // The preview is another page, but has the same user.
  await page.click('#preview')
  const preview = await waitForMapFrame(page, 'preview')
  const previewUser = await preview.evaluate(
    `import('kesto/tokenUtils').then((module) => module.default.getPortalCredential('/portal')?.userId)`,
  )
  expect(previewUser).toBe(username)

  // The portal's page doesn't ask the user to sign in again, either.
  const itemPage = await page.request.get(`${inject('services')}/portal/home/item.html?id=${id}`)
  const [, link] = /href="([^"]+panelview[^"]+)"/.exec(await itemPage.text())!
  await page.goto(inject('services') + link)
  await page.waitForFunction('globalThis._viewerMap?.itemId === "world-cities"')

  await page.goto(
    `${inject('services')}/portal/apps/panelview/?id=${id}&token=${await getToken(username, password)}`,
  )
  await page.waitForFunction('globalThis._viewerMap?.itemId === "world-cities"')
  expect(await page.title()).toBe(newTitle)
  expect(page.url()).not.toContain('token')
  const expected = ['ERR_FAILED', 'can’t be reached', 'couldn’t save']
  expect(errors).toEqual(expected.map((text) => expect.stringContaining(text)))
})

test("files in the application's folder open by name, and the author can rename a tool", async () => {
  const { page } = await openApplication('builder/#tools')
  await waitForMapFrame(page, 'config')
  await page.selectOption('#source', 'cities')
  await expect.poll(() => page.inputValue('#title')).toBe('Cities over 1 Million')
  await page.reload()
  const application = await waitForMapFrame(page, 'config')
  expect(await page.inputValue('#title')).toBe('Cities over 1 Million')

  const rename = async (from: string, to: string) => {
    await page.locator('#widgets li', { hasText: from }).locator('.rename').click()
    const dialog = page.frameLocator('#application').locator('.kesto-popup:not([inert])')
    await dialog.getByLabel('Name').fill(to)
    await page.keyboard.press('Enter')
    await dialog.waitFor({ state: 'detached' })
    const { widgetPool } = await save(page)
    return widgetPool.widgets.find(({ uri }: { uri: string }) => uri === 'widgets/Legend/Widget').label
  }
  expect(await rename('Legend', 'What it means')).toBe('What it means')
  await application.locator('[title="What it means"]').first().waitFor()
  // The widget's own name depends on the user's language, so it isn't saved.
  expect(await rename('What it means', '')).toBe(undefined)
})

test('if two applications are selected, the last one opens, even if the first one loads more slowly', async () => {
  const { page, errors } = await openApplication('builder/')
  await waitForMapFrame(page, 'config')
  let respond = () => {}
  await page.route('**/configs/cities.json', async (route) => {
    await new Promise<void>((resolve) => (respond = resolve))
    await route.continue()
  })
  await page.selectOption('#source', 'cities')
  await page.getByText('Opening...').waitFor()
  await page.route(/mode=config/, () => {})
  await page.selectOption('#source', 'control')
  const opened = () => new URL(page.url()).searchParams.get('config')
  await expect.poll(opened).toBe('configs/control.json')
  const lateResponse = page.waitForEvent('requestfinished', (request) =>
    request.url().endsWith('cities.json'),
  )
  respond()
  await lateResponse
  await page.waitForTimeout(200)
  expect([opened(), errors]).toEqual(['configs/control.json', []])
})

test("a new application doesn't wait for changes to the old one, and keeps what the user types meanwhile", async () => {
  const { page } = await openApplication('builder/?config=configs/city.json')
  await waitForMapFrame(page, 'config')
  // This theme never loads.
  await page.route('**/themes/BillboardTheme/**', () => {})
  await page.click('nav >> text=Look')
  await page.selectOption('#theme', 'BillboardTheme')
  let respond = () => {}
  await page.route(/mode=config/, async (route) => {
    await new Promise<void>((resolve) => (respond = resolve))
    await route.continue()
  })
  page.once('dialog', (dialog) => void dialog.accept())
  await page.selectOption('#source', 'control')
  await page.click('nav >> text=Map')
  await expect.poll(() => page.locator('#links li').count()).toBe(0)
  await page.fill('#title', 'Typed early')
  await page.click('#add-link')
  await page.fill('#links [placeholder=URL]', '/mine')
  await page.press('#links [placeholder=URL]', 'Enter')
  respond()
  await waitForMapFrame(page, 'config')
  const original = JSON.parse(
    await (await page.request.get(`${inject('services')}/configs/control.json`)).text(),
  )
  expect(await save(page)).toEqual({
    ...original,
    title: 'Typed early',
    links: [...(original.links ?? []), { label: '/mine', url: '/mine' }],
  })
})

test("saving a portal item as a file doesn't update the item, so the browser asks before it leaves the page", async () => {
  const { page } = await openApplication('builder/?appid=mapping-application')
  await waitForMapFrame(page, 'config')
  await page.fill('#title', 'In a file')
  await page.press('#title', 'Enter')
  expect(await save(page)).toMatchObject({ title: 'In a file' })
  const dialogTypes: string[] = []
  page.once('dialog', (dialog) => {
    dialogTypes.push(dialog.type())
    void dialog.dismiss()
  })
  await page.evaluate('void location.reload()')
  await expect.poll(() => dialogTypes).toEqual(['beforeunload'])
})

test('changes are made one after the other, however slow the responses, and saving waits for them', async () => {
  // Only the second response is late. The application needs the first one, and the list of tools the second.
  const delays = [0, 5500]
  const { page, errors } = await openApplication('builder/?config=configs/city.json#tools', {
    reducedMotion: 'reduce',
    serve: (page) =>
      page.route(/\/(themes|widgets)\/.*\.json$/, async (route) => {
        const isList = route.request().url().endsWith('widgets-manifest.json')
        const delay = isList ? delays.shift() : undefined
        await new Promise((resolve) => setTimeout(resolve, delay ?? 500))
        await route.continue()
      }),
  })
  await page.locator('#more li:has-text("Bookmark")').waitFor()
  expect(delays).toEqual([])
  const before = await save(page)
  await page.click('nav >> text=Look')
  for (const theme of ['BillboardTheme', 'TabTheme']) await page.selectOption('#theme', theme)
  await page.click('nav >> text=Tools')
  await page.click('#more li:has-text("Bookmark") .menu')
  await page.locator('#widgets li:has-text("Legend") input').uncheck()
  await page.locator('#widgets li:has-text("What’s Nearby") .up').click()
  await page.click('nav >> text=Map')
  await page.fill('#title', 'Later')
  await page.press('#title', 'Enter')
  const after = await save(page)
  expect([after.title, after.theme.name, await page.inputValue('#title')]).toEqual([
    'Later',
    'TabTheme',
    'Later',
  ])
  const menuOf = ({
    widgetPool: { widgets },
  }: typeof after): { id: string; config?: object; visible?: false }[] =>
    widgets.sort((a: { index: number }, b: { index: number }) => a.index - b.index)
  const expected = menuOf(before).map((tool) => (tool.id === 'legend' ? { ...tool, visible: false } : tool))
  // “What’s Nearby” moves up, even though the tool above it had the same index.
  const index = expected.findIndex(({ id }) => id === 'nearby')
  expected.splice(index - 1, 0, ...expected.splice(index, 1))
  const settingsOf = ({ id, config, visible }: (typeof expected)[0]) => ({ id, config, visible })
  expect(menuOf(after).slice(0, -1).map(settingsOf)).toEqual(expected.map(settingsOf))
  expect(menuOf(after).at(-1)).toMatchObject({ uri: 'widgets/Bookmark/Widget' })
  expect(errors).toEqual([])

  // The browser also asks before it leaves the page while a change is pending.
  const dialogTypes: string[] = []
  page.once('dialog', (dialog) => {
    dialogTypes.push(dialog.type())
    void dialog.dismiss()
  })
  await page.click('nav >> text=Look')
  await page.selectOption('#theme', 'BoxTheme')
  await page.evaluate('void location.reload()')
  await expect.poll(() => dialogTypes).toEqual(['beforeunload'])
})

test('bookmarks in this browser are deleted only if the author changes the widget’s settings and confirms it', async () => {
  const { page } = await openNext({
    ...config,
    widgetOnScreen: { widgets: [{ uri: 'widgets/Bookmark/Widget' }] },
  })
  await waitForMapFrame(page, 'config')
  const records = { 'Bookmark.2D': '["Bookmark.2D.Mine"]', 'Bookmark.2D.Mine': '{"name":"Mine"}' }
  const readRecords = () =>
    page.evaluate(() => Object.fromEntries(Object.entries(localStorage).filter(([key]) => /^Book/.test(key))))
  await page.evaluate((records) => Object.assign(localStorage, records), records)
  const dialogTypes: string[] = []
  const confirm = async (isAccepted: boolean, change?: 'Delete') => {
    page.once('dialog', (dialog) => {
      dialogTypes.push(dialog.type())
      void (isAccepted ? dialog.accept() : dialog.dismiss())
    })
    await page.locator('#widgets li:has-text("Bookmark") .settings').click()
    const dialog = page.frameLocator('#application').locator('.kesto-popup:not([inert])')
    await dialog.waitFor()
    if (change) await dialog.getByRole('button', { name: change }).first().click()
    await dialog.locator('.kesto-btn:visible', { hasText: 'OK' }).click()
    await dialog.waitFor({ state: 'detached' })
    page.removeAllListeners('dialog')
  }
  await confirm(true)
  expect([dialogTypes, await readRecords()]).toEqual([[], records])
  await confirm(false, 'Delete')
  expect([dialogTypes, await readRecords()]).toEqual([['confirm'], records])
  await confirm(true, 'Delete')
  expect([dialogTypes, await readRecords()]).toEqual([['confirm', 'confirm'], {}])
})

/** Settings for widgets whose settings pages don't accept the defaults, because something has to be selected first. */
const requiredSettings: Record<string, object> = {
  'widgets/BatchAttributeEditor/Widget': {
    updateLayers: [{ id: 'requests', name: 'Citizen Requests' }],
    commonFields: [{ name: 'STATUS', alias: 'Status' }],
  },
  'widgets/DaradaRevuduv/Widget': {
    vqsUrl: '/server/rest/services/DataReview/MapServer/exts/Vettra',
    sessionID: 2,
    includeReportedBy: 'default',
    defaultUserName: 'Ann',
  },
  'widgets/DarUzuzur/Widget': {
    enrichLayers: [{ id: 'land.7', label: 'Zoning', fields: [{ fieldName: 'ZONE', label: 'Zone' }] }],
  },
  'widgets/DistrictLookup/Widget': {
    precinctLayerInfo: { url: '/server/rest/services/Districts/MapServer/0' },
    pollingPlaceLayerInfo: { url: '/server/rest/services/Districts/MapServer/3', relationShipId: 2 },
  },
  'widgets/NearMe/Widget': {
    searchLayers: [{ url: '/server/rest/services/Neighbourhood/MapServer/0', title: 'Schools' }],
  },
  'widgets/ZazodiraDaviravad/Widget': {
    vqsSOEURL: '/server/rest/services/DataReview/MapServer/exts/Vettra',
    includeGeographicFilter: 'true',
  },
}

/** Settings for layers that the map no longer has. */
const lostLayerSettings: Record<string, object> = {
  'widgets/ImageMeasurement/Widget': {
    ImageMeasurement: { layerTitle: 'Lost', displayOperations: ['corvaneMensurationPoint'] },
  },
  'widgets/IncidentAnalysis/Widget': {
    tabs: [{ label: '', type: 'closest', layers: 'Lost', advConfig: { url: '/lost/0', fields: [] } }],
  },
  'widgets/InfoSummary/Widget': {
    layerInfos: [{ id: 'lost', layer: 'Lost', label: 'Lost', url: '/lost/0', refresh: false }],
  },
  'widgets/SituationAwareness/Widget': {
    saveEnabled: true,
    editLayer: 'lost',
    editTemplate: { name: 'Fire', prototype: { attributes: { KIND: 'fire' } } },
  },
  'widgets/Stream/Widget': { streamLayers: [{ layerId: 'lost', layerName: 'Lost', clear: false }] },
  'widgets/Summary/Widget': {
    summaryLayer: { id: 'lost', name: 'Lost', url: 'lost', filterField: 'KIND', fields: [] },
  },
  'widgets/Swipe/Widget': { style: 'scope', layer: 'lost' },
}

test("every settings page returns what it was given, including settings that it doesn't know", async () => {
  const read = async (path: string) => (await fetch(`${inject('services')}/${path}`)).json()
  const uris: string[] = await read('builder/widgets.json')
  const planning = await read('configs/planning.json')
  const isTask = ({ uri }: { uri: string }) => uri === 'widgets/Geoprocessing/Widget'
  const settings: typeof requiredSettings = {
    ...requiredSettings,
    ...lostLayerSettings,
    'widgets/Geoprocessing/Widget': planning.widgetPool.widgets.find(isTask).config,
  }
  const widgets = uris.map(async (uri) => {
    const stored = await read(uri.replace(/Widget$/, 'config.json')).catch(() => ({}))
    return { uri, config: { ...stored, ...settings[uri], theirs: { kept: 1 } } }
  })
  const { page, errors } = await openNext({
    ...town,
    theme: { name: 'FoldableTheme' },
    map: mapBelowHeader,
    widgetOnScreen: { widgets: [headerOf('FoldableTheme', { theirs: { kept: 1 } })] },
    widgetPool: { widgets: await Promise.all(widgets) },
  })
  await stopDrawing(await waitForMapFrame(page))
  // The builder must not load these files now: after an update, they would be of another version.
  const isModule = ({ pathname }: URL) => /^\/(corvane|kesto|themes|toolkit)\/.*\.js$/.test(pathname)
  await page.route(isModule, (route) => route.abort())
  const buttons = page.locator('#widgets .settings')
  await buttons.first().waitFor()
  const confirmAll = async () => {
    const keys = await buttons.evaluateAll((all) => all.map((button) => button.dataset['key']!))
    for (const key of keys) await confirmSettings(page, key)
    const { widgetOnScreen, widgetPool } = await save(page)
    return [...widgetOnScreen.widgets, ...widgetPool.widgets] as { uri: string; config: object }[]
  }
  const confirmed = await confirmAll()
  expect(confirmed).toHaveLength(uris.length + 1)
  for (const [uri, config] of Object.entries(lostLayerSettings))
    expect(confirmed.find((widget) => widget.uri === uri)?.config).toMatchObject(config)
  // By design, Draw stores only the three settings of its page.
  for (const { uri, config } of confirmed)
    if (uri !== 'widgets/Draw/Widget') expect(config).toMatchObject({ theirs: { kept: 1 } })
  expect(await confirmAll()).toEqual(confirmed)
  expect(errors.filter((text) => !text.includes('404'))).toEqual([])

  // A theme without a menu only has slots for some tools. The others are kept, and can be added to the map.
  await page.click('nav >> text=Look')
  await page.selectOption('#theme', 'BillboardTheme')
  await page.click('nav >> text=Tools')
  const hiddenTools = page.locator('#widgets section:has-text("Not shown") li')
  await expect.poll(() => hiddenTools.count()).toBeGreaterThan(1)
  const [count, name] = [await hiddenTools.count(), await hiddenTools.first().locator('.name').innerText()]
  await hiddenTools.first().locator('button').click()
  await expect.poll(() => hiddenTools.count()).toBe(count - 1)
  await page.frameLocator('#application').locator(`.kesto-widget-onscreen-icon[title="${name}"]`).waitFor()
  await page.unroute(isModule)
}, 180_000)

test('nothing is discarded without asking the author, and an error in a file is reported with its line', async () => {
  const { page } = await openApplication('builder/', { config })
  await waitForMapFrame(page, 'config')
  const dialogTypes: string[] = []
  page.on('dialog', (dialog) => {
    dialogTypes.push(dialog.type())
    void dialog.dismiss()
  })
  const openText = (text: string) =>
    page.setInputFiles('#file', {
      name: 'mine.json',
      mimeType: 'application/json',
      buffer: Buffer.from(text),
    })
  await openText('{\n  "title": "Mine",\n  map }')
  await page.waitForSelector('#message >> text=/mine.json .*line 3/')
  await openText(JSON.stringify({ ...config, title: 'Mine' }))
  await expect.poll(() => page.inputValue('#title')).toBe('Mine')

  await page.fill('#title', 'Last updated')
  await page.press('#title', 'Enter')
  await page.selectOption('#source', 'config.json')
  await expect.poll(() => dialogTypes).toEqual(['confirm'])
  await page.evaluate('void location.reload()')
  await expect.poll(() => dialogTypes).toEqual(['confirm', 'beforeunload'])
  expect(await page.inputValue('#title')).toBe('Last updated')
  expect(await save(page)).toMatchObject({ title: 'Last updated' })
  await page.reload()
  expect(dialogTypes).toHaveLength(2)

  // The preview doesn't discard what the user has drawn on the map without asking, either.
  const frame = await waitForMapFrame(page, 'config')
  await frame.evaluate(() => addEventListener('beforeunload', (event) => event.preventDefault()))
  await page.click('#preview')
  expect([dialogTypes.slice(2), await page.innerText('#preview')]).toEqual([['confirm'], 'Preview'])
  expect(await frame.evaluate('_viewerMap.loaded')).toBe(true)
})

test.each(['error', 'silence'] as const)(
  "the builder opens under its own content security policy, even if the portal's search fails (%s)",
  async (failure) => {
    const search = '**/sharing/rest/search?**'
    const { page, errors } = await openApplication('builder/', {
      config,
      failingRequests: [search, failure],
      bypassCSP: false,
    })
    await page.frameLocator('#application').locator('[data-widget-name="Demo"]').waitFor()
    const maps = page.locator('#map-and-title')
    if (failure === 'error') await maps.getByText('The maps in the portal couldn’t be listed.').waitFor()
    expect(await page.locator('#map option').count()).toBe(1)
    await page.unroute(search)
    // Some portals return fewer items at a time than requested.
    await page.route(search, (route) =>
      route.continue({ url: route.request().url().replace('num=100', 'num=2') }),
    )
    await maps.getByRole('button', { name: 'Try again' }).click()
    await expect.poll(() => page.locator('#map option').count()).toBeGreaterThan(5)
    expect(await page.inputValue('#map')).toBe('demonstration')
    expect(errors.filter((text) => !text.includes('couldn’t be listed'))).toEqual([])
  },
)

test("in a narrow window, tools don't move to the positions for phones", async () => {
  const { page } = await openApplication('builder/#tools', {
    config: {
      ...config,
      mobileLayout: { widgetOnScreen: { widgets: [{ position: { right: 1, bottom: 2 } }] } },
    },
    viewport: { width: 800, height: 800 },
  })
  await page.locator('#widgets li:has-text("Demo") input').uncheck()
  await page.frameLocator('#application').locator('[data-widget-name="Demo"]').waitFor({ state: 'detached' })
  const [demo, other] = config.widgetOnScreen.widgets
  expect((await save(page)).widgetOnScreen.widgets).toEqual([{ ...demo, visible: false }, other])
})

test("if the application can't start, it says so in its frame, with a button to try again", async () => {
  const portal = '**/portals/self?**'
  const { page } = await openApplication('builder/', { config, failingRequests: [portal, 'broken'] })
  await page.locator('#stage').getByText("can't be reached").waitFor()
  await page.unroute(portal)
  await page.locator('#stage').getByRole('button', { name: 'Try again' }).click()
  await waitForMapFrame(page, 'config')
  await expect.poll(() => page.inputValue('#map')).toBe('demonstration')
})

async function getToken(username: string, password: string): Promise<string> {
  const response = await fetch(`${inject('services')}/portal/sharing/rest/generateToken`, {
    method: 'POST',
    body: new URLSearchParams({ f: 'json', username, password }),
  })
  return ((await response.json()) as { token: string }).token
}
