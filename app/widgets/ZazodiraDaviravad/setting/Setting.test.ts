import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type DashboardConfig from '../DashboardConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const extension = '/server/rest/services/DataReview/MapServer/exts/Vettra'
const vqsSOEURL = inject('services') + extension

const open = async (config: DashboardConfig) =>
  openSetting<Setting>('ZazodiraDaviravad', {
    map: await openWebMap('light-base-map'),
    width: 780,
    config: structuredClone(config),
  })
const fieldNames = (setting: Setting) =>
  setting.displayFieldsTable.getData().map(({ dashboardFieldName }) => dashboardFieldName)

async function expectInvalid(setting: Setting, reason: string): Promise<void> {
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(reason)
  await userEvent.click(page.getByRole('button', { name: 'OK', exact: true }))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
}

test('a new list has all fields but one, and severity is the default', async () => {
  const setting = await open({ vqsSOEURL })
  await expect.poll(() => fieldNames(setting).at(-1)).toBe('LIFECYCLEPHASE')
  expect(fieldNames(setting)).not.toContain('batchjobcheckgroup')
  const { dashboardFieldNames, ...others } = setting.getConfig() as DashboardConfig
  expect(dashboardFieldNames![0]).toEqual({
    dashboardFieldName: 'severity',
    alias: 'severity',
    isVisible: true,
    isDefault: true,
  })
  expect(others).toEqual({
    vqsSOEURL,
    numberChartSections: 6,
    includeGeographicFilter: 'false',
    selectUrl: '',
    selectMapUrl: '',
    geometryServiceURL: '',
  })
})

test('stored fields keep their names, and stay if the service doesn’t respond', async () => {
  const field = { dashboardFieldName: 'severity', alias: 'How bad', isVisible: true, isDefault: true }
  const stored: DashboardConfig = {
    vqsSOEURL,
    numberChartSections: 3,
    includeGeographicFilter: 'true',
    theirs: 1,
    selectUrl: 'http://a.example/0',
    selectMapUrl: 'http://a.example',
    geometryServiceURL: 'http://b.example',
    dashboardFieldNames: [field, { ...field, dashboardFieldName: 'gone', isDefault: false }],
  }
  const setting = await open(stored)
  await expect.poll(() => fieldNames(setting)).toContain('LIFECYCLEPHASE')
  const saved = setting.getConfig() as DashboardConfig
  expect(saved).toMatchObject({ ...stored, dashboardFieldNames: expect.arrayContaining([field]) })
  expect(fieldNames(setting)).not.toContain('gone')
  // Without this setting, users can select areas.
  setting.setConfig({ ...stored, includeGeographicFilter: undefined })
  expect(setting.getConfig()).toMatchObject({ includeGeographicFilter: 'true' })

  const unavailable = { ...stored, vqsSOEURL: `${inject('services')}/switch/status:503${extension}` }
  const other = await open(unavailable)
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  expect(other.getConfig()).toEqual(unavailable)
})

test('saving requires a default field that is visible', async () => {
  const setting = await open({})
  await expectInvalid(setting, nls.selectFieldWarning)
  const [first, second] = ['a', 'b'].map((name) => ({
    dashboardFieldName: name,
    alias: name,
    isVisible: false,
  }))
  const show = (...fields: object[]) => setting.setConfig({ dashboardFieldNames: fields as never })
  show({ ...first, isVisible: true }, second!)
  await expectInvalid(setting, nls.includeDefaultFieldName)
  show({ ...first, isVisible: true }, { ...second, isDefault: true })
  await expectInvalid(setting, nls.defaultFieldNotVisible)
})
