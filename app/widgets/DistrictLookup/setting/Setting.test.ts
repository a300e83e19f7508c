import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import stored from '../example.fixture'
import type Setting from './Setting'

const services = inject('services')

async function open(config: object = stored, item = 'districts'): Promise<Setting> {
  const map = await openWebMap(item)
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  const setting = await openSetting<Setting>('DistrictLookup', {
    map,
    width: 780,
    height: 460,
    config: structuredClone(config) as Record<string, unknown>,
  })
  await expect.poll(() => setting.routeService.value).toBeTruthy()
  return setting
}

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('stored settings are restored, and updated with the web map’s pop-ups', async () => {
  const symbols = { precinctSymbol: { type: 'corvaneSFS', style: 'corvaneSFSNull' } }
  const config = { ...stored, travelModeService: `${services}/modes/GPServer`, symbols, later: 1 }
  const { precinctLayerInfo, pollingPlaceLayerInfo, ...others } = getSavedConfig(await open(config))
  expect(others).toEqual({
    routeService: config.routeService,
    travelModeService: config.travelModeService,
    directionLengthUnit: config.directionLengthUnit,
    symbols,
    later: 1,
  })
  expect(precinctLayerInfo).toMatchObject({ ...stored.precinctLayerInfo, popupInfo: { title: '{NAME}' } })
  expect(pollingPlaceLayerInfo).toMatchObject({
    ...stored.pollingPlaceLayerInfo,
    popupInfo: { showAttachments: true },
  })
})

test('a polygon layer and a related point layer have to be selected before anything is saved', async () => {
  const setting = await open({})
  expect(setting.getConfig()).toBe(false)
  await userEvent.click(button('OK'))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
  await userEvent.click(button('Set').first())
  await userEvent.click(page.getByTitle('Select a layer'))
  const treeItem = page.getByRole('tree').getByText('Districts')
  await userEvent.click(treeItem)
  await expect.poll(() => treeItem.elements()).toHaveLength(2)
  await userEvent.click(treeItem.last())
  await expect.element(page.getByRole('option', { name: 'Meeting places' })).toBeInTheDocument()
  await userEvent.click(button('OK'))
  await expect.element(page.getByRole('listitem').last()).toHaveTextContent('Meeting places')
  const { precinctLayerInfo, pollingPlaceLayerInfo, symbols } = getSavedConfig(setting)
  const { popupInfo: _, title, ...precincts } = stored.precinctLayerInfo!
  expect(precinctLayerInfo).toMatchObject(precincts)
  expect(pollingPlaceLayerInfo).toMatchObject({ relationShipId: 2, layerId: 3, title: 'Meeting places' })
  expect(symbols).toBeUndefined()
})

test('only a task that provides travel modes is accepted', async () => {
  const setting = await open()
  const before = setting.travelModeService.value
  await userEvent.click(page.getByRole('tab', { name: 'Directions' }))
  await userEvent.click(button('Set').last())
  const selectTask = async (task: string) => {
    await userEvent.click(page.getByRole('radio', { name: 'Service URL' }))
    const urlBox = page.getByRole('dialog').last().getByRole('textbox').last()
    await userEvent.fill(urlBox, `${services}/server/rest/services/Utilities/${task}`)
    await userEvent.click(button('Validate'))
    await expect.element(button('OK')).toBeEnabled()
    await userEvent.click(button('OK'))
  }
  await selectTask('PrintingTools/GPServer/Get%20Layout%20Templates%20Info%20Task')
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent("doesn't provide travel modes")
  expect(setting.travelModeService.value).toBe(before)
  await userEvent.click(page.getByRole('alertdialog').getByRole('button'))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
  await selectTask('Routing/GPServer/GetTravelModes')
  await expect.poll(() => setting.travelModeService.value).toMatch(/GetTravelModes$/)
  await expect.poll(() => document.querySelector('.kesto-popup')).toBe(null)
})

test('a message says that routing is turned off on a map, and the services are kept', async () => {
  const setting = await open(stored, 'planning')
  await userEvent.click(page.getByRole('tab', { name: 'Directions' }))
  await expect.element(page.getByText(/Routing is turned off/)).toBeVisible()
  expect(getSavedConfig(setting).routeService).toBe(stored.routeService)
})
