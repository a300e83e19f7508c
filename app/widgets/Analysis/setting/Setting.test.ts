import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { openSetting } from '../../openWidget.fixture'
import type AnalysisConfig from '../AnalysisConfig'
import nls from './nls/strings.json'
import type Setting from './Setting'

const visibility = { showHelp: true, showCredits: false, showChooseExtent: true, showReadyToUseLayers: false }
const merge = {
  ...visibility,
  name: 'MergeLayers',
  toolLabel: 'Join',
  showHelp: false,
  showReadyToUseLayers: true,
  allowToExport: true,
  returnFeatureCollection: true,
  disableRunAnalysis: true,
}
const buffers = {
  ...visibility,
  name: 'CreateBuffers',
  toolLabel: 'Around',
  allowToExport: false,
  returnFeatureCollection: false,
}

test('stored tools are saved unchanged, in the default order, and new tools get the default options', async () => {
  await page.viewport(1100, 800)
  // This tool has no form here. The page doesn't list it, but keeps its entry.
  const trace = { name: 'TraceDownstream', toolLabel: 'Where water goes' }
  const config = { analysisTools: [merge, trace, buffers], own: 1 } as AnalysisConfig
  const setting = await openSetting<Setting>('Analysis', { config, width: 800, height: 700 })
  expect(setting.getConfig()).toEqual({ analysisTools: [buffers, merge, trace], own: 1 })
  await expect.element(page.getByText('2/19')).toBeVisible()

  await userEvent.click(page.getByText('Extract Data', { exact: true }))
  await userEvent.click(page.getByRole('button', { name: `${nls.toolSetting}: Extract Data` }))
  await userEvent.clear(page.getByRole('textbox'))
  const extract = { ...visibility, name: 'ExtractData', allowToExport: false }
  expect(setting.getConfig().analysisTools).toEqual([buffers, extract, merge, trace])

  const all = page.getByRole('checkbox', { name: nls.selectAll })
  await userEvent.click(all)
  expect(setting.getConfig().analysisTools).toHaveLength(20)
  await userEvent.click(page.getByRole('checkbox', { name: 'Merge Layers' }))
  await expect.element(all).not.toBeChecked()
  expect(setting.getConfig().analysisTools).toHaveLength(19)
})
