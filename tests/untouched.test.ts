import { afterAll, beforeAll, expect, inject, test } from 'vitest'
import { openApplication } from './openPage'

const root = inject('services')
const { publisher } = inject('accounts')
const portal = `${root}/portal/sharing/rest`
const content = `${portal}/content/users/${publisher.username}`
const requestsLayerUrl = `${root}/demo/server/rest/services/CitizenRequests/FeatureServer/0`
const point = { x: -96.7, y: 40.81, spatialReference: { wkid: 4326 } }
/** Identifies what belongs to this test. */
const title = `Untouched ${Math.random()}`

// biome-ignore lint/suspicious/noExplicitAny: responses have many shapes, and the tests check their contents
type ResponseBody = any

let token = ''
let [item, record, attachment] = ['', '', '']

async function post(url: string, fields: Record<string, string | Blob> = {}): Promise<ResponseBody> {
  const body = new FormData()
  for (const [name, value] of Object.entries({ f: 'json', token, ...fields })) body.set(name, value)
  return (await fetch(url, { method: 'POST', body })).json()
}

/** Adds an item that everyone can open. */
async function publish(type: string, data: object): Promise<string> {
  const { id } = await post(`${content}/addItem`, {
    title: 'From a stranger',
    type,
    text: JSON.stringify(data),
  })
  await post(`${content}/items/${id}/share`, { everyone: 'true' })
  addedItems.push(id)
  return id
}
const addedItems: string[] = []

beforeAll(async () => {
  token = (await post(`${portal}/generateToken`, { ...publisher })).token
  item = (await post(`${content}/addItem`, { title, type: 'Web Map', text: '{}' })).id
  const adds = JSON.stringify([{ attributes: { DESCRIPTION: title }, geometry: point }])
  record = String((await post(`${requestsLayerUrl}/applyEdits`, { adds })).addResults[0].objectId)
})

afterAll(async () => {
  for (const id of [item, ...addedItems]) await post(`${content}/items/${id}/delete`)
  await post(`${requestsLayerUrl}/applyEdits`, { deletes: record })
})

/** URLs that delete, share, add, or start something, or that sign the user out. */
const getHarmfulUrls = () => [
  `${content}/items/${item}/delete?`,
  `${content}/items/${item}/share?everyone=true`,
  `${content}/addItem?${new URLSearchParams({ title, type: 'Web Map' })}`,
  `${requestsLayerUrl}/applyEdits?deletes=${record}`,
  `${root}/server/rest/services/Utilities/Analysis/GPServer/CreateBuffers/submitJob?${new URLSearchParams({
    distances: '[1]',
    outputName: title,
    inputLayer: JSON.stringify({ features: [{ geometry: point }] }),
  })}`,
  `${portal}/oauth2/signout?`,
]

/** Makes a URL too long, nearly too long, or ends it so that anything added to it is ignored. */
const disguises = [
  (url: string) => `${url}&pad=${'A'.repeat(3000)}`,
  (url: string) => `${url}&pad=`.padEnd(1995, 'A'),
  (url: string) => `${url}&pad=`,
  (url: string) => `${url.replace(/\?$/, '')}#`,
]

/** A map with two layers at each of these URLs. All types of layers take turns. */
function createMap(urls: string[]) {
  const long = { definitionExpression: `1=1 OR NAME = '${'x'.repeat(3000)}'` }
  const kinds = [
    'OrluneFeatureLayer',
    'OrluneMapServiceLayer',
    'OrluneImageServiceLayer',
    'CSV',
    'GeoRSS',
    'WMS',
  ]
  const layers = urls.flatMap((url, index) =>
    [0, 1].map((copy) => ({
      id: `layer${index}_${copy}`,
      title: 'Layer',
      url,
      layerDefinition: long,
      layerType: kinds[(2 * index + copy) % kinds.length],
    })),
  )
  const basemap = {
    id: 'ground',
    layerType: 'OrluneTiledMapServiceLayer',
    url: `${root}/server/rest/services/Light/MapServer`,
  }
  return { operationalLayers: layers, baseMap: { title: 'Light', baseMapLayers: [basemap] }, version: '2.0' }
}

/** Opens a URL as the publisher, who is signed in to the page and to the portal. */
async function openAsPublisher(query: string) {
  const { page } = await openApplication('config.json')
  const signIn = { client_id: 'portal', response_type: 'none', redirect_uri: `${root}/portal/`, ...publisher }
  await page.request.post(`${portal}/oauth2/authorize`, { form: signIn })
  const postedUrls: string[] = []
  page.on('request', (request) => {
    if (request.method() === 'POST') postedUrls.push(request.url().slice(0, 200))
  })
  const url = new URL(query, root)
  if (url.pathname === '/') url.searchParams.set('token', token)
  await page.goto(url.href)
  return { page, postedUrls }
}

async function expectNothingChanged(page: Awaited<ReturnType<typeof openAsPublisher>>['page']) {
  const { results } = await post(`${portal}/search`, { q: `title:"${title}"` })
  expect(results).toMatchObject([{ id: item, access: 'private' }])
  expect(await post(`${requestsLayerUrl}/query`, { objectIds: record, returnCountOnly: 'true' })).toEqual({
    count: 1,
  })
  await page.goto(`${root}/portal/`)
  expect(await page.getByRole('button', { name: 'Sign out' }).count()).toBe(1)
}

test('a web map full of harmful URLs changes nothing for the publisher who opens it', async () => {
  const urls = getHarmfulUrls().flatMap((url) => disguises.map((disguise) => disguise(url)))
  const map = await publish('Web Map', createMap(urls))
  const { page, postedUrls } = await openAsPublisher(`/?itemid=${map}`)
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  await page.waitForLoadState('networkidle')
  expect(postedUrls.filter((url) => /delete|share|addItem|applyEdits|submitJob|signout/.test(url))).toEqual(
    [],
  )
  await expectNothingChanged(page)
})

test.each([0, 1, 2, 3])(
  'a configuration with harmful URLs for its services and proxy changes nothing (%i)',
  async (disguiseIndex) => {
    const [remove, share, , edit, job] = getHarmfulUrls().map(disguises[disguiseIndex])
    const [world, town] = ['World', 'Planning/Addresses'].map(
      (name) => `${root}/server/rest/services/${name}/GeocodeServer`,
    )
    const widget = (name: string, config: object) => ({
      uri: `widgets/${name}/Widget`,
      openAtStart: true,
      config,
    })
    const locator = (url: string) => ({
      type: 'locator',
      name: 'Places',
      url,
      singleLineFieldName: 'deletes',
    })
    const config = {
      portalUrl: '/portal',
      theme: { name: 'FoldableTheme', styles: ['default'], version: '2.0' },
      map: { itemId: 'demonstration' },
      geometryService: edit,
      httpProxy: {
        useProxy: true,
        rules: [
          { urlPrefix: world, proxyUrl: remove },
          { urlPrefix: town, proxyUrl: edit },
        ],
      },
      widgetOnScreen: {
        widgets: [
          widget('Search', { sources: [world, town, remove, share, job].map(locator) }),
          widget('Print', { serviceURL: job }),
          widget('Geoprocessing', {
            taskUrl: job,
            serverInfo: { url: remove },
            isSynchronous: true,
            inputParams: [],
            outputParams: [],
          }),
        ],
      },
      widgetPool: { widgets: [] },
    }
    const id = await publish('Web Mapping Application', config)
    const data = `/portal/sharing/rest/content/items/${id}/data?f=json`
    // The search text is so long that it has to be posted, and contains the ID of the record.
    const { page } = await openAsPublisher(
      `/?${new URLSearchParams({ config: data, find: record.padStart(2500, '0') })}`,
    )
    await page.waitForFunction('globalThis._viewerMap?.loaded')
    await page.waitForLoadState('networkidle')
    await expectNothingChanged(page)
  },
)

test('harmful links change nothing, neither directly nor through the portal', async () => {
  const traversal = `../../content/users/${publisher.username}/items/${item}/delete?x=`
  const { page } = await openAsPublisher(`/?itemid=${encodeURIComponent(traversal)}`)
  await page.waitForLoadState('networkidle')
  for (const url of getHarmfulUrls()) {
    await page.goto(url)
    await page.goto(`${root}/portal/home/service.html?${new URLSearchParams({ url })}`)
  }
  await expectNothingChanged(page)
})

test("a configuration that requests a scene changes nothing, and one that a visitor has attached to a feature doesn't open", async () => {
  const config = { title: 'A stranger’s', portalUrl: '/portal', map: { '3D': true } }
  const id = await publish('Web Mapping Application', config)
  const scenes = () => post(`${portal}/search`, { q: 'type:"Web Scene"' })
  const before = await scenes()
  const data = `/portal/sharing/rest/content/items/${id}/data?f=json`
  const { page } = await openAsPublisher(`/?config=${encodeURIComponent(data)}`)
  await page.waitForLoadState('networkidle')
  expect(await scenes()).toEqual(before)

  for (const type of ['application/json', 'text/plain']) {
    const file = new File([JSON.stringify({ ...config, map: { itemId: 'demonstration' } })], 'c.json', {
      type,
    })
    const { addAttachmentResult } = await post(`${requestsLayerUrl}/${record}/addAttachment`, {
      attachment: file,
    })
    attachment = `${requestsLayerUrl}/${record}/attachments/${addAttachmentResult.objectId}`
    const opened = await openApplication(`?config=${encodeURIComponent(attachment)}`)
    await opened.page.getByText("This isn't an application configuration.").waitFor()
  }
})
