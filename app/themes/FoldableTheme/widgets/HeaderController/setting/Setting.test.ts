import type { LiveAppConfig } from 'kesto/AppConfig'
import freshPage from 'kesto/testPage'
import { expect, it } from 'vitest'
import nls from './nls/strings.json'
import Setting from './Setting'

function show(labels: string[], config: Record<string, unknown>): Setting {
  const groups = labels.map((label) => ({ id: label, label, widgets: [] }))
  const page = new Setting({ nls, config, appConfig: { widgetPool: { groups } } as unknown as LiveAppConfig })
  page.placeAt(freshPage())
  page.startup()
  return page
}

it('finds each group’s setting by its label, and lists the groups in the order of the pool', () => {
  const config = {
    other: 1,
    groupSetting: [
      { label: 'B', type: 'dropDown' },
      { label: 'gone', type: 'dropDown' },
    ],
  }
  const page = show(['A', 'B', 'C'], config)
  const choices = () =>
    [...page.domNode.querySelectorAll<HTMLInputElement>('input')].map(({ checked }) => checked)
  expect(choices()).toEqual([true, false, false, true, true, false])
  page.domNode.querySelectorAll('input')[5]!.click()
  expect(choices()).toEqual([true, false, false, true, false, true])
  expect(page.getConfig()).toBe(config)
  expect(config).toEqual({
    other: 1,
    groupSetting: [
      { label: 'A', type: 'openAll' },
      { label: 'B', type: 'dropDown' },
      { label: 'C', type: 'dropDown' },
    ],
  })
  // Another configuration replaces all settings.
  page.setConfig({})
  expect(choices()).toEqual([true, false, true, false, true, false])
})

it('shows a message if there are no groups', () => {
  const page = show([], { groupSetting: [{ label: 'gone', type: 'dropDown' }] })
  expect(page.noGroupTip.checkVisibility()).toBe(true)
  expect(page.tableInfo.checkVisibility()).toBe(false)
  expect(page.getConfig()).toEqual({ groupSetting: [] })
})
