import getSavedConfig from 'kesto/getSavedConfig.fixture'
import portalUtils from 'kesto/portalUtils'
import { expect, test, vi } from 'vitest'
import { openSetting } from '../openWidget.fixture'
import type Setting from './setting/Setting'

test.each([
  [{ scalebarUnit: 'metric', scalebarStyle: '' }, 'metric', 'line'],
  [{ scalebarUnit: '', scalebarStyle: 'ruler' }, 'english', 'ruler'],
  [undefined, 'english', 'line'],
])(
  'opening and saving the settings %j stores the unit and style that the widget uses',
  async (scalebar, unit, style) => {
    vi.spyOn(portalUtils, 'getUnits').mockResolvedValue('english')
    const page = await openSetting<Setting>('Scalebar', { config: { scalebar } })
    await vi.waitUntil(() => page.selectUnit)
    expect(getSavedConfig(page)).toEqual({ scalebar: { scalebarUnit: unit, scalebarStyle: style } })
  },
)
