/*
 * Applies the default layout of each theme to one open page, with added icons and groups, and
 * compares the order of the tools in the document with that in the configuration. Loading is
 * slowed down so that later requests finish first, which would reveal tools that are placed in
 * order of arrival.
 */
import { expect, test } from 'vitest'
import { configure, leaveMapBlank, openApplication, runInPage } from './openPage'
import town from './town'

interface Layout {
  widgetOnScreen: { widgets: { uri?: string }[] }
}

const layouts = import.meta.glob<Layout>('../app/themes/*/layouts/default/config.json', {
  eager: true,
  import: 'default',
})
const sample = (name: string) => ({ uri: `widgets/samplewidgets/WidgetCommunication/${name}/Widget` })
const groups = ['WidgetA', 'WidgetB'].map((name) => ({ label: name, widgets: [sample(name)] }))
const icons = ['Legend', 'LayerList'].map((name) => ({ uri: `widgets/${name}/Widget` }))

test('in every theme, the tools on the page are in the order of the configuration, whichever loads first', async () => {
  const { page } = await openApplication('', { config: town, serve: leaveMapBlank })
  await page.waitForFunction('globalThis._viewerMap?.loaded')
  // Each widget or panel finishes loading before those that were requested earlier.
  await runInPage(
    page,
    `globalThis.delayTools = () => {
      let delay = 1500
      const wait = () => new Promise((resolve) => setTimeout(resolve, (delay -= 100)))
      for (const [owner, name] of [[_panelManager.widgetManager, 'loadWidget'], [_panelManager, 'showPanel']])
        owner[name] = async (element) => (await wait(), Object.getPrototypeOf(owner)[name].call(owner, element))
    }`,
  )
  for (const [path, { widgetOnScreen }] of Object.entries(layouts)) {
    // In '../app/themes/BoxTheme/layouts/default/config.json', part 3 is 'BoxTheme'.
    const name = path.split('/')[3]!
    // Put icons into the first empty slots.
    const slots = widgetOnScreen.widgets.filter(({ uri }) => !uri)
    // Elements that aren't empty slots have index -1, and spreading the undefined icon adds
    // nothing. The same goes for a third empty slot, as there are two icons.
    const widgets = widgetOnScreen.widgets.map((element) => ({
      ...element,
      ...icons[slots.indexOf(element)],
    }))
    await runInPage(page, 'delayTools()')
    await configure(page, {
      ...town,
      theme: { name },
      widgetOnScreen: { ...widgetOnScreen, widgets, groups },
    })
    // Order is compared within each container, so the expected names are grouped by the container
    // that holds them.
    const { actual, expected } = await runInPage<Record<'actual' | 'expected', string[]>>(
      page,
      `const { widgets, groups } = _panelManager.widgetManager.appConfig.widgetOnScreen
      const containers = ['map', 'kesto-layout-manager'].map((id) => [...document.getElementById(id).children])
      const nameOf = (node) => node.dataset.widgetName || (node.matches('.kesto-panel') && node.ariaLabel)
      const actual = containers.flatMap((nodes) => nodes.map(nameOf).filter(Boolean))
      const names = [...widgets.filter(({ uri }) => uri).map(({ name }) => name), ...groups.map(({ label }) => label)]
      const expected = containers.flatMap((nodes) => names.filter((name) => nodes.some((node) => nameOf(node) === name)))
      return { actual, expected }`,
    )
    expect(actual, name).toEqual(expected)
    // Two empty lists would be equal too, so make sure that enough tools were found.
    expect(actual.length, name).toBeGreaterThan(6)
  }
})
