import getSavedConfig from 'kesto/getSavedConfig.fixture'
import openWebMap from 'kesto/openWebMap.fixture'
import { expect, inject, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import stored from '../example.fixture'
import type Setting from './Setting'

async function open(config: object = stored): Promise<Setting> {
  const map = await openWebMap('neighbourhood')
  document.getElementById(kestoConfig.mainPageId)!.style.height = '700px'
  const setting = await openSetting<Setting>('NearMe', {
    map,
    width: 780,
    height: 460,
    config: structuredClone(config) as Record<string, unknown>,
  })
  await expect.poll(() => setting.routeService.value).toBeTruthy()
  return setting
}

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('stored settings are preserved, and the web map provides the layers’ pop-ups', async () => {
  const config = {
    ...stored,
    travelModeService: `${inject('services')}/modes/GPServer`,
    fontColor: '#335577',
    symbols: { routeSymbol: { type: 'corvaneSLS', style: 'corvaneSLSSolid', width: 3 } },
    searchExtent: 1,
  }
  const { searchLayers, ...others } = getSavedConfig(await open(config))
  const { searchLayers: before, ...rest } = config
  expect(others).toEqual(rest)
  expect(searchLayers).toMatchObject(before!)
  expect(searchLayers![0]!.popupInfo).toMatchObject({ title: '{NAME}', showAttachments: true })
})

test('layers selected in the tree replace the previous ones, and distances are rounded', async () => {
  const setting = await open({})
  expect(setting.getConfig()).toBe(false)
  await expect.element(page.getByRole('alertdialog')).toHaveTextContent('Select the layers')
  await userEvent.click(button('OK'))
  await expect.poll(() => document.querySelector('[role=alertdialog]')).toBe(null)
  const selectLayers = async (...names: string[]) => {
    await userEvent.click(button('Set').first())
    const tree = page.getByRole('tree')
    await userEvent.click(tree.getByText('Neighborhood'))
    for (const name of names) await userEvent.click(tree.getByText(name))
    await userEvent.click(button('OK'))
    await expect.poll(() => document.querySelector('.kesto-popup')).toBe(null)
  }
  await selectLayers('Schools', 'Parks')
  await selectLayers('Bicycle routes')
  setting.maxBufferDistance.setValue(20.4)
  setting.defaultBufferDistance.setValue(12.6)
  const { searchLayers, maxBufferDistance, defaultBufferDistance, fontColor, symbols } =
    getSavedConfig(setting)
  const { title, url, layerId, baseURL, geometryType } = stored.searchLayers![3]!
  expect(searchLayers).toMatchObject([{ title, url, layerId, baseURL, geometryType }])
  expect([maxBufferDistance, defaultBufferDistance]).toEqual([20, 13])
  // If the author hasn't selected a color or symbols, none are stored, so the defaults apply.
  expect([fontColor, symbols]).toEqual([undefined, undefined])
})
