import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openApplication, phone, runInPage } from './openPage'
import town from './town'

/** The simplest controller for a theme: a button for each entry of the pool. */
const files = {
  'widgets/Bar/manifest.json': JSON.stringify({
    name: 'Bar',
    version: '1.0',
    label: 'Bar',
    properties: {
      isController: true,
      inPanel: false,
      hasLocale: false,
      hasStyle: false,
      hasConfig: false,
      hasUIFile: false,
    },
  }),
  'widgets/Loose/manifest.json': JSON.stringify({
    name: 'Loose',
    version: '1.0',
    label: 'Loose',
    properties: { inPanel: false, hasLocale: false, hasStyle: false, hasConfig: false, hasUIFile: false },
  }),
  'widgets/Loose/Widget.js': `
    import BaseWidget from 'kesto/BaseWidget'
    export default class Widget extends BaseWidget {}`,
  'widgets/Bar/Widget.js': `
    import BaseWidget from 'kesto/BaseWidget'
    import PoolControllerMixin from 'kesto/PoolControllerMixin'

    export default class Widget extends PoolControllerMixin(BaseWidget) {
      startup() {
        super.startup()
        for (const { id, label } of this.getAllConfigs()) {
          const button = Object.assign(document.createElement('button'), { textContent: label })
          button.addEventListener('click', () => this.setOpenedIds([id]))
          this.domNode.append(button)
        }
      }
      panelOf(id) {
        return this.panelManager.getPanelById(id + '_panel')
      }
      getOpenedIds() {
        return this.getAllConfigs().map(({ id }) => id).filter((id) => (this.panelOf(id)?.state ?? 'closed') !== 'closed')
      }
      setOpenedIds(ids) {
        for (const id of ids) void this.panelManager.showPanel(this.getConfigById(id))
      }
    }`,
}

const sample = (id: string, name: string, overrides = {}) => ({
  id,
  uri: `widgets/samplewidgets/${name}/Widget`,
  ...overrides,
})

const config = {
  ...town,
  widgetOnScreen: {
    widgets: [
      { id: 'bar', uri: 'widgets/Bar/Widget', position: { right: 60, top: 7 } },
      {
        id: 'loose',
        uri: 'widgets/Loose/Widget',
        icon: 'images/shortcut.png',
        position: { left: 7, top: 7 },
        closeable: true,
      },
    ],
  },
  widgetPool: {
    panel: { uri: 'kesto/OnScreenWidgetPanel', position: { left: 20, top: 20 } },
    groups: [
      {
        id: 'talk',
        label: 'Talk',
        widgets: [
          sample('a', 'WidgetCommunication/WidgetA'),
          sample('b', 'WidgetCommunication/WidgetB', { visible: false }),
          sample('demo', 'Demo', { config: { configText: 'first' } }),
        ],
      },
    ],
    widgets: [sample('library', 'UseOutsideLibrary')],
  },
}

const publish = (page: Page, name: string, data: object) =>
  runInPage(
    page,
    `(await import('toolkit/topic')).default.publish('builder/${name}', ${JSON.stringify(data)})`,
  )

test('a controller opens the widgets and groups of the pool, each in its own panel', async () => {
  const { page, errors } = await openApplication('', { config, files })
  await page.click('#bar >> text=Talk')
  await page.waitForSelector('#talk_panel >> text=Publish Data With History')
  await page.waitForSelector('#talk_panel >> text=[first]')
  expect(await page.locator('#talk_panel .kesto-widget-frame').count()).toBe(2)

  await page.click('#bar >> text=Use Outside Library')
  await page.waitForSelector('#library_panel >> text=added by the outside library')
  const dialogOpened = page.waitForEvent('dialog')
  const clicked = page.click('text=GetMapId')
  const dialog = await dialogOpened
  expect(dialog.message()).toBe('map')
  await dialog.accept()
  await clicked

  // If a widget in the pool changes, the controller is created again, and everything that was open reopens.
  const element = sample('demo', 'Demo', { config: { configText: 'second' } })
  await runInPage(
    page,
    `const { default: topic } = await import('toolkit/topic')
     const { default: ConfigManager } = await import('kesto/ConfigManager')
     const element = ConfigManager.getInstance().getAppConfig().getConfigElementById('demo')
     topic.publish('builder/widgetChanged', { ...element, ...${JSON.stringify(element)} })`,
  )
  await page.waitForSelector('#talk_panel >> text=[second]')
  await page.waitForSelector('#library_panel >> text=added by the outside library')

  // Widgets that are removed from the pool disappear from the page.
  await publish(page, 'widgetPoolChanged', {
    controllerId: 'bar',
    widgets: [],
    groups: config.widgetPool.groups,
  })
  await page.waitForSelector('#library_panel', { state: 'detached' })
  await page.waitForSelector('#talk_panel')
  expect(await page.locator('#bar button').allInnerTexts()).toEqual(['Talk'])
  expect(errors).toEqual([])
})

test('a widget can be opened by its ID, wherever it is, even on a phone', async () => {
  const { page } = await openApplication('', { config, files, ...phone })
  await page.waitForSelector('#bar button')
  const state = await runInPage(
    page,
    `const { default: WidgetManager } = await import('kesto/WidgetManager')
     const widget = await WidgetManager.getInstance().triggerWidgetOpen('demo')
     return [widget.state, widget.domNode.checkVisibility()]`,
  )
  expect(state).toEqual(['opened', true])
  const position = await runInPage(
    page,
    `const { default: WidgetManager } = await import('kesto/WidgetManager')
     const widget = await WidgetManager.getInstance().triggerWidgetOpen('loose')
     const { left, top } = widget.domNode.getBoundingClientRect()
     return [left, top]`,
  )
  // Below its icon, which is 40 pixels high.
  expect(position).toEqual([7, 48])
  expect(await page.locator('#talk_panel').boundingBox()).toMatchObject({
    x: 0,
    y: 390,
    width: 390,
    height: 390,
  })
})
