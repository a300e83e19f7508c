import { afterAll, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'

const address = location.href
/** These ask the services that stand behind the page in development. */
const asking = [
  'AnalysisTools',
  'AttachmentEditor',
  'AttributeInspector',
  'BrowseItems',
  'Directions',
  'DrawBox',
  'ExtentChooser',
  'Filter',
  'Grid',
  'ItemSelector',
  'LayerChoosers',
  'PlaceFinder',
  'Search',
  'ServiceBrowser',
  'SourcePickers',
  'TextInputs',
]
afterAll(() => history.replaceState(null, '', address))

test('the page of all controls stands from right to left in a phone, and nothing sticks out', async () => {
  const withoutServices = Object.keys(import.meta.glob('./controls/*.ts'))
    .map((file) => /(\w+)\.ts$/.exec(file)![1]!)
    .filter((name) => !asking.includes(name))
  await page.viewport(390, 844)
  history.replaceState(null, '', `?locale=ar&only=${withoutServices}`)
  document.body.innerHTML = '<div id="kesto-layout-manager"></div><main id="main-page"></main>'
  const error = vi.spyOn(console, 'error')
  await import('./controls')
  const root = document.documentElement
  // Nearly all modules of the application come for it.
  await expect.poll(() => root.dataset['ready'], { timeout: 50_000 }).toBe('true')
  expect(document.querySelectorAll('section:has(figure)')).toHaveLength(withoutServices.length)
  expect(error).not.toHaveBeenCalled()
  expect(root.scrollWidth).toBe(390)
})
