import Point from 'corvane/geometry/Point'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import openWebMap from 'kesto/openWebMap.fixture'
import trackRequests from 'toolkit/trackRequests.fixture'
import { expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import example from '../../configs/review.json'
import exampleConfig from '../exampleConfig.fixture'
import openWidget from '../openWidget.fixture'
import type DashboardConfig from './DashboardConfig'
import nls from './nls/strings.json'
import type Widget from './Widget'

const services = inject('services')
// Without this setting, users can select areas.
const { includeGeographicFilter: _, ...config } = exampleConfig<DashboardConfig>(example, 'dashboard')
/** The URL of the configured service, with its responses delayed by these times, in milliseconds. */
const delayedUrl = (times: string) => config.vqsSOEURL!.replace(services, `${services}/switch/late:${times}`)

const open = async (changes: DashboardConfig = {}) => {
  const map = await openWebMap('data-review')
  const widget = await openWidget<Widget>('ZazodiraDaviravad', { map, config: { ...config, ...changes } })
  return { map, widget }
}
const title = () => page.getByRole('heading', { name: nls.resultsBy.trim() })
const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
const press = (name: string) => userEvent.click(page.getByRole('button', { name, exact: true }))

test('responses that arrive after closing change nothing, and opening starts from the beginning', async () => {
  const waitForResponses = trackRequests()
  const { map, widget } = await open({ vqsSOEURL: delayedUrl('400') })
  const layers = () => map.graphicsLayerIds.filter((id) => id.startsWith('reviewer'))
  widget.onClose()
  await waitForResponses()
  expect([layers(), title().query()]).toEqual([[], null])
  widget.onOpen()
  await expect.element(title()).toBeVisible()
  expect(layers()).toHaveLength(3)
  await userEvent.click(page.getByRole('tab', { name: nls.filtersTab }))
  await press(nls.currentSelection)
  await expect.element(title()).toBeVisible()
  widget.onClose()
  await map.setLevel(map.getLevel() - 1)
  await waitForResponses()
  expect([layers(), title().query()]).toEqual([[], null])
})

test('one click selects an area, and another removes it', async () => {
  const { map, widget } = await open()
  await expect.element(title()).toBeVisible()
  // Reports may be added to the other sessions in the meantime.
  await userEvent.click(page.getByRole('tab', { name: nls.filtersTab }))
  await userEvent.selectOptions(widget.sessionNameSelect, 'Session 3 : Automatic Checks')
  await expect.element(title()).toBeVisible()
  const count = async () => {
    await expect.poll(() => document.querySelector('[aria-busy=true]')).toBe(null)
    const cells = [...document.querySelectorAll('.kesto-chart table td')]
    return cells.reduce((sum, { textContent }) => sum + Number(textContent), 0)
  }
  const all = await count()
  await userEvent.click(page.getByRole('tab', { name: nls.filtersTab }))
  await press(nls.censusBlockGroup)
  const { features } = await (
    await fetch(`${config.selectUrl}/query?where=1=1&outSR=102100&returnCentroid=true&f=json`)
  ).json()
  const centers = (features as { geometry: { rings: number[][][] } }[]).map(({ geometry: { rings } }) => {
    const [ring] = rings
    const centerOf = (axis: number) => {
      const values = ring!.map((point) => point[axis]!)
      return (Math.min(...values) + Math.max(...values)) / 2
    }
    return [centerOf(0), centerOf(1)]
  })
  const click = async ([x, y]: number[]) => {
    const mapPoint = new Point(x!, y!, map.spatialReference)
    map.emit('click', { mapPoint, screenPoint: map.toScreen(mapPoint), pointerType: 'mouse' } as never)
    await wait(50)
    return count()
  }
  const [first, second] = centers
  const one = await click(first!)
  expect(one).toBeLessThan(all)
  const both = await click(second!)
  expect(both).toBeGreaterThan(one)
  expect(await click(second!)).toBe(one)
  expect(await click(first!)).toBe(all)
  expect(map.graphics.graphics).toEqual([])
  widget.onClose()
  expect(map.showInfoWindowOnClick).toBe(true)
})

test('a session without reports shows none on the map, either', async () => {
  const sessionName = `Empty ${Math.random()}`
  const body = new URLSearchParams({ sessionName })
  await fetch(`${config.vqsSOEURL}/Utilities/createReviewerSession`, { method: 'POST', body })
  const { map, widget } = await open()
  await expect.element(title()).toBeVisible()
  await userEvent.click(page.getByRole('tab', { name: nls.filtersTab }))
  const sessionOption = [...widget.sessionNameSelect.options].find(({ text }) => text.includes(sessionName))!
  await userEvent.selectOptions(widget.sessionNameSelect, sessionOption)
  await expect.element(page.getByText(nls.noResults)).toBeVisible()
  const layer = map.getLayer('reviewerPointLayer') as FeatureLayer
  expect(layer.getDefinitionExpression()).toContain(sessionOption.value)
})

test('if the view crosses the date line, reports on both sides are counted', async () => {
  const { map, widget } = await open()
  await expect.element(title()).toBeVisible()
  await userEvent.click(page.getByRole('tab', { name: nls.filtersTab }))
  await press(nls.currentSelection)
  await map.centerAt(new Point(180, -17, { wkid: 4326 }))
  const { signal } = new AbortController()
  const sides = (await widget.areaChoice.getArea(signal))!.rings.map((ring) => Math.sign(ring[0]![0]!))
  expect(sides.sort()).toEqual([-1, 1])
})

test('without configured fields, the dashboard uses the service’s own, and without a layer, users can’t select areas', async () => {
  await open({ dashboardFieldNames: undefined, selectUrl: '' })
  await expect.element(title()).toHaveTextContent(/severity/i)
  await userEvent.click(page.getByRole('tab', { name: nls.filtersTab }))
  expect(document.querySelectorAll('[type=radio]').length).toBeGreaterThan(3)
  expect(page.getByText(nls.censusBlockGroup).query()!.checkVisibility()).toBe(false)
})
