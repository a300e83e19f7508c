import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import fastify from 'fastify'
import { expect, inject, test, vi } from 'vitest'
import decode from './feed/decode'
import toCollection from './feed/toCollection'
import feeds from './feeds'
import type Portal from './Portal'

test('locations in a feed are found in every notation', () => {
  const notations = [
    '<georss:point>45 -122</georss:point>',
    '<geo:Point><geo:lat>45</geo:lat><geo:long>-122</geo:long></geo:Point>',
    '<georss:where><gml:Point><gml:pos>45 -122</gml:pos></gml:Point></georss:where>',
    '<georss:line>45 -122 46 -121</georss:line>',
    '<georss:box>45 -122 46 -121</georss:box>',
    '<georss:where><gml:Envelope><gml:lowerCorner>45 -122</gml:lowerCorner><gml:upperCorner>46 -121</gml:upperCorner></gml:Envelope></georss:where>',
    '<georss:point>somewhere</georss:point>',
    '',
  ]
  const items = notations.map(
    (notation, index) => `<item><title>${index} &amp; more</title>${notation}</item>`,
  )
  const feed = `<rss xmlns:georss="a" xmlns:gml="b" xmlns:geo="c"><channel><title>News</title>${items.join('')}</channel></rss>`
  const { name, featureCollection } = toCollection(feed, false)
  const found = featureCollection.layers.map(({ featureSet }) =>
    featureSet.features.map(({ geometry, attributes }) => [attributes.title, geometry]),
  )
  const spatialReference = { wkid: 4326 }
  const point = { x: -122, y: 45, spatialReference }
  const box = [
    [-122, 45],
    [-122, 46],
    [-121, 46],
    [-121, 45],
    [-122, 45],
  ]
  expect(name).toBe('News')
  expect(found).toMatchObject([
    [
      ['0 & more', point],
      ['1 & more', point],
      ['2 & more', point],
    ],
    [
      [
        '3 & more',
        {
          paths: [
            [
              [-122, 45],
              [-121, 46],
            ],
          ],
        },
      ],
    ],
    [
      ['4 & more', { rings: [box] }],
      ['5 & more', { rings: [box] }],
    ],
  ])
})

test('a location that a feed gives in two notations becomes one feature, and markup is preserved', () => {
  const feed = `<feed xmlns:georss="a" xmlns:geo="c"><entry><content type="xhtml"><div>Water at <b>3 m</b>!</div></content>
    <georss:point>45.1234 -122</georss:point><geo:lat>45.12</geo:lat><geo:long>-122.0</geo:long></entry>
    <entry><summary type="xhtml"/><georss:point>44 -122</georss:point></entry>
    <entry><summary type="xhtml"><details><summary>Depth</summary>5 m</details></summary><georss:point>43 -122</georss:point></entry>
    <entry><content type="html">Water at &lt;b&gt;4 m&lt;/b&gt;</content>
    <georss:point>45 -122</georss:point><geo:lat>46</geo:lat><geo:long>-122</geo:long></entry></feed>`
  const [{ featureSet }] = toCollection(feed, false).featureCollection.layers
  expect(
    featureSet.features.map(({ attributes, geometry }) => [
      attributes.description,
      'y' in geometry && geometry.y,
    ]),
  ).toEqual([
    ['<div>Water at <b>3 m</b>!</div>', 45.1234],
    ['', 44],
    ['<details><summary>Depth</summary>5 m</details>', 43],
    ['Water at <b>4 m</b>', 45],
    ['Water at <b>4 m</b>', 46],
  ])
})

test.each(['<content ', '<content type="xhtml">', '<summary type="xhtml">a'])(
  'a feed that only repeats %s is refused without delay',
  (unit) => {
    const startedAt = performance.now()
    expect(() => toCollection(`<feed>${unit.repeat(1_000_000 / unit.length)}`, false)).toThrow(
      /isn’t valid XML/,
    )
    expect(performance.now() - startedAt).toBeLessThan(5000)
  },
)

test('polygons keep their holes, and text keeps its special characters', () => {
  const ring = (name: string, posList: string) =>
    `<gml:${name}><gml:LinearRing><gml:posList>${posList}</gml:posList></gml:LinearRing></gml:${name}>`
  const text = `<?xml version="1.0" encoding="ISO-8859-1"?><feed><entry><title>Caf\xe9 \x80 &#8217;</title>
    <description><![CDATA[<b>&#8217;</b>]]></description>
    <georss:where><gml:Polygon>${ring('exterior', '0 0 0 9 9 9 9 0 0 0')}${ring('interior', '1 1 1 2 2 2 2 1 1 1')}
    ${ring('interior', '5 5 5 6 6 6 6 5 5 5')}</gml:Polygon></georss:where></entry></feed>`
  const { featureCollection } = toCollection(decode(Buffer.from(text, 'latin1')), false)
  const [{ attributes, geometry }] = featureCollection.layers[0].featureSet.features
  expect(attributes).toMatchObject({ title: 'Café € ’', description: '<b>&#8217;</b>' })
  const { rings } = geometry as unknown as { rings: number[][][] }
  // The outer ring is clockwise, the holes are counterclockwise.
  expect(rings.map((corners) => corners[1])).toEqual([
    [0, 9],
    [2, 1],
    [6, 5],
  ])
})

test("anything that isn't a feed is refused", () => {
  expect(() => toCollection('<rss><channel>', false)).toThrow(/isn’t valid XML/)
  expect(() => toCollection('<html/>', false)).toThrow('This isn’t a feed.')
})

test('feeds can be read from this server, but not from private networks or local files', async () => {
  const services = inject('services')
  // biome-ignore lint/suspicious/noExplicitAny: a response or an error
  const readFeed = async (url: string): Promise<any> =>
    (await fetch(`${services}/portal/sharing/rest/rss?f=json&url=${encodeURIComponent(url)}`)).json()
  expect((await readFeed(`${services}/files/events.xml`)).featureCollection.layers).not.toHaveLength(0)
  expect((await readFeed('http://10.0.0.1/feed')).error).toMatchObject({ code: 403 })
  expect((await readFeed('file:///etc/passwd')).error).toMatchObject({ code: 400 })
})

test('a feed that redirects back to this server is read only once, and reading stops when the client disconnects', async () => {
  const trustedOrigins: string[] = []
  const server = fastify({ forceCloseConnections: true })
  await feeds(server, { context: { settings: { trustedOrigins } } } as unknown as Portal)
  const serverUrl = new URL(await server.listen({ port: 0, host: '127.0.0.1' }))
  const requestedUrls: string[] = []
  let closedCount = 0
  const otherServer = createServer(({ url = '' }, response) => {
    requestedUrls.push(url)
    response.once('close', () => closedCount++)
    if (url !== '/late') response.writeHead(302, { location: `http://${url.slice(1)}` }).end()
  })
  await new Promise<void>((resolve) => otherServer.listen(0, '127.0.0.1', resolve))
  const otherOrigin = `http://127.0.0.1:${(otherServer.address() as AddressInfo).port}`
  const rssPathFor = (url: string) => `/rss?url=${encodeURIComponent(url)}`
  trustedOrigins.push(otherOrigin)
  try {
    // Redirects to another name of this machine, to the name in the request, and to a trusted URL.
    for (const name of ['127.0.0.1', 'localhost', '127.0.0.1']) {
      const redirectUrl = `${otherOrigin}/${name}:${serverUrl.port}/rss?url=${encodeURIComponent(otherOrigin)}`
      if (requestedUrls.length === 2) trustedOrigins.push(serverUrl.origin)
      expect((await fetch(`http://localhost:${serverUrl.port}${rssPathFor(redirectUrl)}`)).ok).toBe(false)
    }
    expect(requestedUrls).toHaveLength(3)
    const controller = new AbortController()
    const lateRequest = fetch(serverUrl.origin + rssPathFor(`${otherOrigin}/late`), {
      signal: controller.signal,
    }).catch(() => {})
    await vi.waitFor(() => expect(requestedUrls).toContain('/late'))
    controller.abort()
    await vi.waitFor(() => expect(closedCount).toBe(4))
    await lateRequest
  } finally {
    otherServer.closeAllConnections()
    otherServer.close()
    await server.close()
  }
})
