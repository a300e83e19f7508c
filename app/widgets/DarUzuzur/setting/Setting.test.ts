import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import application from '../../../configs/districts.json'
import { openSetting } from '../../openWidget.fixture'
import type DarUzuzurConfig from '../DarUzuzurConfig'
import LayerDetails from './layerDetails'
import type Setting from './Setting'

const { config } = application.widgetPool.widgets.find(({ id }) => id === 'listOfPlaces')!
const stored = config as unknown as DarUzuzurConfig

async function open(config: object = stored, item = 'districts'): Promise<Setting> {
  const map = await openWebMap(item)
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  const setting = await openSetting<Setting>('DarUzuzur', {
    map,
    width: 780,
    height: 460,
    config: structuredClone(config) as Record<string, unknown>,
  })
  await expect.poll(() => document.querySelector('[aria-busy]')).toBe(null)
  return setting
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const row = (name: string) => page.getByRole('row', { name })

test('stored settings are restored', async () => {
  const setting = await open({ ...stored, later: 1 })
  await expect.element(row('Districts')).toBeVisible()
  const { enrichLayers, ...others } = getSavedConfig<DarUzuzurConfig>(setting)
  const { enrichLayers: layers, ...rest } = stored
  expect(others).toEqual({ ...rest, later: 1 })
  expect(enrichLayers).toMatchObject(layers!.map(({ url: _, ...layer }) => layer))
})

test('a selected layer needs fields, and the stored settings don’t change until it has some', async () => {
  const setting = await open()
  const before = structuredClone(setting.config)
  await userEvent.click(row('Districts').getByRole('checkbox'))
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByRole('alert').first()).toHaveTextContent('Please fill out all parameters')
  expect(setting.config).toEqual(before)
  await userEvent.click(row('Districts').getByRole('checkbox'))
  await userEvent.click(row('Districts').getByRole('button'))
  await userEvent.click(row('COUNCIL').getByRole('checkbox'))
  await userEvent.click(row('RESIDENTS').getByRole('checkbox'))
  const up = row('RESIDENTS').getByTitle('Move up')
  await userEvent.click(up)
  await userEvent.click(up)
  await userEvent.click(button('Save Fields'))
  expect(getSavedConfig<DarUzuzurConfig>(setting).enrichLayers![0]!.fields).toEqual([
    { fieldName: 'RESIDENTS', label: 'Residents' },
    { fieldName: 'NAME', label: 'District' },
  ])
})

test('the advanced settings are only saved if they are valid', async () => {
  const setting = await open()
  await userEvent.click(button('Advanced Settings'))
  await userEvent.fill(page.getByLabelText('Latitude field'), 'Breite\n\nNord')
  const maxRowCount = page.getByLabelText('Maximum number')
  await userEvent.fill(maxRowCount, '0')
  await userEvent.click(button('Save Adv. Settings'))
  await userEvent.click(button('OK'))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
  expect(setting.config.maxRowCount).toBe(stored.maxRowCount)
  await userEvent.fill(maxRowCount, '500')
  await userEvent.click(button('Save Adv. Settings'))
  expect(getSavedConfig<DarUzuzurConfig>(setting)).toMatchObject({
    latFields: ['Breite', 'Nord'],
    maxRowCount: 500,
  })
})

test.each([
  ['fail', '', 500],
  ['return an empty description', '{}', 200],
])(
  'layers whose services %s are listed in an error, stay selected, and can be loaded again',
  async (_, body, status) => {
    const originalFetch = globalThis.fetch
    const fetchSpy = vi.spyOn(globalThis, 'fetch').mockImplementation(async (url, options) => {
      return /MapServer\/\d+\?/.test(String(url))
        ? new Response(body, { status })
        : originalFetch(url, options)
    })
    const setting = await open()
    await expect
      .element(page.getByRole('alert').first())
      .toHaveTextContent(/didn't respond: .*Zoning.*Districts/)
    expect(getSavedConfig<DarUzuzurConfig>(setting).enrichLayers).toMatchObject([{ id: 'districts.0' }])
    fetchSpy.mockRestore()
    await userEvent.click(button('Try again'))
    await expect.element(row('Zoning')).toBeVisible()
    await expect.element(row('Districts').getByRole('checkbox')).toBeChecked()
    await expect.element(button('Try again')).not.toBeInTheDocument()
  },
)

test('a message says that a map has no polygon layers', async () => {
  const setting = await open({}, 'great-cities')
  await expect.element(page.getByText('No Polygon Layers')).toBeVisible()
  expect(setting.getConfig()).toBe(false)
})

test('only layers with the given geometry types are listed, grouped by service', async () => {
  const map = await openWebMap('districts')
  const { data } = await new LayerDetails(map, { geometryTypes: ['corvaneGeometryPoint'] }).getAllMapLayers()
  const described = data.items.flatMap(({ type, children }) => [type, ...children.map(({ id }) => id)])
  expect(described).toEqual(['MapService', 'land.3', 'Service', 'districts.3'])
})
