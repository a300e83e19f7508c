import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type ReportConfig from '../ReportConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const extension = '/server/rest/services/DataReview/MapServer/exts/Vettra'
const vqsUrl = inject('services') + extension

const open = async (config: ReportConfig, map = 'data-review') =>
  openSetting<Setting>('DaradaRevuduv', {
    map: await openWebMap(map),
    width: 780,
    config: structuredClone(config),
  })
const sessions = (setting: Setting) => [...setting.defaultSessionSelect.options].map(({ text }) => text)

async function expectInvalid(setting: Setting, reason: string): Promise<void> {
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent(reason)
  await userEvent.click(page.getByRole('button', { name: 'OK', exact: true }))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
}

test('the web map’s layers are listed with their stored names', async () => {
  const hydrants = { id: 'HYDRANTS', alias: 'Fire hydrants', show: false, theirs: 1 }
  const setting = await open({ vqsUrl, sessionID: '2', layers: [hydrants as never], later: 1 })
  await expect.poll(() => sessions(setting)[1]).toBe('Session 2 : Street Field Check')
  const saved = setting.getConfig() as ReportConfig
  expect(saved).toMatchObject({ vqsUrl, sessionID: '2', includeReportedBy: 'logon', later: 1 })
  expect(saved.layers!.find(({ id }) => id === 'hydrants')).toEqual({
    label: 'Hydrants',
    id: 'hydrants',
    alias: 'Fire hydrants',
    show: false,
    theirs: 1,
    layerType: 'OrluneMapServiceLayer',
    url: expect.stringMatching(/\/Hydrants\/MapServer$/),
  })
  expect(saved.layers!.find(({ id }) => id === 'signs')).toMatchObject({ alias: 'Signs', show: true })
})

test('only layers whose features can be identified are listed', async () => {
  const setting = await open({}, 'every-kind')
  await expect.poll(() => setting.layerTable.getRows().length).toBeGreaterThan(0)
  const listed = setting.layerTable.getRows().map((row) => setting.layerTable.entryOf(row)!.id)
  // "states" is a WMS layer, although its URL contains "MapServer".
  expect(listed).toEqual(['atlas', 'land', 'requests'])
})

test('a session is only valid for its own service', async () => {
  const setting = await open({}, 'light-base-map')
  await expect.element(page.getByText(nls.noLayers)).toBeVisible()
  await expectInvalid(setting, nls.warning)
  await userEvent.fill(setting.vqsUrl.inputNode, vqsUrl)
  await expectInvalid(setting, nls.noSessionName)
  await userEvent.click(page.getByRole('button', { name: nls.setSource, exact: true }))
  await expect.poll(() => sessions(setting).length).toBeGreaterThan(2)
  setting.defaultSessionSelect.value = '3'
  await userEvent.click(page.getByText(nls.getDefaultUser))
  await expectInvalid(setting, nls.noUserName)
  await userEvent.fill(setting.defaultUserName.inputNode, 'Ann')
  expect(setting.getConfig()).toEqual({
    vqsUrl,
    sessionID: 3,
    layers: [],
    includeReportedBy: 'default',
    defaultUserName: 'Ann',
  })
  // At another URL, the same IDs may belong to other sessions.
  await userEvent.fill(setting.vqsUrl.inputNode, `${vqsUrl}?token=1`)
  await expectInvalid(setting, nls.noSessionName)
})

test('the stored session is kept while its service doesn’t respond', async () => {
  const stored = { vqsUrl: `${inject('services')}/switch/status:503${extension}`, sessionID: 2 }
  const setting = await open(stored)
  await expect.element(page.getByRole('button', { name: 'Try again' })).toBeVisible()
  expect(setting.getConfig()).toMatchObject(stored)
})
