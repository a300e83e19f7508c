import { expect, inject, test } from 'vitest'
import { openApplication, phone, runInPage, signInAtPortal } from './openPage'
import town, { headerOf, mapBelowHeader } from './town'

const sample = (id: string, name: string, label: string) => ({
  id,
  label,
  uri: `widgets/samplewidgets/${name}/Widget`,
})

const config = {
  ...town,
  appId: 'mapping-application',
  title: 'Trees',
  links: [{ label: 'Town', url: 'https://example.com/' }],
  theme: { name: 'FoldableTheme' },
  map: mapBelowHeader,
  widgetOnScreen: {
    widgets: [headerOf('FoldableTheme', { groupSetting: [{ label: 'Talk', type: 'dropDown' }] })],
  },
  widgetPool: {
    panel: {
      uri: 'themes/FoldableTheme/panels/FoldablePanel/Panel',
      position: { right: 10, top: 10, width: 360 },
    },
    widgets: [sample('demo', 'Demo', 'Demo')],
    groups: [
      {
        id: 'talk',
        label: 'Talk',
        widgets: [
          sample('a', 'WidgetCommunication/WidgetA', 'Widget A'),
          sample('b', 'WidgetCommunication/WidgetB', 'Widget B'),
        ],
      },
    ],
  },
}

test('users sign in from the header, and sign out from the links panel on a phone', async () => {
  const { page, errors } = await openApplication('', { config })
  const { username } = inject('accounts').viewer
  const section = page.locator('.signin-section')
  await signInAtPortal(page, 'viewer')
  expect(await section.getByText('Sign In').isVisible()).toBe(false)
  expect(await page.locator(':focus').textContent()).toBe(username)
  const account = await section.getByText(username).getAttribute('href')
  expect((await page.request.get(account!)).status()).toBe(200)
  const icon = await page.getByRole('button', { name: 'Demo' }).boundingBox()
  expect(icon).toMatchObject({ width: 48, height: 48, y: 0 })

  // The portal remembers the user until the user signs out.
  await page.reload()
  await section.getByText(username).waitFor()
  await page.setViewportSize({ width: 300, height: 600 })
  await page.getByRole('button', { name: 'Menu' }).click()
  const panel = page.getByRole('dialog', { name: 'Trees' })
  await panel.getByText(username).waitFor()
  await Promise.all([page.waitForEvent('load'), panel.getByText('Sign Out').click()])
  await page.setViewportSize({ width: 1000, height: 600 })
  const [signInPage] = await Promise.all([page.waitForEvent('popup'), section.getByText('Sign In').click()])
  await signInPage.waitForSelector('input[name="password"]')
  expect(errors).toEqual([])
})

test('an open widget stays open when the builder changes the header, even if it was opened from a menu', async () => {
  const { page, errors } = await openApplication('', { config, ...phone })
  await page.getByRole('button', { name: 'Talk' }).tap()
  await page.getByRole('menuitem', { name: 'Widget A' }).tap()
  await page.waitForSelector('#a_panel .kesto-widget')
  await runInPage(
    page,
    `const { default: topic } = await import('toolkit/topic')
     const { default: ConfigManager } = await import('kesto/ConfigManager')
     const element = ConfigManager.getInstance().getAppConfig().getConfigElementById('header')
     element.config = { groupSetting: [] }
     document.querySelector('#header').dataset.isOld = 'yes'
     topic.publish('builder/widgetChanged', element)`,
  )
  await page.waitForSelector('#header:not([data-is-old]) .kesto-state-selected[title="Talk"]')
  await page.waitForSelector('#a_panel .kesto-widget')
  expect(await page.locator('.drop-triangle').count()).toBe(0)

  // Groups without a setting open all their widgets, even if another widget requests only one of them.
  await runInPage(
    page,
    `const { default: WidgetManager } = await import('kesto/WidgetManager')
     await WidgetManager.getInstance().triggerWidgetOpen('b')`,
  )
  await page.waitForSelector('#talk_panel .kesto-widget >> nth=1')
  await page.waitForSelector('#a_panel', { state: 'hidden' })
  expect(errors).toEqual([])
})
