import type { Page } from 'playwright-core'
import { expect, inject, test } from 'vitest'
import { crashAndReopen, dropAndReopen, openApplication, runInPage } from './openPage'

const incidentsUrl = `${inject('services')}/server/rest/services/Incidents/FeatureServer/0/query`
const countIncidents = async (where: string) => {
  const query = new URLSearchParams({ where, returnCountOnly: 'true', f: 'json' })
  return ((await (await fetch(`${incidentsUrl}?${query}`)).json()) as { count: number }).count
}
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/** Opens the pop-up of the only flood. */
async function openFlood(page: Page): Promise<void> {
  const point = await runInPage<[number, number]>(
    page,
    `const map = _viewerMap
    const find = () => map.getLayer('incidents')?.graphics.find(({ attributes }) => attributes.KIND === 'flood')
    while (!find()) await new Promise((resolve) => setTimeout(resolve, 50))
    const center = find().geometry.getExtent().getCenter()
    await map.centerAt(center)
    const [{ x, y }, { left, top }] = [map.toScreen(center), map.root.getBoundingClientRect()]
    return [x + left, y + top]`,
  )
  await page.mouse.click(...point)
}

test('a changed, a new, and a half-typed incident survive a page without a connection', async () => {
  const { page } = await openApplication('?config=configs/incident.json')
  // These texts are unique to each run.
  const [bridge, houses] = [`The bridge is closed ${Math.random()}`, `Two houses ${Math.random()}`]
  const fires = await countIncidents("NAME = 'Fire'")
  const note = (page: Page) => page.getByRole('textbox', { name: 'Note' })
  await button(page, 'Situation Awareness').click()
  await button(page, 'Draw a point').click()
  await page.mouse.click(800, 200)
  await expect.poll(() => button(page, 'Save incident').isEnabled()).toBe(true)
  await openFlood(page)
  await note(page).fill(bridge)
  await page.context().setOffline(true)
  await button(page, 'Update').click()
  await page.getByText('The change was not saved').waitFor()
  await button(page, 'Save incident').click()
  await page.getByText('2 changes waiting').waitFor()

  const next = await dropAndReopen(page)
  await expect.poll(() => countIncidents(`NOTE = '${bridge}'`)).toBe(1)
  await expect.poll(() => countIncidents("NAME = 'Fire'")).toBe(fires + 1)
  // The new incident is on the map again. Saving it once more doesn't create another one.
  await button(next, 'Situation Awareness').click()
  await button(next, 'Save incident').click()
  await next.getByText('The incident has been saved.').waitFor()
  await button(next, 'OK').click()
  expect(await countIncidents("NAME = 'Fire'")).toBe(fires + 1)
  await note(next).pressSequentially(houses)

  await expect.poll(() => next.evaluate('Object.values(localStorage).join()')).toContain(houses)
  const last = await crashAndReopen(next)
  await last.getByText(`The change was not saved in “Incidents”. Note (${houses})`).waitFor()
  expect(await countIncidents(`NOTE = '${houses}'`)).toBe(0)
  await button(last, 'Try again').click()
  await expect.poll(() => countIncidents(`NOTE = '${houses}'`)).toBe(1)
})
