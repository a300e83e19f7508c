import { expect, inject, test } from 'vitest'
import { confirmSettings, frameWithMap, openFile, save } from './builderPage'
import { includedExamples } from './included'
import { inPage, inTurn, stopDrawing } from './openPage'
import { readRecord } from './pseudoLanguage'
import town, { headerOf, mapBelowHeader } from './town'

interface Element {
  id?: string
  uri?: string
  widgets?: Element[]
}
interface Application {
  widgetOnScreen: Section
  widgetPool?: Section
}
interface Section {
  widgets?: Element[]
  groups?: Element[]
}

const applications: [name: string, config: Application][] = ['config.json', ...includedExamples].map(
  (path) => [path, readRecord(path) as unknown as Application],
)

/** Widgets that aren't in any example are tested together. */
const seen = new Set(applications.flatMap(([, config]) => elementsOf(config).map(({ uri }) => uri)))
const widgets = Object.keys(import.meta.glob('../app/widgets/**/manifest.json'))
  .map((path) => ({ uri: path.replace('../app/', '').replace('manifest.json', 'Widget') }))
  .filter(({ uri }) => !seen.has(uri))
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

function elementsOf({ widgetOnScreen, widgetPool = {} }: Application): Element[] {
  return [widgetOnScreen, widgetPool].flatMap(({ widgets = [], groups = [] }) =>
    [...groups, ...widgets].flatMap((element) => [element, ...(element.widgets ?? [])]),
  )
}

/** Finds values that are missing or different after saving. */
function lostIn(saved: unknown, written: unknown, path = ''): string[] {
  if (saved === written) return []
  if (typeof written !== 'object' || typeof saved !== 'object' || !written || !saved)
    return [`${path}: ${JSON.stringify(written)} became ${JSON.stringify(saved)}`]
  return Object.entries(written).flatMap(([key, value]) =>
    lostIn((saved as Record<string, unknown>)[key], value, `${path}/${key}`),
  )
}

const tried = new Set<string>()
const openInBuilder = inTurn('builder/#tools', { reducedMotion: 'reduce' }, openFile)

/** Uses the same services under another name. Requests to the first name fail. */
const dead: string[] = []
const openElsewhere = inTurn('', {
  reducedMotion: 'reduce',
  root: inject('services').replace('localhost', '127.0.0.1'),
  serve: (page) =>
    page.route(`${inject('services')}/**`, (route) => {
      dead.push(route.request().url())
      return route.abort()
    }),
})

test.each(applications)(
  'confirming every settings page loses nothing, and the saved application works on another computer: %s',
  async (_, config) => {
    const { page, errors } = await openInBuilder(config)
    const frame = await frameWithMap(page)
    await stopDrawing(frame)
    await page.locator('#widgets .settings').first().waitFor()
    expect(await save(page)).toEqual(config)

    const ids = await inPage<{ id: string; uri: string; isTool: boolean; openAtStart?: boolean }[]>(
      frame,
      `const { default: ConfigManager } = await import('kesto/ConfigManager')
       const found = []
       ConfigManager.getInstance().getAppConfig().visitElement(({ id, uri, visible, openAtStart, isController }) => {
         if (uri) found.push({ id, uri, openAtStart, isTool: visible !== false && !isController })
       })
       return found`,
    )
    const mine = ids.filter(({ uri }) => !tried.has(uri))
    for (const { id, uri } of mine) {
      tried.add(uri)
      const key = `${id} settings`
      if (await page.locator(`[data-key="${key}"]`).count()) await confirmSettings(page, key)
    }
    const saved: Application = await save(page)
    expect(lostIn(saved, config)).toEqual([])
    expect(JSON.stringify(saved)).not.toContain(new URL(inject('services')).host)
    expect(errors).toEqual([])

    const { page: other, rest } = await openElsewhere(saved)
    const inManager = <T>(code: string) =>
      inPage<T>(other, `const { default: Manager } = await import('kesto/WidgetManager'); return ${code}`)
    const opensFirst = ids.find(({ isTool, openAtStart }) => isTool && openAtStart)?.id
    const isReady = `!!globalThis._viewerMap?.loaded && ${
      opensFirst ? `!!Manager.getInstance().getWidgetById('${opensFirst}')` : true
    }`
    await expect.poll(() => inManager(isReady)).toBe(true)
    for (const { id, isTool } of mine) {
      if (!isTool) continue
      await inManager(`Manager.getInstance().triggerWidgetOpen('${id}').then(() => {})`)
      await rest()
      const alerts = await other.locator('[role=alert]:visible, .kesto-message:visible').allInnerTexts()
      expect(alerts.join('').trim(), id).toBe('')
    }
    expect(dead.splice(0)).toEqual([])
  },
  120_000,
)
