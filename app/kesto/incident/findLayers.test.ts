import { expect, test } from 'vitest'
import type LayerInfo from '../LayerInfos/LayerInfo'
import findLayers from './findLayers'
import type { TabConfig } from './IncidentConfig'

const near = 'https://town.example/Near/MapServer'
const names = (number: number, title: string) => ({ id: `near_${number}`, title, url: `${near}/${number}` })
const infos = ['Schools', 'Doctors', 'Parks, gardens'].map((title, number) => {
  const { id, url } = names(number, title)
  const info = { id, title, getUrl: () => url, isLeaf: () => true }
  return Object.assign(info, { subtree: [info] }) as unknown as LayerInfo
})
const advConfig = { url: `${near}/1` }

test.each<[what: string, tab: Omit<TabConfig, 'type'>, found: string[]]>([
  ['a title alone', { layers: 'Doctors', advConfig }, ['Doctors']],
  ['one that has another number now', { layers: 'Doctors', layerNames: [names(0, 'Doctors')] }, ['Doctors']],
  ['one that was renamed', { layers: 'Surgeries', layerNames: [names(1, 'Surgeries')] }, ['Doctors']],
  ['the same, in other letters', { layers: 'surgeries', layerNames: [names(1, 'Surgeries')] }, ['Doctors']],
  [
    'several, of which one was renamed',
    { layers: 'Surgeries, Parks, gardens', layerNames: [names(1, 'Surgeries'), names(2, 'Parks, gardens')] },
    ['Doctors', 'Parks, gardens'],
  ],
  [
    'the one that somebody has written in its place',
    { layers: 'Schools', layerNames: [names(1, 'Doctors')], advConfig },
    ['Schools'],
  ],
  ['none where somebody has taken it out', { layers: '', layerNames: [names(1, 'Doctors')] }, []],
])('a tab is set up for %s', (_what, tab, found) => {
  const { layers, isReplaced } = findLayers(infos, { type: 'closest', ...tab })
  expect(layers.map(({ title }) => title)).toEqual(found)
  expect(isReplaced).toBe(false)
})
