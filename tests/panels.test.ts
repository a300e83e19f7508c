import { expect, test } from 'vitest'
import { openApplication } from './openPage'
import town from './town'

const createConfig = (theme: string, panel: string, position: object, options = {}) => ({
  ...town,
  theme: { name: theme },
  map: { itemId: 'demonstration', position: { left: 0, top: 40, right: 0, bottom: 0 } },
  widgetOnScreen: {
    groups: [
      {
        id: 'tools',
        label: 'Tools',
        panel: { uri: `themes/${theme}/panels/${panel}/Panel`, position, options },
        widgets: ['Demo', 'Simple', 'WidgetCommunication/WidgetA'].map((name) => ({
          uri: `widgets/samplewidgets/${name}/Widget`,
          label: name,
        })),
      },
    ],
  },
  widgetPool: {},
})

const besideMap = { top: 0, bottom: 0, width: 300, relativeTo: 'map' }

test.each([
  ['FoldableTheme', 'DockablePanel', { region: 'left' }],
  ['ZavazidOduTheme', 'LDockablePanel', {}],
])(
  'in the %s, the map moves aside for its %s, and is resized only once each time',
  async (theme, panel, options) => {
    const { page, errors } = await openApplication('', {
      config: createConfig(theme, panel, besideMap, options),
    })
    await page.waitForSelector('text=I am a demo widget')
    const mapBox = () => page.locator('#map').boundingBox()
    await expect.poll(mapBox).toEqual({ x: 300, y: 40, width: 980, height: 760 })
    expect(await page.locator('#tools_panel').boundingBox()).toEqual({ x: 0, y: 40, width: 300, height: 760 })

    await page.evaluate('resizes = 0; _viewerMap.on("resize", () => resizes++)')
    await page.click('#tools_panel > .bar')
    await expect.poll(mapBox).toEqual({ x: 0, y: 40, width: 1280, height: 760 })
    await page.click('#tools_panel > .bar')
    await expect.poll(mapBox).toEqual({ x: 300, y: 40, width: 980, height: 760 })
    await page.evaluate(
      'new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))',
    )
    expect(await page.evaluate('resizes')).toBe(2)
    expect(errors).toEqual([])
  },
)

test("folding and unfolding a sidebar beside the map doesn't move the map's center", async () => {
  const position = { left: 0, top: 0, bottom: 0, relativeTo: 'browser' }
  const config = {
    ...town,
    theme: { name: 'TabTheme' },
    widgetOnScreen: {
      widgets: [{ uri: 'themes/TabTheme/widgets/SidebarController/Widget', position }],
    },
    widgetPool: {
      panel: { uri: 'themes/TabTheme/panels/TabPanel/Panel' },
      widgets: [{ uri: 'widgets/samplewidgets/Demo/Widget' }],
    },
  }
  const { page, errors } = await openApplication('', { config })
  const readCenter = () => page.evaluate('Math.round(_viewerMap.extent.getCenter().x)')
  const widthOfMap = () => page.evaluate('_viewerMap.width')
  const fold = page.locator('.do-resize')
  await fold.click()
  await expect.poll(widthOfMap).toBe(900)
  await fold.click()
  await expect.poll(widthOfMap).toBe(1232)
  const before = await readCenter()
  await fold.click()
  await expect.poll(widthOfMap).toBe(900)
  expect(await readCenter()).toBe(before)
  expect(errors).toEqual([])
})
