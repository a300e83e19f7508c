import type {
  AppConfig,
  ConfigElement,
  GroupElement,
  Position,
  Section,
  WidgetElement,
} from 'kesto/AppConfig'
import ConfigLoader from 'kesto/ConfigLoader'
import freshPage from 'kesto/testPage'
import { beforeEach, expect, test } from 'vitest'
import applyLayout, { addMenuToolToMap, addToMap, type Layout } from './applyLayout'
import { findHiddenMenuTools, hasMenu, moveUp, notInMenu, removeTool } from './authored'
import TestBuilder, { layouts } from './TestBuilder.fixture'

beforeEach(() => void freshPage())

/** The sizes of tools that are always open on the map, in pixels. */
const sizes: Record<string, [width: number, height: number]> = {
  'widgets/ZoomSlider/Widget': [30, 61],
  'widgets/HomeButton/Widget': [30, 30],
  'widgets/MyLocation/Widget': [30, 30],
  'widgets/Scalebar/Widget': [110, 25],
}
const searchBox = 'widgets/Search/Widget'

function boxOf({ uri = '', position = {} }: WidgetElement, [width, height]: [number, number]) {
  const edges = position as Partial<Record<keyof Position, number>>
  const isWide = uri === searchBox
  const [w, h] = isWide ? [Number(edges.width) || width - 120, 35] : (sizes[uri] ?? [40, 40])
  const left = edges.left ?? width - edges.right! - w
  const top = edges.top ?? height - edges.bottom! - h
  return { uri, left, top, right: left + w, bottom: top + h }
}

test.each(Object.entries(layouts))(
  "tools that are added to the map don't cover each other: %s",
  (_, layout) => {
    const config = structuredClone(layout) as Parameters<typeof addToMap>[0]
    const tools = Array.from({ length: 14 }, (_, i) => `widgets/Tool${i}/Widget`)
    tools.push('widgets/OverviewMap/Widget')
    for (const uri of [searchBox, ...tools]) addToMap(config, { uri } as WidgetElement)
    const widgets = config.widgetOnScreen.widgets!
    const onPhone = (config as Layout).mobileLayout!.widgetOnScreen!.widgets
    const phoneWidgets = widgets.map((widget, i) => ({ ...widget, position: onPhone[i]!.position }))
    for (const [all, size] of [
      [widgets, [1366, 900]],
      [phoneWidgets, [390, 900]],
    ] as [WidgetElement[], [number, number]][]) {
      const boxes = all.map((widget) => boxOf(widget, size))
      const added = boxes.filter(({ uri }) => uri === searchBox || tools.includes(uri))
      const others = boxes.filter(({ uri }) => uri in sizes)
      const covered = added.flatMap((tool, i) =>
        [...added.slice(i + 1), ...others]
          .filter(
            (other) =>
              tool.left < other.right &&
              other.left < tool.right &&
              tool.top < other.bottom &&
              other.top < tool.bottom,
          )
          .map((other) => `${tool.uri} and ${other.uri}, ${size[0]}`),
      )
      expect(covered).toEqual([])
      const isOutside = ({ left, top, right, bottom }: (typeof boxes)[0]) =>
        left < 0 || top < 0 || right > size[0] || bottom > size[1]
      expect(added.filter(isOutside)).toEqual([])
    }
  },
)

/** An application's tools and settings, as in its file, but regardless of where they are. */
function contentOf({ widgetOnScreen, widgetPool }: AppConfig) {
  const settingsOf = (element: ConfigElement): object => {
    const { uri, label, config, visible, openAtStart, closeable } = element as WidgetElement
    return { uri, label, config, visible, openAtStart, closeable, widgets: element.widgets?.map(settingsOf) }
  }
  const onMap = [...(widgetOnScreen.groups ?? []), ...widgetOnScreen.widgets!.filter(({ uri }) => uri)]
  return {
    menu: entriesOf(widgetPool).map(settingsOf),
    map: onMap.map((element) => JSON.stringify(settingsOf(element))).sort(),
  }
}

/** The applications that come with the project. */
const applications = import.meta.glob<AppConfig>(
  [
    '../config.json',
    '../configs/{analysis,charts,cities,city,control,density,directions,districts,editing,imagery,incident}.json',
    '../configs/{map,neighbourhood,planning,review,samples}.json',
  ],
  {
    eager: true,
    import: 'default',
  },
)

test.each(Object.entries(applications))(
  'an application keeps its tools and settings through all themes and layouts: %s',
  (_, config) => {
    const builder = new TestBuilder(config)
    expect(builder.saved).toEqual(config)
    const originalTheme = config.theme!.name
    for (const name of [...Object.keys(layouts), originalTheme]) builder.applyLayout(name)
    expect(contentOf(builder.saved)).toEqual(contentOf(config))
    // Save and reopen it in each theme, too.
    for (const name of [...Object.keys(layouts).reverse(), originalTheme]) {
      builder.applyLayout(name)
      builder.open(builder.saved)
    }
    expect(contentOf(builder.saved)).toEqual(contentOf(config))
  },
)

const widget = (name: string, overrides: object = {}) =>
  ({ id: name, uri: `widgets/${name}/Widget`, ...overrides }) as WidgetElement

test('in a theme without a menu, a tool that a file lists both in the pool and on the map counts as one tool', () => {
  const [legend, draw, print] = [widget('Legend', { config: { a: 1 } }), widget('Draw'), widget('Print')]
  const builder = new TestBuilder({
    portalUrl: '/portal',
    theme: { name: 'BillboardTheme' },
    map: {},
    widgetOnScreen: {
      widgets: [
        { ...legend, id: 'b' },
        { ...draw, id: 'c' },
        { ...print, id: 'd', index: 1 },
        widget('Scalebar'),
      ],
    },
    widgetPool: { widgets: [legend, print], groups: [{ id: 'tools', widgets: [draw] } as GroupElement] },
  })
  expect(findHiddenMenuTools(builder.live)).toEqual([])
  builder.changeElement('b', { label: 'Mine' })
  builder.open(withoutIds(builder.saved))
  builder.applyLayout('FoldableTheme')
  const { widgetOnScreen, widgetPool } = builder.saved
  expect(widgetPool.widgets).toMatchObject([
    { uri: legend.uri, label: 'Mine', config: { a: 1 } },
    { uri: print.uri },
  ])
  expect(widgetPool.groups).toMatchObject([{ widgets: [{ uri: draw.uri }] }])
  const onMap = widgetOnScreen.widgets!.flatMap(({ uri = '' }) => (uri.startsWith('widgets/') ? uri : []))
  expect(onMap).toEqual(['widgets/Scalebar/Widget'])
})

/** As saved by an older builder: the pool has the menu, and the map has the tools that fit there, under other IDs. */
const olderConfig: AppConfig = {
  portalUrl: '/portal',
  theme: { name: 'BillboardTheme' },
  map: {},
  widgetOnScreen: {
    widgets: [
      widget('Scalebar'),
      widget('Legend', { id: '_1', index: 0, label: 'Mine' }),
      widget('Draw', { id: '_2', config: { a: 1 } }),
      widget('Print', { id: '_3', index: 2 }),
    ],
  },
  widgetPool: {
    widgets: [
      widget('Legend', { index: 0, label: 'Mine' }),
      widget('Print', { index: 2 }),
      widget('Chart', { index: 3, config: { a: 2 } }),
    ],
    groups: [
      { id: 'tools', index: 1, widgets: [widget('Draw', { config: { a: 1 } })] },
    ] as unknown as GroupElement[],
  },
}
/** Removes all IDs. Files that were written by hand may have none. */
const withoutIds = (config: AppConfig): AppConfig =>
  JSON.parse(JSON.stringify(config, (key, value) => (key === 'id' ? undefined : value)))
/** As saved when only the tool that was changed last referred to its copy on the map. */
const partlyLinked = structuredClone(olderConfig)
partlyLinked.widgetOnScreen.widgets!.push(widget('Chart', { index: 3, config: { a: 2 }, closeable: true }))
partlyLinked.widgetPool.widgets![2]!.id = 'Chart_inPool'
/**
 * As saved when tools on the map had no IDs, though the pool referred to them. One of these IDs is now another tool's.
 */
const wronglyLinked = withoutIds(olderConfig)
wronglyLinked.widgetOnScreen.widgets!.push(
  widget('Chart', { index: 3, config: { a: 2 }, closeable: true, id: '' }),
)
wronglyLinked.widgetPool.widgets![2]!.id = '_2_inPool'
wronglyLinked.widgetPool.groups![0]!.widgets[0]!.id = '_9_inPool'

test.each([
  ['with IDs', olderConfig],
  ['without IDs', withoutIds(olderConfig)],
  ['with one linked tool', partlyLinked],
  ['with links to IDs that weren’t saved', wronglyLinked],
])(
  'saving an older file repeatedly in a theme without a menu never duplicates or loses a tool: %s',
  (_, file) => {
    const builder = new TestBuilder(file)
    expect(builder.saved).toEqual(file)
    const [hiddenTool] = findHiddenMenuTools(builder.live)
    if (hiddenTool) builder.edit((live) => addMenuToolToMap(live, hiddenTool.id))
    for (const copy of [structuredClone<AppConfig>, withoutIds]) {
      builder.edit((live) => Object.assign(live, { title: copy.name }))
      builder.open(copy(builder.saved))
    }
    builder.applyLayout('FoldableTheme')
    expect(contentOf(builder.saved).menu).toMatchObject([
      { uri: 'widgets/Legend/Widget', label: 'Mine' },
      { widgets: [{ uri: 'widgets/Draw/Widget', config: { a: 1 } }] },
      { uri: 'widgets/Print/Widget' },
      { uri: 'widgets/Chart/Widget', config: { a: 2 } },
    ])
    expect(urisOf(builder.saved.widgetOnScreen)).toEqual(['HeaderController', 'Scalebar'])
  },
)

test.each([
  ['along the edge', { left: 0, right: 0, bottom: 0 }],
  ['no position', undefined],
])(
  'no other tool gets the position that the attribute table had, even in an older file: %s',
  (_, position) => {
    const scalebarPosition = { left: 12, bottom: 12 }
    const [table, scalebar] = [
      widget('AttributeTable', { position }),
      widget('Scalebar', { position: scalebarPosition }),
    ]
    const mobileLayout = {
      widgetOnScreen: { widgets: [{ position }, { position: { left: 12, bottom: 76 } }] },
    }
    for (const first of [table, { position } as WidgetElement]) {
      const builder = new TestBuilder({ ...billboardConfig([first, scalebar]), mobileLayout })
      if (first === table) builder.edit((live) => removeTool(live, table.id))
      builder.edit((live) => addToMap(live, { uri: 'widgets/Legend/Widget' }))
      const { widgetOnScreen, mobileLayout: phoneLayout } = builder.saved as Layout
      const nextPosition = { left: 10, top: 10, relativeTo: 'map' }
      expect(widgetOnScreen.widgets).toMatchObject([
        { position: scalebarPosition },
        { position: nextPosition },
      ])
      expect(phoneLayout!.widgetOnScreen!.widgets).toEqual([
        { position: { left: 12, bottom: 76 } },
        { position: nextPosition },
      ])
    }
  },
)

test('free slots that moved for a search box are used for the next tools', () => {
  const builder = new TestBuilder(
    billboardConfig([{ left: 10 }, { right: 10 }, { right: 55 }].map(freeSlotAt)),
  )
  for (const name of ['Search', 'Legend', 'Draw'])
    builder.edit((live) => addToMap(live, { uri: `widgets/${name}/Widget` }))
  expect(builder.saved.widgetOnScreen.widgets).toMatchObject(
    [10, 10, 55].map((left) => ({ position: { left } })),
  )
})

test('tools on the map stay there if the menu is empty, even after a theme without a menu', () => {
  const builder = new TestBuilder({ ...billboardConfig([]), theme: { name: 'FoldableTheme' } })
  builder.applyLayout('FoldableTheme')
  builder.edit((live) => addToMap(live, { uri: 'widgets/Legend/Widget' }))
  builder.applyLayout('BillboardTheme')
  builder.open(builder.saved)
  builder.applyLayout('FoldableTheme')
  const { widgetOnScreen, widgetPool } = builder.saved
  expect([urisOf(widgetOnScreen), urisOf(widgetPool)]).toEqual([['HeaderController', 'Legend'], []])
})

test("on the map of a theme without a menu, tools before the first one with an index don't belong to the menu", () => {
  const [mapTool, menuTool] = [widget('Summary', { closeable: true }), widget('Legend', { index: 0 })]
  const builder = new TestBuilder(billboardConfig([widget('Scalebar'), mapTool, menuTool, widget('Print')]))
  builder.applyLayout('FoldableTheme')
  const { widgetOnScreen, widgetPool } = builder.saved
  expect(urisOf(widgetPool)).toEqual(['Legend', 'Print'])
  expect(urisOf(widgetOnScreen)).toEqual(['HeaderController', 'Scalebar', 'Summary'])
})

test("once a theme has a menu, the tools that waited for it are in the menu, and can't be added to the map as well", () => {
  const builder = new TestBuilder(olderConfig)
  const [hiddenTool] = findHiddenMenuTools(builder.live)
  builder.applyLayout('BoxTheme')
  expect(addMenuToolToMap(builder.live, hiddenTool!.id)).toBe(false)
})

const billboardConfig = (tools: WidgetElement[]): AppConfig => ({
  portalUrl: '/portal',
  theme: { name: 'BillboardTheme' },
  map: {},
  widgetOnScreen: { widgets: tools },
  widgetPool: {},
})
const freeSlotAt = (side: Position) => ({ position: { ...side, top: 10 } }) as WidgetElement
const urisOf = ({ widgets = [] }: Section) => widgets.flatMap(({ uri = '' }) => uri.split('/').at(-2) || [])

test('tools on the map of a theme without a menu move to the next menu, including those added since', () => {
  const builder = new TestBuilder(billboardConfig([widget('Scalebar'), widget('Legend'), widget('Draw')]))
  builder.edit((live) => addToMap(live, { uri: 'widgets/Print/Widget' }))
  builder.open(builder.saved)
  builder.applyLayout('FoldableTheme')
  const { widgetOnScreen, widgetPool } = builder.saved
  expect(urisOf(widgetPool)).toEqual(['Legend', 'Draw', 'Print'])
  expect(urisOf(widgetOnScreen)).toEqual(['HeaderController', 'Scalebar'])
})

test.each([
  ['if the menu tool is hidden', {}, { visible: false }],
  ['if the map tool is marked as not belonging to the menu', { index: notInMenu }, {}],
])(
  "a tool on the map doesn't replace one of the same kind in the menu %s",
  (_, mapOverrides, menuOverrides) => {
    const [mapTool, menuTool] = [
      widget('Legend', { id: 'a', ...mapOverrides }),
      widget('Legend', { id: 'b', ...menuOverrides }),
    ]
    const builder = new TestBuilder({ ...billboardConfig([mapTool]), widgetPool: { widgets: [menuTool] } })
    builder.applyLayout('FoldableTheme')
    const { widgetOnScreen, widgetPool } = builder.saved
    expect([widgetOnScreen.widgets!.map(({ id }) => id), widgetPool.widgets]).toMatchObject([
      expect.arrayContaining(['a']),
      [{ id: 'b', ...menuOverrides }],
    ])
  },
)

test("a tool added to the map doesn't replace one of the same kind that waits for a menu, even after saving", () => {
  const pool = { widgets: [widget('Legend'), widget('Query')] }
  const builder = new TestBuilder({ ...billboardConfig([widget('Legend')]), widgetPool: pool })
  builder.edit((live) => addToMap(live, { uri: 'widgets/Query/Widget' }))
  builder.open(builder.saved)
  builder.applyLayout('FoldableTheme')
  expect(urisOf(builder.saved.widgetPool)).toEqual(['Legend', 'Query', 'Query'])
})

test('after a tool of a group is removed from an older file, the other menu tools on the map still belong to the menu', () => {
  const group = { id: 'tools', widgets: [widget('Legend'), widget('Chart')] } as GroupElement
  const tools = [widget('Scalebar'), widget('Legend', { id: 'a' }), widget('Draw')]
  const builder = new TestBuilder({ ...billboardConfig(tools), widgetPool: { groups: [group] } })
  builder.edit((live) => removeTool(live, 'a'))
  builder.open(builder.saved)
  builder.applyLayout('FoldableTheme')
  expect(urisOf(builder.saved.widgetPool)).toEqual(['Draw'])
})

test('a menu tool that was renamed by hand on the map of a saved file still belongs to the menu', () => {
  const builder = new TestBuilder(initialConfig)
  builder.applyLayout('BillboardTheme')
  const file = builder.saved
  file.widgetOnScreen.widgets!.find(({ uri }) => uri === 'widgets/Draw/Widget')!.label = 'Mine'
  builder.open(file)
  builder.applyLayout('FoldableTheme')
  const { widgetOnScreen, widgetPool } = builder.saved
  expect(widgetPool.groups).toMatchObject([{ widgets: [{ label: 'Mine' }, {}] }])
  expect(urisOf(widgetOnScreen)).not.toContain('Draw')
})

test('a tool that was added by hand to the map of a saved file stays on the map', () => {
  const builder = new TestBuilder(billboardConfig([widget('Scalebar'), widget('Legend')]))
  builder.applyLayout('FoldableTheme')
  builder.open(builder.saved)
  builder.applyLayout('BillboardTheme')
  const file = builder.saved
  file.widgetOnScreen.widgets!.push(widget('Chart'))
  builder.open(file)
  builder.applyLayout('FoldableTheme')
  expect(urisOf(builder.saved.widgetOnScreen)).toEqual(['HeaderController', 'Scalebar', 'Chart'])
})

test('a menu without indexes is the same after a theme without a menu, even if the file is saved in between', () => {
  const tools = [widget('Legend'), widget('Draw'), widget('Print', { visible: false })]
  const builder = new TestBuilder({ ...billboardConfig([]), widgetPool: { widgets: tools } })
  for (const theme of ['FoldableTheme', 'BillboardTheme', 'FoldableTheme']) {
    builder.applyLayout(theme)
    builder.open(builder.saved)
  }
  expect(urisOf(builder.saved.widgetPool)).toEqual(['Legend', 'Draw', 'Print'])
})

test('a theme adds its own panels and tools, and removes them again', () => {
  const { live } = new TestBuilder(billboardConfig([widget('Scalebar')]))
  const themeWidget = (name: string) => ({ uri: `themes/Mine/widgets/${name}/Widget` }) as WidgetElement
  const panel = { uri: 'themes/Mine/panels/Side/Panel' }
  const themed = applyLayout(live, {
    widgetOnScreen: {
      widgets: [themeWidget('BarController')],
      groups: [{ panel, widgets: [themeWidget('News')] } as unknown as GroupElement],
    },
    widgetPool: { widgets: [themeWidget('Help')] },
  })
  expect(themed.widgetOnScreen.groups).toMatchObject([{ panel, widgets: [themeWidget('News')] }])
  expect(urisOf(themed.widgetPool)).toEqual(['Help'])
  ConfigLoader.getInstance().addNeedValues(themed)
  const restored = applyLayout(themed, { widgetOnScreen: { widgets: [] } })
  expect([
    urisOf(restored.widgetOnScreen),
    restored.widgetOnScreen.groups,
    urisOf(restored.widgetPool),
  ]).toEqual([['Scalebar'], [], []])
})

/** An application with tools that some themes have no slot for. */
const initialConfig: AppConfig = {
  portalUrl: '/portal',
  theme: { name: 'FoldableTheme' },
  map: {},
  widgetOnScreen: {
    widgets: [
      { id: 'header', uri: 'themes/FoldableTheme/widgets/HeaderController/Widget' },
      widget('Search', { config: { a: 1 } }),
      ...'ZoomSlider HomeButton AttributeTable Scalebar Measurement About Bookmark BasemapGallery Directions'
        .split(' ')
        .map((name) => widget(name)),
      widget('Summary', { closeable: true }),
    ],
  },
  widgetPool: {
    widgets: [
      widget('LayerList', { index: 0 }),
      widget('Swipe', { index: 2 }),
      widget('Print', { index: 2 }),
    ],
    groups: [
      {
        id: 'tools',
        label: 'Tools',
        index: 1,
        widgets: [widget('Draw', { config: { a: 1 } }), widget('TimeSlider')],
      },
    ] as GroupElement[],
  },
}
const addableWidgets =
  'samplewidgets/Demo samplewidgets/Simple Legend MyLocation OverviewMap Coordinate Chart Stream'.split(' ')

/** The parts of an element that its author can see. */
interface ToolSummary {
  id: string
  uri?: string | undefined
  label?: string | undefined
  config?: unknown
  isHidden: boolean
  tools?: ToolSummary[] | undefined
}

function summarize(element: ConfigElement): ToolSummary {
  const { id, uri, label, visible, widgets } = element
  const config = 'config' in element ? element.config : undefined
  return {
    id: id.replace('_inPool', ''),
    uri,
    label,
    config,
    isHidden: visible === false,
    tools: widgets?.map(summarize),
  }
}

/** Makes random changes to an application, and keeps lists of what should be in it. */
class Author {
  builder = new TestBuilder(initialConfig)
  menu = entriesOf(initialConfig.widgetPool).map(summarize)
  map = initialConfig.widgetOnScreen.widgets!.slice(1).map(summarize)
  log: string[] = []
  #state: number

  constructor(seed: number) {
    this.#state = seed
  }

  pick<T>(list: T[]): T {
    this.#state = (this.#state * 1664525 + 1013904223) % 2 ** 32
    return list[Math.floor((this.#state / 2 ** 32) * list.length)]!
  }

  get isMenuShown(): boolean {
    return hasMenu(this.builder.live)
  }

  /** The tools that the theme shows. */
  get shown(): ToolSummary[] {
    const { widgetOnScreen, widgetPool } = this.builder.live.getCleanConfig()
    const onMap = [
      ...(widgetOnScreen.groups ?? []).flatMap(({ widgets }) => widgets),
      ...widgetOnScreen.widgets!,
    ]
    const inMenu = this.isMenuShown
      ? entriesOf(widgetPool).flatMap((entry) => [entry, ...(entry.widgets ?? [])])
      : []
    return [...onMap.filter(({ uri }) => uri?.startsWith('widgets/')), ...inMenu].map(summarize)
  }

  get lists(): ToolSummary[][] {
    return [this.menu, this.map, ...this.menu.flatMap(({ tools }) => (tools ? [tools] : []))]
  }

  find(id: string): ToolSummary {
    return this.lists.flat().find((tool) => tool.id === id)!
  }

  change(changes: Partial<ToolSummary>, { id } = this.pick(this.shown)): string {
    const { isHidden, ...others } = changes
    Object.assign(this.find(id), changes)
    this.builder.changeElement(id, {
      ...others,
      ...(isHidden !== undefined && { visible: !isHidden }),
    } as object)
    return id
  }

  add(isForMenu: boolean): string {
    const uri = `widgets/${this.pick(addableWidgets)}/Widget`
    const before = this.shown.map(({ id }) => id)
    const add = ({ widgetPool }: AppConfig) => (widgetPool.widgets ??= []).push({ uri } as WidgetElement)
    this.builder.edit((live) => (isForMenu ? add(live) : addToMap(live, { uri })))
    const tool = this.shown.find(({ id }) => !before.includes(id))!
    const { inPanel } = this.builder.live.getConfigElementById(tool.id) as WidgetElement
    // In a theme without a menu, tools with an icon on the map belong to the menu.
    ;(isForMenu || (!this.isMenuShown && inPanel) ? this.menu : this.map).push(tool)
    return uri
  }

  steps: Record<string, () => unknown> = {
    applyLayout: () => {
      const name = this.pick(Object.keys(layouts))
      this.builder.applyLayout(name)
      return name
    },
    hide: () => this.change({ isHidden: true }),
    show: () => this.change({ isHidden: false }),
    rename: () => this.change({ label: `Name ${this.log.length}` }),
    setUp: () =>
      this.change({ config: { a: this.log.length } }, this.pick(this.shown.filter(({ tools }) => !tools))),
    addToMenu: () => this.isMenuShown && this.add(true),
    addToMap: () => this.add(false),
    remove: () => {
      const { id } = this.pick(this.shown.filter(({ tools }) => !tools))
      for (const list of this.lists) list.splice(0, list.length, ...list.filter((tool) => tool.id !== id))
      this.builder.edit((live) => removeTool(live, id))
      return id
    },
    moveUp: () => {
      const index = this.menu.indexOf(this.pick(this.menu.slice(1)))
      if (!this.isMenuShown || index < 1) return
      const [tool] = this.menu.splice(index, 1)
      this.menu.splice(index - 1, 0, tool!)
      this.builder.edit((live) => moveUp(live, tool!.id))
      return tool!.id
    },
    showHiddenMenuTool: () => {
      const tool = this.isMenuShown ? undefined : this.pick(findHiddenMenuTools(this.builder.live))
      if (!tool) return
      const group = this.menu.find(({ tools }) => tools?.some(({ id }) => id === tool.id))
      if (group?.isHidden) for (const other of group.tools!) other.isHidden = true
      if (group) group.isHidden = false
      this.find(tool.id).isHidden = false
      this.builder.edit((live) => addMenuToolToMap(live, tool.id))
      return tool.id
    },
    reopen: () => this.builder.open(this.builder.saved),
  }

  runStep(): void {
    const name = this.pick(['applyLayout', 'applyLayout', ...Object.keys(this.steps)])
    this.log.push(`${name} ${this.steps[name]!() ?? ''}`)
    this.verify()
  }

  verify(): void {
    const isEmbedded = (element: ConfigElement) => !!element.isPreconfiguredInTheme
    const sort = (tools: ToolSummary[]) => [...tools].sort((a, b) => (a.id < b.id ? -1 : 1))
    const { live } = this.builder
    const message = this.log.join(', ')
    const pool = entriesOf(live.getCleanConfig().widgetPool)
    const embeddedIds = pool.filter(isEmbedded).map(({ id }) => id)
    if (this.isMenuShown)
      expect(pool.filter((entry) => !isEmbedded(entry)).map(summarize), message).toEqual(this.menu)
    const onMap = this.isMenuShown
      ? this.shown.filter(
          ({ id }) =>
            embeddedIds.includes(id) ||
            !pool.some((entry) => entry.id === id || entry.widgets?.some((tool) => tool.id === id)),
        )
      : [...this.shown, ...findHiddenMenuTools(live.getCleanConfig()).map(summarize)]
    const expected = this.isMenuShown
      ? this.map
      : [...this.map, ...this.menu.flatMap((tool) => tool.tools ?? tool)]
    expect(sort(onMap), message).toEqual(sort(expected))
  }
}

function entriesOf({ widgets = [], groups = [] }: Section = {}): ConfigElement[] {
  return [...widgets, ...groups].sort((a, b) => a.index! - b.index!)
}

test.each(Array.from({ length: 20 }, (_, seed) => seed))(
  "random changes in random themes lose nothing, and removed tools don't come back: %s",
  (seed) => {
    const author = new Author(seed)
    for (let step = 0; step < 40; step++) author.runStep()
    author.builder.applyLayout('FoldableTheme')
    author.verify()
  },
)
