import { expect, test } from 'vitest'
import type LayerInfo from '../LayerInfos/LayerInfo'
import findLayers from './findLayers'
import type { TabConfig } from './IncidentConfig'

const serviceUrl = 'https://town.example/Near/MapServer'
const names = (number: number, title: string) => ({
  id: `near_${number}`,
  title,
  url: `${serviceUrl}/${number}`,
})
const infos = ['Schools', 'Doctors', 'Parks, gardens'].map((title, number) => {
  const { id, url } = names(number, title)
  const info = { id, title, getUrl: () => url, isLeaf: () => true }
  return Object.assign(info, { subtree: [info] }) as unknown as LayerInfo
})
const advConfig = { url: `${serviceUrl}/1` }

test.each<[what: string, tab: Omit<TabConfig, 'type'>, found: string[]]>([
  ['a layer that was stored only by title', { layers: 'Doctors', advConfig }, ['Doctors']],
  ['a layer that has a new number', { layers: 'Doctors', layerNames: [names(0, 'Doctors')] }, ['Doctors']],
  ['a renamed layer', { layers: 'Surgeries', layerNames: [names(1, 'Surgeries')] }, ['Doctors']],
  [
    'a renamed layer whose stored title has a different letter case',
    { layers: 'surgeries', layerNames: [names(1, 'Surgeries')] },
    ['Doctors'],
  ],
  [
    'several layers, one of which was renamed',
    { layers: 'Surgeries, Parks, gardens', layerNames: [names(1, 'Surgeries'), names(2, 'Parks, gardens')] },
    ['Doctors', 'Parks, gardens'],
  ],
  [
    'the layer whose title someone has entered by hand',
    { layers: 'Schools', layerNames: [names(1, 'Doctors')], advConfig },
    ['Schools'],
  ],
  [
    'no layer if someone has removed its title by hand',
    { layers: '', layerNames: [names(1, 'Doctors')] },
    [],
  ],
])('a tab is set up for %s', (_what, tab, found) => {
  const { layers, isReplaced } = findLayers(infos, { type: 'closest', ...tab })
  expect(layers.map(({ title }) => title)).toEqual(found)
  expect(isReplaced).toBe(false)
})
