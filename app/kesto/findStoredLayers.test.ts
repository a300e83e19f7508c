import { expect, test } from 'vitest'
import findStoredLayers, { type LayerNames } from './findStoredLayers'

const makeLayer = (id: string, title: string, path = 'Requests') => ({
  id,
  title,
  url: `https://town.example/${path}/MapServer/1`,
})
const open = makeLayer('requests_1', 'Open requests')
const closed = makeLayer('requests_2', 'Closed requests')
const { id, title, url } = open
/** A layer of a service that numbers its layers. */
const makeSublayer = (number: number, title: string, servicePath = 'Town/MapServer') => ({
  id: `town_${number}`,
  title,
  url: `https://town.example/${servicePath}/${number}`,
})
const doctors = makeSublayer(0, 'Doctors')
const republished = [makeSublayer(0, 'Schools'), makeSublayer(1, 'Doctors')]
const oldSublayer = { ...makeSublayer(0, 'A'), id: 'old_0' }
const withToken = (layer: LayerNames) => ({ ...layer, url: `${layer.url}?token=a/b` })
const doctorsWithoutId = { title: 'Doctors', url: doctors.url }
/** The same layer, added to the map again by itself. */
const separate = { ...doctors, id: 'own' }
const editable = [
  makeSublayer(0, 'Schools', 'Town/FeatureServer'),
  makeSublayer(1, 'Doctors', 'Town/FeatureServer'),
]

test.each<[what: string, stored: LayerNames[], layers: LayerNames[], found: number[]]>([
  ['the exact layers, in any order', [open, closed], [closed, open], [1, 0]],
  ['a renamed layer', [open], [closed, { ...open, title: 'New' }], [1]],
  ['a layer whose service has moved', [open], [makeLayer(id, title, 'Moved')], [0]],
  [
    'a layer that was added to the map again',
    [open, closed],
    [open, makeLayer('x', 'Closed requests')],
    [0, 1],
  ],
  [
    'a layer without a URL that was added to the map again',
    [{ id: 'x', title }],
    [closed, { id, title }],
    [1],
  ],
  ['no other layer with the same URL', [open, closed], [open], [0, -1]],
  ['no layer of another map with the same ID', [open], [makeLayer(id, 'Counties', 'Land')], [-1]],
  [
    'the layer with the stored ID, not another one with the stored title',
    [{ id, title: 'Counties' }],
    [makeLayer('x', 'Counties'), open],
    [1],
  ],
  ['no other layer with the title of a removed one', [{ id: 'x', title }], [closed, open], [-1]],
  ['a renamed layer that was stored without a URL', [{ id, title: 'Old' }], [closed, open], [1]],
  ['no layer of another service with the same title', [open], [makeLayer('x', title, 'Land')], [-1]],
  ['a layer that was stored only by ID', [{ id: 'REQUESTS_2' }], [open, closed], [1]],
  [
    'the layers at a URL in turn, if only the URL was stored',
    [{ url }, { url }, { url }],
    [closed, open],
    [0, 1, 0],
  ],
  [
    'a layer that was stored without a title, even if its URL has changed',
    [{ id, url: 'https://old.example/1' }],
    [open],
    [0],
  ],
  ['a layer that was stored only by title', [{ title }], [closed, open], [1]],
  [
    'the layer at the stored URL if several have the same title',
    [{ title, url }],
    [makeLayer('x', title, 'Land'), open],
    [1],
  ],
  [
    'neither of two layers with the same title at other URLs',
    [{ title, url }],
    [makeLayer('x', title, 'A'), makeLayer('y', title, 'B')],
    [-1],
  ],
  ['the same layer if two records are identical', [open, { ...open }], [closed, open], [1, 1]],
  [
    'the same layer if two records differ only in the title',
    [{ ...open, title: 'Old' }, open],
    [closed, open],
    [1, 1],
  ],
  [
    'the same layer if it was stored by title, by URL, and by both',
    [{ title }, open, { url }],
    [open],
    [0, 0, 0],
  ],
  [
    'a renamed layer that was stored without an ID',
    [{ title: 'Old', url }],
    [makeLayer('x', 'New', 'Land'), open],
    [1],
  ],
  [
    'neither of two layers at the stored URL if both have other titles',
    [{ title: 'Old', url }],
    [closed, open],
    [-1],
  ],
  ['a title in a different letter case', [{ title: 'open Requests' }], [closed, open], [1]],
  [
    'no layer that took the position of a removed one in the list',
    [makeLayer('layer_0', 'Gone')],
    [makeLayer('layer_0', 'Next', 'B')],
    [-1],
  ],
  [
    'a layer that moved to another position in the list',
    [makeLayer('layer_1', title)],
    [makeLayer('layer_1', 'Next'), makeLayer('layer_0', title)],
    [1],
  ],
  [
    'a position in the list if nothing else was stored',
    [{ id: 'layer_1' }],
    [closed, makeLayer('layer_1', 'Next')],
    [1],
  ],
  ['each layer only once, with exact matches first', [{ ...open, id: 'x' }, open], [open], [-1, 0]],
  ['the sublayer with the stored title, not the one that now has its number', [doctors], republished, [1]],
  [
    'the sublayer with the stored title in a service that was added again',
    [{ ...doctors, id: 'old_0' }],
    republished,
    [1],
  ],
  [
    'the same sublayer for identical records if two have the stored title',
    [oldSublayer, oldSublayer],
    [makeSublayer(0, 'A'), makeSublayer(1, 'A')],
    [0, 0],
  ],
  [
    'the sublayer with the stored title, even if its URL contains a token',
    [doctors],
    republished.map(withToken),
    [1],
  ],
  [
    'the sublayer with the stored title if no ID was stored',
    [doctorsWithoutId, doctorsWithoutId],
    republished,
    [1, 1],
  ],
  ['a renamed sublayer', [doctors], [makeSublayer(0, 'Surgeries'), makeSublayer(1, 'Schools')], [0]],
  [
    'the sublayer with the stored number if two have the same title',
    [makeSublayer(1, 'A')],
    [makeSublayer(0, 'A'), makeSublayer(1, 'A')],
    [1],
  ],
  ['no sublayer that belongs to another record', [doctors, makeSublayer(5, 'Doctors')], [doctors], [0, -1]],
  [
    'no sublayer that has the number of a removed one',
    [doctors, makeSublayer(1, 'Schools')],
    [makeSublayer(0, 'Schools')],
    [-1, 0],
  ],
  [
    'the layer at the stored URL, not a sublayer with the same title',
    [doctorsWithoutId],
    [makeSublayer(1, 'Doctors'), separate],
    [1],
  ],
  [
    'the editable layer with the stored ID',
    [makeSublayer(0, 'Doctors', 'Town/FeatureServer')],
    editable,
    [0],
  ],
])('stored settings apply to %s', (_what, stored, layers, found) => {
  expect(findStoredLayers(stored, layers, (layer) => layer)).toEqual(found.map((index) => layers[index]))
})
