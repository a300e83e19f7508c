import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import nls from './nls/strings.json'
import type Setting from './Setting'

const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))

test('an empty list shows the portal’s basemaps, and is still saved as empty', async () => {
  const map = await openWebMap('demonstration')
  const setting = await openSetting<Setting>('BasemapGallery', { map })
  await expect.poll(() => setting.basemaps.length).toBeGreaterThan(1)
  expect(getSavedConfig(setting)).toEqual({})
})

test('any of the portal’s basemaps can be renamed', async () => {
  const map = await openWebMap('demonstration')
  const setting = await openSetting<Setting>('BasemapGallery', { map, width: 800 })
  await expect.poll(() => setting.basemaps.length).toBeGreaterThan(1)
  // The first one has vector tiles, and the second one's coordinate system differs from the map's.
  for (const title of ['Streets', 'Population Relief']) {
    const basemap = setting.basemaps.find((candidate) => candidate.title === title)!
    setting._openEdit(basemap)
    await expect.poll(() => document.querySelector('.kesto-serviceurl-input-validating')).toBe(null)
    await userEvent.fill(page.getByRole('textbox', { name: nls.title, exact: true }), `My ${title}`)
    await press('OK')
    await expect.poll(() => setting.basemaps.some((one) => one.title === `My ${title}`)).toBe(true)
    expect(setting.basemaps.find((one) => one.title === `My ${title}`)).toEqual({
      ...basemap,
      title: `My ${title}`,
    })
  }
})

test('a basemap can be renamed while its service is down', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const map = await openWebMap('demonstration')
  const url = `${inject('services')}/switch/error:500/server/rest/services/Light/MapServer`
  const basemaps = [{ title: 'Light', layers: [{ url, opacity: 0.5 }], spatialReference: { wkid: 102100 } }]
  const config = { basemapGallery: { basemaps: structuredClone(basemaps) } }
  const setting = await openSetting<Setting>('BasemapGallery', { map, config, width: 800 })
  setting._openEdit(setting.basemaps[0])
  await expect.element(page.getByText(nls.noService)).toBeVisible()
  await userEvent.fill(page.getByRole('textbox', { name: nls.title, exact: true }), 'Grey')
  await press('OK')
  await expect.poll(() => setting.basemaps[0]!.title).toBe('Grey')
  expect(getSavedConfig(setting)).toEqual({
    basemapGallery: { basemaps: [{ ...basemaps[0], title: 'Grey' }] },
  })
})
