import { expect, inject, test } from 'vitest'

const portal = `${inject('services')}/portal/sharing/rest`

interface Layer {
  url?: string
  title: string
  type?: string
}

test('every web map has a thumbnail, and its services exist', async () => {
  const { results } = await read(`${portal}/search?q=type:"Web Map"&num=100`)
  // Maps that other tests publish at the same time have hexadecimal IDs.
  const isBuiltIn = (id: string) => !/^[\da-f]{32}$/.test(id) && id !== 'troubled-layers'
  const maps = results.filter(({ id }: { id: string }) => isBuiltIn(id))
  expect(maps.length).toBeGreaterThan(8)
  const idsByUrl = new Map<string, string>()
  for (const { id, thumbnail } of maps) {
    const data = await read(`${portal}/content/items/${id}/data`)
    const layers: Layer[] = [...data.baseMap.baseMapLayers, ...data.operationalLayers, ...(data.tables ?? [])]
    for (const { url, type } of layers) if (url && !type) idsByUrl.set(url, id)
    const image = await fetch(`${portal}/content/items/${id}/info/${thumbnail}`)
    expect(image.headers.get('content-type'), id).toBe('image/png')
    expect((await image.arrayBuffer()).byteLength, id).toBeGreaterThan(2000)
  }
  const failed: string[] = []
  const secured: string[] = []
  for (const [url, id] of idsByUrl) {
    const { error } = await read(`${url}?f=json`)
    if (error) (error.code === 499 ? secured : failed).push(`${id}: ${new URL(url).pathname} ${error.code}`)
  }
  expect(failed).toEqual([])
  expect(secured.join()).toContain('water-network: /server/rest/services/Utilities/WaterNetwork/MapServer')
})

test('every service in the directory is an item, unless it requires signing in', async () => {
  const services = inject('services')
  const serviceUrls: string[] = []
  for (const root of [`${services}/server/rest/services`, `${services}/demo/server/rest/services`]) {
    const { folders } = await read(`${root}?f=json`)
    for (const folder of ['', ...folders.map((name: string) => `/${name}`)]) {
      const found: { name: string; type: string }[] = (await read(`${root}${folder}?f=json`)).services
      serviceUrls.push(...found.map(({ name, type }) => `${root}/${name}/${type}`))
    }
  }
  const published: { url: string; type: string }[] = []
  for (let start = 1; start > 0; ) {
    const page = await read(`${portal}/search?q=typekeywords:"Service"&num=100&start=${start}`)
    published.push(...page.results)
    start = page.nextStart
  }
  const urls = published.map(({ url }) => url)
  const missing: string[] = []
  for (const url of serviceUrls)
    if (!urls.includes(url) && (await read(`${url}?f=json`)).error?.code !== 499) missing.push(url)
  expect(missing).toEqual([])
  const tasks = published.filter(({ type }) => type === 'Geoprocessing Service')
  expect(tasks.map(({ url }) => url)).toContain(`${services}/server/rest/services/Planning/Analysis/GPServer`)
})

// biome-ignore lint/suspicious/noExplicitAny: responses of many kinds
async function read(url: string): Promise<any> {
  return (await fetch(url)).json()
}
