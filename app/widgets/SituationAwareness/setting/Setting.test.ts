import getSavedConfig from 'kesto/getSavedConfig.fixture'
import type IncidentConfig from 'kesto/incident/IncidentConfig'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import example from '../../../configs/incident.json'
import exampleConfig from '../../exampleConfig.fixture'
import { openSetting } from '../../openWidget.fixture'
import type Setting from './Setting'

const stored = exampleConfig<IncidentConfig>(example, 'awareness')

async function open(config: object = {}, missingLayer?: string): Promise<Setting> {
  const map = await openWebMap('incidents')
  if (missingLayer) map.removeLayer(map.getLayer(missingLayer)!)
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  const setting = await openSetting<Setting>('SituationAwareness', {
    map,
    width: 780,
    height: 460,
    config: structuredClone({ ...stored, ...config }),
  })
  await expect.poll(() => setting.tabTable.getRows().length).toBeGreaterThan(0)
  return setting
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const option = (name: string) => page.getByRole('option', { name, exact: true })
const pickSaveSettings = ({
  saveEnabled,
  editLayer,
  editTemplate,
  selectedTemplateIndex,
}: IncidentConfig) => [
  ...[saveEnabled, editLayer],
  ...[editTemplate?.prototype?.attributes?.['KIND'], selectedTemplateIndex],
]

test('saving keeps the stored settings, even while the layer for incidents is missing', async () => {
  expect(getSavedConfig(await open())).toMatchObject(stored)
  expect(getSavedConfig(await open({}, 'incidents'))).toMatchObject(stored)
  const otherMapConfig = { ...stored, editLayer: 'of another map' }
  expect(getSavedConfig(await open(otherMapConfig))).toMatchObject(otherMapConfig)
})

test('opening and confirming the settings of a tab changes nothing', async () => {
  const setting = await open()
  for (const index of stored.tabs.slice(1).keys()) {
    await userEvent.click(button('Edit').nth(index))
    await expect.element(button('Ok')).toBeEnabled()
    await userEvent.click(button('Ok'))
  }
  expect(getSavedConfig(setting)).toMatchObject(stored)
})

test('saving incidents requires a layer and a template', async () => {
  const setting = await open({ saveEnabled: false, editLayer: '', editTemplate: null })
  const events: boolean[] = []
  setting.on('allow-ok', (isComplete: boolean) => events.push(isComplete))
  expect(pickSaveSettings(getSavedConfig(setting))).toEqual([false, '', undefined, null])
  await userEvent.click(page.getByRole('checkbox', { name: 'Enable Save' }))
  await userEvent.selectOptions(setting.saving.selectSaveLayer, 'Incidents')
  expect(setting.getConfig()).toBe(false)
  await expect
    .element(page.getByRole('alertdialog'))
    .toHaveTextContent('Please select one of the edit templates')
  await userEvent.click(button('OK'))
  await userEvent.click(option('Gas leak'))
  expect(pickSaveSettings(getSavedConfig(setting))).toEqual([true, 'incidents', 'gas', 2])
  await userEvent.click(option('Gas leak'))
  expect(events.at(-1)).toBe(false)
  await userEvent.click(page.getByRole('checkbox', { name: 'Enable Save' }))
  expect(events.at(-1)).toBe(true)
  expect(pickSaveSettings(getSavedConfig(setting))).toEqual([false, 'incidents', undefined, null])
})

test('totals and statistics can have custom labels', async () => {
  const setting = await open()
  await userEvent.click(button('Edit').first())
  const picker = page.getByRole('dialog', { name: 'Select Fields' })
  const box = (name: string) => picker.getByRole('textbox', { name, exact: true })
  await expect.element(box('Count Label')).toHaveValue('Houses')
  await userEvent.fill(box('Count Label'), '<b onclick=x>All</b> & more')
  await userEvent.click(page.getByRole('checkbox', { name: 'Display sum of area' }))
  await expect.element(box('Area Label')).toHaveValue('AREA')
  await userEvent.click(button('Add Field'))
  const field = picker.getByRole('combobox', { name: 'Field' })
  await userEvent.selectOptions(field.nth(1), 'Stories')
  const longLabel = 'Stories of all the houses that lie in the area'
  await userEvent.fill(box('Label').last(), longLabel)
  await userEvent.tab()
  await userEvent.click(box('Label').last())
  await expect.element(page.getByText('The value is too long.')).toBeVisible()
  await userEvent.click(button('Ok'))
  const [, { advStat }] = getSavedConfig(setting).tabs as [unknown, IncidentConfig['tabs'][0]]
  const entry = (expression: string, label: string) => [{ value: 0, expression, label }]
  expect(advStat!.stats).toEqual({
    count: entry('OBJECTID', '<b>All</b> &amp; more'),
    area: entry('OBJECTID', 'AREA'),
    max: entry('STOREYS', 'Most stories'),
    sum: entry('STOREYS', longLabel),
  })
  await userEvent.click(button('Edit').first())
  await expect.element(box('Count Label')).toHaveValue('<b>All</b> & more')
})
