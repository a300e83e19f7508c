/*
 * Opens the settings page in a browser with a stored configuration, then checks what it would save
 * and what its tables show. Changes are made with clicks and selections, as a user would make
 * them. Rows are found by position, so the expectations depend on the order of the configured
 * units.
 */
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import { expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type { UnitChoice } from '../units'
import type Setting from './Setting'

const open = (config: Record<string, unknown>) => openSetting<Setting>('Draw', { config, width: 600 })
const choice = (unit: string, abbr: string): UnitChoice => ({ unit, abbr })
const add = page.getByRole('button', { name: 'Add Length Unit' })
/**
 * The header is a row too, so the first unit is in the second row.
 */
const row = (index: number) => page.getByRole('row').nth(index + 1)
const optionsIn = (index: number) =>
  [...row(index).element().querySelector('select')!.options].map(({ text }) => text)

it('saves only its own settings, with known units and their standard abbreviations', async () => {
  const stored = {
    distanceUnits: [choice('METERS', 'metres'), choice('NAUTICAL_MILES', 'nm'), choice('FEET', 'ft')],
    areaUnits: [choice('HECTARES', 'ha')],
    isOperationalLayer: true,
    other: 1,
  }
  const setting = await open(stored)
  const expected = {
    distanceUnits: [choice('METERS', 'm'), choice('FEET', 'ft')],
    areaUnits: [choice('HECTARES', 'ha')],
    isOperationalLayer: true,
  }
  expect(getSavedConfig(setting)).toEqual(expected)
  // Reading a second time shows that reading doesn't change the settings.
  expect(getSavedConfig(setting)).toEqual(expected)
  const empty = {}
  setting.setConfig(empty)
  expect(getSavedConfig(setting)).toEqual({ distanceUnits: [], areaUnits: [], isOperationalLayer: false })
  // The default is written into the object that was passed in, not only into the saved copy.
  expect(empty).toMatchObject({ isOperationalLayer: false })
})

it('offers each unit once', async () => {
  const setting = await open({ distanceUnits: [choice('KILOMETERS', 'km'), choice('METERS', 'm')] })
  expect(optionsIn(0)).toEqual(['Kilometers', 'Miles', 'Feet', 'Yards'])
  await userEvent.selectOptions(row(0).getByRole('combobox'), 'Feet')
  // The abbreviation and the conversion are in neighboring cells, so their texts join without a
  // space.
  await expect.element(row(0)).toHaveTextContent(/ft3\.2808/)
  expect(optionsIn(1)).toEqual(['Meters', 'Kilometers', 'Miles', 'Yards'])
  // Two of the five units are in use, so three clicks add the rest in the order of the unit list:
  // kilometers, miles, yards.
  for (let count = 0; count < 3; count++) await userEvent.click(add)
  const units = () => getSavedConfig(setting).distanceUnits!.map(({ unit }) => unit)
  expect([units(), add.element().ariaDisabled]).toEqual([
    ['FEET', 'METERS', 'KILOMETERS', 'MILES', 'YARDS'],
    'true',
  ])
  // Without meters, the rows are feet, kilometers, miles, yards. Moving the last one up puts yards
  // before miles, and the next click adds meters, the only unit left, at the end.
  await userEvent.click(row(1).element().querySelector('.row-delete-div')!)
  await userEvent.click(row(3).element().querySelector('.row-up-div')!)
  await userEvent.click(add)
  expect(units()).toEqual(['FEET', 'KILOMETERS', 'YARDS', 'MILES', 'METERS'])
})

it('shows how many of each unit make a square meter', async () => {
  await open({ areaUnits: [choice('SQUARE_MILES', 'mi2'), choice('ACRES', ''), choice('SQUARE_METERS', '')] })
  await userEvent.click(page.getByRole('tab', { name: 'Areas' }))
  // No distance units are configured, so the cells found in the whole document belong to the area
  // table.
  const cells = [...document.querySelectorAll('td.conversion')].map(({ textContent }) => textContent)
  expect(cells).toEqual(['3.861021e-7', '0.00024710538147', '1'])
})
