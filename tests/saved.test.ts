import { expect, inject, test } from 'vitest'
import { confirmSettings, openFile, save, waitForMapFrame } from './builderPage'
import { includedExamples } from './included'
import { reusePage, runInPage, stopDrawing } from './openPage'
import { readRecord } from './pseudoLanguage'
import town, { headerOf, mapBelowHeader } from './town'

interface ConfigElement {
  id?: string
  uri?: string
  widgets?: ConfigElement[]
}
interface Application {
  widgetOnScreen: Section
  widgetPool?: Section
}
interface Section {
  widgets?: ConfigElement[]
  groups?: ConfigElement[]
}

const applications: [name: string, config: Application][] = ['config.json', ...includedExamples].map(
  (path) => [path, readRecord(path) as unknown as Application],
)

/** Widgets that aren't in any example are tested together. */
const exampleUris = new Set(applications.flatMap(([, config]) => elementsOf(config).map(({ uri }) => uri)))
const widgets = Object.keys(import.meta.glob('../app/widgets/**/manifest.json'))
  .map((path) => ({ uri: path.replace('../app/', '').replace('manifest.json', 'Widget') }))
  .filter(({ uri }) => !exampleUris.has(uri))
applications.push([
  'all others',
  {
    ...town,
    theme: { name: 'FoldableTheme' },
    map: mapBelowHeader,
    widgetOnScreen: { widgets: [headerOf('FoldableTheme')] },
    widgetPool: { widgets },
  } as Application,
])

function elementsOf({ widgetOnScreen, widgetPool = {} }: Application): ConfigElement[] {
  return [widgetOnScreen, widgetPool].flatMap(({ widgets = [], groups = [] }) =>
    [...groups, ...widgets].flatMap((element) => [element, ...(element.widgets ?? [])]),
  )
}

/** Finds values that are missing or different after saving. */
function findLosses(saved: unknown, written: unknown, path = ''): string[] {
  if (saved === written) return []
  if (typeof written !== 'object' || typeof saved !== 'object' || !written || !saved)
    return [`${path}: ${JSON.stringify(written)} became ${JSON.stringify(saved)}`]
  return Object.entries(written).flatMap(([key, value]) =>
    findLosses((saved as Record<string, unknown>)[key], value, `${path}/${key}`),
  )
}

const testedUris = new Set<string>()
const openInBuilder = reusePage('builder/#tools', { reducedMotion: 'reduce' }, openFile)

/** Requests to the host where the application was saved. `openElsewhere` opens it on another one. */
const failedRequests: string[] = []
const openElsewhere = reusePage('', {
  reducedMotion: 'reduce',
  servicesUrl: inject('services').replace('localhost', '127.0.0.1'),
  serve: (page) =>
    page.route(`${inject('services')}/**`, (route) => {
      failedRequests.push(route.request().url())
      return route.abort()
    }),
})

test.each(applications)(
  'confirming every settings page loses nothing, and the saved application works on another computer: %s',
  async (_, config) => {
    const { page, errors } = await openInBuilder(config)
    const frame = await waitForMapFrame(page)
    await stopDrawing(frame)
    await page.locator('#widgets .settings').first().waitFor()
    expect(await save(page)).toEqual(config)

    const elements = await runInPage<{ id: string; uri: string; isTool: boolean; openAtStart?: boolean }[]>(
      frame,
      `const { default: ConfigManager } = await import('kesto/ConfigManager')
       const found = []
       ConfigManager.getInstance().getAppConfig().visitElement(({ id, uri, visible, openAtStart, isController }) => {
         if (uri) found.push({ id, uri, openAtStart, isTool: visible !== false && !isController })
       })
       return found`,
    )
    const untested = elements.filter(({ uri }) => !testedUris.has(uri))
    for (const { id, uri } of untested) {
      testedUris.add(uri)
      const key = `${id} settings`
      if (await page.locator(`[data-key="${key}"]`).count()) await confirmSettings(page, key)
    }
    const saved: Application = await save(page)
    expect(findLosses(saved, config)).toEqual([])
    expect(JSON.stringify(saved)).not.toContain(new URL(inject('services')).host)
    expect(errors).toEqual([])

    const { page: otherPage, waitForIdle } = await openElsewhere(saved)
    const runWithManager = <T>(code: string) =>
      runInPage<T>(
        otherPage,
        `const { default: Manager } = await import('kesto/WidgetManager'); return ${code}`,
      )
    const initialToolId = elements.find(({ isTool, openAtStart }) => isTool && openAtStart)?.id
    const isReady = `!!globalThis._viewerMap?.loaded && ${
      initialToolId ? `!!Manager.getInstance().getWidgetById('${initialToolId}')` : true
    }`
    await expect.poll(() => runWithManager(isReady)).toBe(true)
    for (const { id, isTool } of untested) {
      if (!isTool) continue
      await runWithManager(`Manager.getInstance().triggerWidgetOpen('${id}').then(() => {})`)
      await waitForIdle()
      const alerts = await otherPage.locator('[role=alert]:visible, .kesto-message:visible').allInnerTexts()
      expect(alerts.join('').trim(), id).toBe('')
    }
    expect(failedRequests.splice(0)).toEqual([])
  },
  120_000,
)
