import { expect, test } from 'vitest'
import { toCollection } from './feeds'

test('places come out of a feed in whatever way it writes them', () => {
  const places = [
    '<georss:point>45 -122</georss:point>',
    '<geo:lat>45</geo:lat><geo:long>-122</geo:long>',
    '<georss:where><gml:Point><gml:pos>45 -122</gml:pos></gml:Point></georss:where>',
    '<georss:line>45 -122 46 -121</georss:line>',
    '<georss:box>45 -122 46 -121</georss:box>',
    '<georss:point>somewhere</georss:point>',
    '',
  ]
  const items = places.map((place, index) => `<item><title>${index} &amp; more</title>${place}</item>`)
  const feed = `<rss xmlns:georss="a" xmlns:gml="b" xmlns:geo="c"><channel><title>News</title>${items.join('')}</channel></rss>`
  const { name, featureCollection } = toCollection(feed, false)
  const found = featureCollection.layers.map(({ featureSet }) =>
    featureSet.features.map(({ geometry, attributes }) => [attributes.title, geometry]),
  )
  const spatialReference = { wkid: 4326 }
  const point = { x: -122, y: 45, spatialReference }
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
      [
        '4 & more',
        {
          rings: [
            [
              [-122, 45],
              [-122, 46],
              [-121, 46],
              [-121, 45],
              [-122, 45],
            ],
          ],
        },
      ],
    ],
  ])
})

test('what is no feed is refused', () => {
  expect(() => toCollection('<rss><channel>', false)).toThrow(/no valid XML/)
  expect(() => toCollection('<html/>', false)).toThrow('This is no feed.')
})
