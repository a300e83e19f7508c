/*
 * Runs the settings page in a browser. Each test mounts it through open with its own configuration
 * and compares the configuration that comes back.
 */
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import freshPage from 'kesto/testPage'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { LayerListConfig } from '../LayerListConfig'
import nls from './nls/strings.json'
import Setting from './Setting'
import templateString from './Setting.html?raw'

function open(config: object): Setting {
  const page = new Setting({ nls, templateString, config: config as LayerListConfig })
  freshPage().append(page.domNode)
  page.startup()
  return page
}

test('edits the menu options, and preserves unknown settings', async () => {
  const config = { showLegend: true, other: 1, contextMenu: { ZoomTo: true, Transparency: true, Own: 'x' } }
  const page = open(config)
  await userEvent.click(page.transparency.boxNode)
  // The page edits the object it was given and returns that same object.
  expect(page.getConfig()).toBe(config)
  const off = { EnableOrDisablePopup: false, MoveupOrMovedown: false, OpenAttributeTable: false }
  // Only Transparency was clicked. The four options that were missing are saved as false, because
  // a contextMenu exists, and the unknown "Own" survives.
  expect(config).toEqual({
    showLegend: true,
    other: 1,
    contextMenu: {
      ZoomTo: true,
      Transparency: false,
      ...off,
      DescriptionOrShowItemDetailsOrDownload: false,
      Own: 'x',
    },
  })
})

test('without menu options in the configuration, all are on', () => {
  // The menu options default to on, but the legend defaults to off.
  const { showLegend, contextMenu = {} } = getSavedConfig(open({}))
  expect([showLegend, Object.values(contextMenu)]).toEqual([false, Array(6).fill(true)])
})
