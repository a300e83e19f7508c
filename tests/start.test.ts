import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { openApplication } from './openPage'

const config = JSON.parse(readFileSync(new URL('../app/config.json', import.meta.url), 'utf8'))

/** The application's own configuration with more tools in its pool. */
function withTools(count: number) {
  const { widgets } = config.widgetPool
  const more = Array.from({ length: count }, (_, index) => ({ uri: widgets[index % widgets.length].uri }))
  return { ...config, widgetPool: { ...config.widgetPool, widgets: [...widgets, ...more] } }
}

test('twenty requests lead to the map, however many tools there are, and none is made twice', async () => {
  const { asked, errors } = await openApplication('', { config: withTools(45) })
  await expect.poll(() => asked.some((url) => url.includes('/tile/'))).toBe(true)
  const first = asked.findIndex((url) => /\/tile\/|\/export\?/.test(url))
  const before = asked.slice(1, first).filter((url) => !url.endsWith('/images/shortcut.png'))
  expect(before.length, before.join('\n')).toBeLessThanOrEqual(20)
  expect(new Set(before).size).toBe(before.length)
  expect(errors).toEqual([])
})

test("without the file of all manifests, each widget's own counts", async () => {
  const { page } = await openApplication('', {
    fails: [/widgets-manifest\.json/, 'missing'],
    files: { 'widgets/Legend/nls/strings.json': '{"_widgetLabel": "What the colours mean"}' },
  })
  await page.getByRole('button', { name: 'What the colours mean' }).waitFor()
})

test('the title stands before the map', async () => {
  const { page } = await openApplication('', { fails: [/\/content\/items\/[^/]+\/data/, 'silence'] })
  await page.getByRole('heading', { name: config.title }).waitFor()
  expect(await page.locator('.corvane-map').count()).toBe(0)
})
