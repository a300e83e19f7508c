import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import town from './town'

const widget = (name: string, left: number) => ({
  id: name,
  uri: `widgets/${name}/Widget`,
  position: { left, top: 7, relativeTo: 'map' },
})

const config = {
  ...town,
  title: 'Ground',
  map: { ...town.map, itemId: 'where-people-live' },
  widgetOnScreen: {
    panel: { uri: 'kesto/OnScreenWidgetPanel', position: { relativeTo: 'map' } },
    widgets: [widget('BasemapGallery', 7), widget('Bookmark', 52)],
  },
  widgetPool: {},
}

test('on a phone, another basemap is two taps away, and so is a bookmark', async () => {
  const { page, errors } = await openApplication('', { config, ...phone })
  await page.getByRole('button', { name: 'Basemap Gallery' }).tap()
  const night = page.getByRole('link', { name: 'Night Lights' })
  await night.tap()
  await night.waitFor({ state: 'hidden' })
  const lowestUrl = 'return _viewerMap.getLayer(_viewerMap.layerIds[0]).url'
  expect(await runInPage(page, lowestUrl)).toMatch(/\/Night\/MapServer$/)

  await page.getByRole('button', { name: 'Bookmark', exact: true }).tap()
  await page.getByRole('button', { name: 'Florida' }).tap()
  const longitude = 'return Math.round(_viewerMap.extent.getCenter().getLongitude())'
  await expect.poll(() => runInPage(page, longitude)).toBe(-84)
  expect(errors).toEqual([])
})
