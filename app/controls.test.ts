import { afterAll, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'

const originalUrl = location.href
/** These controls need services on the page's own server, which provides them in development, but not in tests. */
const needingServices = [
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
afterAll(() => history.replaceState(null, '', originalUrl))

test('the page of all controls fits on a phone from right to left, and reports no errors', async () => {
  const withoutServices = Object.keys(import.meta.glob('./controls/*.ts'))
    .map((file) => /(\w+)\.ts$/.exec(file)![1]!)
    .filter((name) => !needingServices.includes(name))
  await page.viewport(390, 844)
  history.replaceState(null, '', `?locale=ar&only=${withoutServices}`)
  document.body.innerHTML = '<div id="kesto-layout-manager"></div><main id="main-page"></main>'
  const errorSpy = vi.spyOn(console, 'error')
  await import('./controls')
  const root = document.documentElement
  // The page loads nearly all modules of the application.
  await expect.poll(() => root.dataset['ready'], { timeout: 50_000 }).toBe('true')
  expect(document.querySelectorAll('section:has(figure)')).toHaveLength(withoutServices.length)
  expect(errorSpy).not.toHaveBeenCalled()
  expect(root.scrollWidth).toBe(390)
})
