import { expect, test } from 'vitest'
import findStoredLayers, { type LayerNames } from './findStoredLayers'

const at = (id: string, title: string, path = 'Requests') => ({
  id,
  title,
  url: `https://town.example/${path}/MapServer/1`,
})
const open = at('requests_1', 'Open requests')
const closed = at('requests_2', 'Closed requests')
const { id, title, url } = open
/** A layer of a service that numbers its layers. */
const part = (number: number, title: string, place = 'Town/MapServer') => ({
  id: `town_${number}`,
  title,
  url: `https://town.example/${place}/${number}`,
})
const doctors = part(0, 'Doctors')
const anew = [part(0, 'Schools'), part(1, 'Doctors')]
const oldPart = { ...part(0, 'A'), id: 'old_0' }
const withToken = (layer: LayerNames) => ({ ...layer, url: `${layer.url}?token=a/b` })
const doctorsAlone = { title: 'Doctors', url: doctors.url }
/** The same layer, added to the map again by itself. */
const own = { ...doctors, id: 'own' }
const editable = [part(0, 'Schools', 'Town/FeatureServer'), part(1, 'Doctors', 'Town/FeatureServer')]

test.each<[what: string, stored: LayerNames[], layers: LayerNames[], found: number[]]>([
  ['the very layers, in any order', [open, closed], [closed, open], [1, 0]],
  ['one that was renamed', [open], [closed, { ...open, title: 'New' }], [1]],
  ['one whose service has moved', [open], [at(id, title, 'Moved')], [0]],
  ['one that was put back', [open, closed], [open, at('x', 'Closed requests')], [0, 1]],
  ['one without an address that was put back', [{ id: 'x', title }], [closed, { id, title }], [1]],
  ['none that only shows the same address', [open, closed], [open], [0, -1]],
  ['not what another map has under the id', [open], [at(id, 'Counties', 'Land')], [-1]],
  ['the renamed one, not its namesake', [{ id, title: 'Counties' }], [at('x', 'Counties'), open], [1]],
  ['no namesake of one that is gone', [{ id: 'x', title }], [closed, open], [-1]],
  ['one that was renamed, where no address is stored', [{ id, title: 'Old' }], [closed, open], [1]],
  ['nothing of that name elsewhere', [open], [at('x', title, 'Land')], [-1]],
  ['what an id names alone', [{ id: 'REQUESTS_2' }], [open, closed], [1]],
  ['what an address names alone', [{ url }, { url }, { url }], [closed, open], [0, 1, 0]],
  ['what id and address name', [{ id, url: 'https://old.example/1' }], [open], [0]],
  ['what a title names alone', [{ title }], [closed, open], [1]],
  ['the one of two namesakes that is there', [{ title, url }], [at('x', title, 'Land'), open], [1]],
  ['neither of two namesakes elsewhere', [{ title, url }], [at('x', title, 'A'), at('y', title, 'B')], [-1]],
  ['one layer that they name alike', [open, { ...open }], [closed, open], [1, 1]],
  ['one layer that they know by two titles', [{ ...open, title: 'Old' }, open], [closed, open], [1, 1]],
  ['one that several name, each in its way', [{ title }, open, { url }], [open], [0, 0, 0]],
  ['a renamed one that only its address names', [{ title: 'Old', url }], [at('x', 'New', 'Land'), open], [1]],
  ['none of two at an address', [{ title: 'Old', url }], [closed, open], [-1]],
  ['a title in other letters', [{ title: 'open Requests' }], [closed, open], [1]],
  [
    'no other one that took its place in the list',
    [at('layer_0', 'Gone')],
    [at('layer_0', 'Next', 'B')],
    [-1],
  ],
  [
    'the one that took another place',
    [at('layer_1', title)],
    [at('layer_1', 'Next'), at('layer_0', title)],
    [1],
  ],
  ['a place in the list that is all they know', [{ id: 'layer_1' }], [closed, at('layer_1', 'Next')], [1]],
  ['each layer once, the exact one first', [{ ...open, id: 'x' }, open], [open], [-1, 0]],
  ['the sublayer of that title, not the next one under its number', [doctors], anew, [1]],
  ['the same, in a service that was put back', [{ ...doctors, id: 'old_0' }], anew, [1]],
  ['one of two alike, where several know it', [oldPart, oldPart], [part(0, 'A'), part(1, 'A')], [0, 0]],
  ['the same, at an address with a token', [doctors], anew.map(withToken), [1]],
  ['one such sublayer, where they know no ids', [doctorsAlone, doctorsAlone], anew, [1, 1]],
  ['a sublayer that was renamed', [doctors], [part(0, 'Surgeries'), part(1, 'Schools')], [0]],
  ['the one of two sublayers alike that has its number', [part(1, 'A')], [part(0, 'A'), part(1, 'A')], [1]],
  ['no namesake in its service that others are for', [doctors, part(5, 'Doctors')], [doctors], [0, -1]],
  [
    'none that has the number of one that is gone',
    [doctors, part(1, 'Schools')],
    [part(0, 'Schools')],
    [-1, 0],
  ],
  ['the one that is there, not its namesake beside it', [doctorsAlone], [part(1, 'Doctors'), own], [1]],
  ['what can be edited under its id', [part(0, 'Doctors', 'Town/FeatureServer')], editable, [0]],
])('stored settings apply to %s', (_what, stored, layers, found) => {
  expect(findStoredLayers(stored, layers, (layer) => layer)).toEqual(found.map((index) => layers[index]))
})
