/*
 * Checks that an application keeps its tools, their settings and the order of its menu while
 * themes change, files are saved and reopened, and tools are added, changed or removed. Most tests
 * open a configuration in a `Bench`, change it through `layOut`, `edit` or `changeElement`, and
 * then compare what `saved` holds. The fixed cases build small files from `widget`, `billboard`
 * and `freeAt`. The last test uses `Author`, which applies seeded random steps both to a bench and
 * to its own lists of expected tools, and compares the two after each step.
 */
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
import Bench, { layouts } from './Bench.fixture'
import layOut, { type Layout, putOnMap, showOnMap } from './layOut'
import { hasMenu, moveUp, notInMenu, remove, waitingIn } from './made'

// `void` drops the result, because Vitest takes a function returned by this hook as a cleanup and
// calls it after the test.
beforeEach(() => void freshPage())

/** The sizes of tools that are always open on the map, in pixels. */
const sizes: Record<string, [width: number, height: number]> = {
  'widgets/ZoomSlider/Widget': [30, 61],
  'widgets/HomeButton/Widget': [30, 30],
  'widgets/MyLocation/Widget': [30, 30],
  'widgets/Scalebar/Widget': [110, 25],
}
const searchBox = 'widgets/Search/Widget'

/**
 * Turns a position into the edges of a box on a map of the given size. It needs `left` or `right`,
 * and `top` or `bottom`; `left` and `top` win if both are there. For example, a zoom slider with
 * `right: 10` on a map 1366 wide gets left 1366 - 10 - 30 = 1326 and right 1356.
 */
function boxOf({ uri = '', position = {} }: WidgetElement, [width, height]: [number, number]) {
  const place = position as Partial<Record<keyof Position, number>>
  const isWide = uri === searchBox
  // The search box has the width in its position or, without a usable number there, 120 less than
  // the map: 270 on a map 390 wide. Tools that aren't in `sizes` count as 40 by 40.
  const [w, h] = isWide ? [Number(place.width) || width - 120, 35] : (sizes[uri] ?? [40, 40])
  const left = place.left ?? width - place.right! - w
  const top = place.top ?? height - place.bottom! - h
  return { uri, left, top, right: left + w, bottom: top + h }
}

test.each(Object.entries(layouts))(
  "tools that are added to the map don't cover each other: %s",
  (_, layout) => {
    // `putOnMap` changes the configuration it gets, and `layouts` is shared with the other tests,
    // so each case works on a copy.
    const config = structuredClone(layout) as Parameters<typeof putOnMap>[0]
    const tools = Array.from({ length: 14 }, (_, i) => `widgets/Tool${i}/Widget`)
    tools.push('widgets/OverviewMap/Widget')
    for (const uri of [searchBox, ...tools]) putOnMap(config, { uri } as WidgetElement)
    const widgets = config.widgetOnScreen.widgets!
    const onPhone = (config as Layout).mobileLayout!.widgetOnScreen!.widgets
    // The phone layout has only a list of positions, matched to the tools by their place in the
    // list. Both lists therefore need the same length and order.
    const small = widgets.map((widget, i) => ({ ...widget, position: onPhone[i]!.position }))
    for (const [all, size] of [
      [widgets, [1366, 900]],
      [small, [390, 900]],
    ] as [WidgetElement[], [number, number]][]) {
      const boxes = all.map((widget) => boxOf(widget, size))
      const added = boxes.filter(({ uri }) => uri === searchBox || tools.includes(uri))
      const others = boxes.filter(({ uri }) => uri in sizes)
      // `slice(i + 1)` compares each pair of added tools once. The comparisons are strict, so
      // boxes that only touch don't count: one from 0 to 40 and one from 40 to 80 are fine.
      // Overlaps among the layout's own tools aren't looked for.
      const covered = added.flatMap((one, i) =>
        [...added.slice(i + 1), ...others]
          .filter(
            (other) =>
              one.left < other.right &&
              other.left < one.right &&
              one.top < other.bottom &&
              other.top < one.bottom,
          )
          .map((other) => `${one.uri} and ${other.uri}, ${size[0]}`),
      )
      // Comparing a list of descriptions, not a count, makes a failure name the two tools and the
      // width of the map.
      expect(covered).toEqual([])
      const isOutside = ({ left, top, right, bottom }: (typeof boxes)[0]) =>
        left < 0 || top < 0 || right > size[0] || bottom > size[1]
      expect(added.filter(isOutside)).toEqual([])
    }
  },
)

/** An application's tools and settings, as in its file, but regardless of where they are. */
function contentOf({ widgetOnScreen, widgetPool }: AppConfig) {
  // IDs, indexes and positions are left out because they may change with the theme. Tools in
  // groups are included through the recursion.
  const settingsOf = (element: ConfigElement): object => {
    const { uri, label, config, visible, openAtStart, closeable } = element as WidgetElement
    return { uri, label, config, visible, openAtStart, closeable, widgets: element.widgets?.map(settingsOf) }
  }
  // Entries without a `uri` only hold a position, so they aren't content. The result for the map
  // is sorted because the order there may differ between themes, while the menu keeps its order
  // and is compared with it.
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
    const bench = new Bench(config)
    expect(bench.saved).toEqual(config)
    const home = config.theme!.name
    // The application's own theme comes last, so that the result can be compared with the file it
    // started from.
    for (const name of [...Object.keys(layouts), home]) bench.layOut(name)
    expect(contentOf(bench.saved)).toEqual(contentOf(config))
    // Save and reopen it in each theme, too.
    for (const name of [...Object.keys(layouts).reverse(), home]) {
      // The reversed order leads to other changes from theme to theme than the loop above, and
      // each starts from a file that was just reopened.
      bench.layOut(name)
      bench.open(bench.saved)
    }
    expect(contentOf(bench.saved)).toEqual(contentOf(config))
  },
)

/**
 * `more` is spread last, so it can replace the ID, which is otherwise the name. Tests with two
 * tools of a kind need that.
 */
const widget = (name: string, more: object = {}) =>
  ({ id: name, uri: `widgets/${name}/Widget`, ...more }) as WidgetElement

test('in a theme without a menu, a tool that a file lists both in the pool and on the map counts as one tool', () => {
  const [legend, draw, print] = [widget('Legend', { config: { a: 1 } }), widget('Draw'), widget('Print')]
  const bench = new Bench({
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
  // Each of the three pool tools, including Draw in its group, has a copy on the map, so none is
  // left to wait for a menu.
  expect(waitingIn(bench.live)).toEqual([])
  // The change is made to the copy on the map, but the label must turn up in the menu below.
  // Without IDs in the reopened file, the two can't be matched by ID.
  bench.changeElement('b', { label: 'Mine' })
  bench.open(withoutIds(bench.saved))
  bench.layOut('FoldableTheme')
  const { widgetOnScreen, widgetPool } = bench.saved
  expect(widgetPool.widgets).toMatchObject([
    { uri: legend.uri, label: 'Mine', config: { a: 1 } },
    { uri: print.uri },
  ])
  expect(widgetPool.groups).toMatchObject([{ widgets: [{ uri: draw.uri }] }])
  const onMap = widgetOnScreen.widgets!.flatMap(({ uri = '' }) => (uri.startsWith('widgets/') ? uri : []))
  expect(onMap).toEqual(['widgets/Scalebar/Widget'])
})

/** As saved by an older builder: the pool has the menu, and the map has the tools that fit there, under other IDs. */
const older: AppConfig = {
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
/** As files may be written by hand. */
const withoutIds = (config: AppConfig): AppConfig =>
  JSON.parse(JSON.stringify(config, (key, value) => (key === 'id' ? undefined : value)))
/** As saved when only the tool that was changed last referred to its copy on the map. */
const doubled = structuredClone(older)
// This copy has the same index and settings as Chart in the pool, whose ID on the next line is the
// copy's ID plus `_inPool`. The other tools have no such link.
doubled.widgetOnScreen.widgets!.push(widget('Chart', { index: 3, config: { a: 2 }, closeable: true }))
doubled.widgetPool.widgets![2]!.id = 'Chart_inPool'
/**
 * As saved when tools on the map had no IDs, though the pool referred to them. One of these IDs is now another tool's.
 */
const misnamed = withoutIds(older)
misnamed.widgetOnScreen.widgets!.push(
  widget('Chart', { index: 3, config: { a: 2 }, closeable: true, id: '' }),
)
// `_2` is the ID of Draw on the map in `older`, so this link of Chart names a tool of another
// kind. The `_9` below isn't the ID of any tool there.
misnamed.widgetPool.widgets![2]!.id = '_2_inPool'
misnamed.widgetPool.groups![0]!.widgets[0]!.id = '_9_inPool'

test.each([
  ['with IDs', older],
  ['without IDs', withoutIds(older)],
  ['with one linked tool', doubled],
  ['with links to IDs that weren’t saved', misnamed],
])(
  'in an older file of a theme without a menu, each tool is there once, however often it is saved: %s',
  (_, file) => {
    const bench = new Bench(file)
    expect(bench.saved).toEqual(file)
    const [waiting] = waitingIn(bench.live)
    // Chart has no copy on the map in `older`, so it waits until it is shown here. A file in which
    // nothing waits skips this step.
    if (waiting) bench.edit((live) => showOnMap(live, waiting.id))
    for (const store of [structuredClone<AppConfig>, withoutIds]) {
      // The title becomes the name of the function, so it differs in each round and the file that
      // is stored comes after a real change.
      bench.edit((live) => Object.assign(live, { title: store.name }))
      bench.open(store(bench.saved))
    }
    bench.layOut('FoldableTheme')
    // `toMatchObject` also compares the length of arrays, so a tool that was there twice would
    // fail here.
    expect(contentOf(bench.saved).menu).toMatchObject([
      { uri: 'widgets/Legend/Widget', label: 'Mine' },
      { widgets: [{ uri: 'widgets/Draw/Widget', config: { a: 1 } }] },
      { uri: 'widgets/Print/Widget' },
      { uri: 'widgets/Chart/Widget', config: { a: 2 } },
    ])
    expect(urisOf(bench.saved.widgetOnScreen)).toEqual(['HeaderController', 'Scalebar'])
  },
)

test.each([
  ['along the edge', { left: 0, right: 0, bottom: 0 }],
  ['no position', undefined],
])(
  'no other tool gets the position that the attribute table had, even in an older file: %s',
  (_, position) => {
    const scale = { left: 12, bottom: 12 }
    const [table, scalebar] = [
      widget('AttributeTable', { position }),
      widget('Scalebar', { position: scale }),
    ]
    const mobileLayout = {
      widgetOnScreen: { widgets: [{ position }, { position: { left: 12, bottom: 76 } }] },
    }
    // The first round removes the attribute table itself. The second starts from what an older
    // file may have in its place: an entry with a position but no tool.
    for (const first of [table, { position } as WidgetElement]) {
      const bench = new Bench({ ...billboard([first, scalebar]), mobileLayout })
      if (first === table) bench.edit((live) => remove(live, table.id))
      bench.edit((live) => putOnMap(live, { uri: 'widgets/Legend/Widget' }))
      const { widgetOnScreen, mobileLayout: onPhone } = bench.saved as Layout
      const next = { left: 10, top: 10, relativeTo: 'map' }
      // Exactly two entries may be left in both lists. If the table's entry went from only one of
      // them, the phone positions after it would belong to the wrong tools.
      expect(widgetOnScreen.widgets).toMatchObject([{ position: scale }, { position: next }])
      expect(onPhone!.widgetOnScreen!.widgets).toEqual([
        { position: { left: 12, bottom: 76 } },
        { position: next },
      ])
    }
  },
)

test('free places that moved for a search box are used for the next tools', () => {
  const bench = new Bench(billboard([{ left: 10 }, { right: 10 }, { right: 55 }].map(freeAt)))
  for (const name of ['Search', 'Legend', 'Draw'])
    bench.edit((live) => putOnMap(live, { uri: `widgets/${name}/Widget` }))
  // Three tools must fill the three places without a fourth entry. The file had places at left 10,
  // right 10 and right 55; the expected ones are at left 10, 10 and 55.
  expect(bench.saved.widgetOnScreen.widgets).toMatchObject(
    [10, 10, 55].map((left) => ({ position: { left } })),
  )
})

test('tools on the map stay there if the menu is empty, even after a theme without a menu', () => {
  const bench = new Bench({ ...billboard([]), theme: { name: 'FoldableTheme' } })
  bench.layOut('FoldableTheme')
  bench.edit((live) => putOnMap(live, { uri: 'widgets/Legend/Widget' }))
  bench.layOut('BillboardTheme')
  bench.open(bench.saved)
  bench.layOut('FoldableTheme')
  const { widgetOnScreen, widgetPool } = bench.saved
  // BillboardTheme has no menu, so tools on its map could be taken for menu tools. Legend was put
  // on the map while a menu existed, so it must not move there.
  expect([urisOf(widgetOnScreen), urisOf(widgetPool)]).toEqual([['HeaderController', 'Legend'], []])
})

test("on the map of a theme without a menu, tools before the first one with an index don't belong to the menu", () => {
  // Legend is the first tool with an index, so the menu's tools start with it and include Print,
  // which has none. Summary comes before it and stays on the map.
  const [own, ofMenu] = [widget('Summary', { closeable: true }), widget('Legend', { index: 0 })]
  const bench = new Bench(billboard([widget('Scalebar'), own, ofMenu, widget('Print')]))
  bench.layOut('FoldableTheme')
  const { widgetOnScreen, widgetPool } = bench.saved
  expect(urisOf(widgetPool)).toEqual(['Legend', 'Print'])
  expect(urisOf(widgetOnScreen)).toEqual(['HeaderController', 'Scalebar', 'Summary'])
})

test("once a theme has a menu, the tools that waited for it are in the menu, and can't be added to the map as well", () => {
  const bench = new Bench(older)
  const [waiting] = waitingIn(bench.live)
  bench.layOut('BoxTheme')
  expect(showOnMap(bench.live, waiting!.id)).toBe(false)
})

/**
 * A file for a theme without a menu, with nothing in the pool. Tests further up can use this and
 * the helpers below because their callbacks run after the module has loaded; a `test.each` table
 * is evaluated at once, so one above this line couldn't.
 */
const billboard = (tools: WidgetElement[]): AppConfig => ({
  portalUrl: '/portal',
  theme: { name: 'BillboardTheme' },
  map: {},
  widgetOnScreen: { widgets: tools },
  widgetPool: {},
})
/**
 * A free place is an entry with a position but no `uri`.
 */
const freeAt = (side: Position) => ({ position: { ...side, top: 10 } }) as WidgetElement
/**
 * Takes the second last part of each path, so `widgets/Legend/Widget` gives `Legend`. Entries
 * without a `uri` give nothing, and tools inside groups aren't listed.
 */
const urisOf = ({ widgets = [] }: Section) => widgets.flatMap(({ uri = '' }) => uri.split('/').at(-2) || [])

test('tools on the map of a theme without a menu move to the next menu, including those added since', () => {
  const bench = new Bench(billboard([widget('Scalebar'), widget('Legend'), widget('Draw')]))
  bench.edit((live) => putOnMap(live, { uri: 'widgets/Print/Widget' }))
  bench.open(bench.saved)
  bench.layOut('FoldableTheme')
  const { widgetOnScreen, widgetPool } = bench.saved
  expect(urisOf(widgetPool)).toEqual(['Legend', 'Draw', 'Print'])
  expect(urisOf(widgetOnScreen)).toEqual(['HeaderController', 'Scalebar'])
})

test.each([
  ['if that one is hidden', {}, { visible: false }],
  ['if it is marked as not belonging to the menu', { index: notInMenu }, {}],
])("a tool on the map doesn't replace one of the same kind in the menu %s", (_, shown, inMenu) => {
  const [one, other] = [widget('Legend', { id: 'a', ...shown }), widget('Legend', { id: 'b', ...inMenu })]
  const bench = new Bench({ ...billboard([one]), widgetPool: { widgets: [other] } })
  bench.layOut('FoldableTheme')
  const { widgetOnScreen, widgetPool } = bench.saved
  // Both must survive: `a` on the map, and `b` in the menu with its own settings. If one stood for
  // the other, one of the IDs would be gone.
  expect([widgetOnScreen.widgets!.map(({ id }) => id), widgetPool.widgets]).toMatchObject([
    expect.arrayContaining(['a']),
    [{ id: 'b', ...inMenu }],
  ])
})

test("a tool added to the map doesn't replace one of the same kind that waits for a menu, even after saving", () => {
  const pool = { widgets: [widget('Legend'), widget('Query')] }
  const bench = new Bench({ ...billboard([widget('Legend')]), widgetPool: pool })
  bench.edit((live) => putOnMap(live, { uri: 'widgets/Query/Widget' }))
  bench.open(bench.saved)
  bench.layOut('FoldableTheme')
  // Legend on the map stands for Legend in the pool, so it is there once. Query was waiting when
  // another was added, so both remain.
  expect(urisOf(bench.saved.widgetPool)).toEqual(['Legend', 'Query', 'Query'])
})

test('after a tool of a group is removed from an older file, the other menu tools on the map still belong to the menu', () => {
  const group = { id: 'tools', widgets: [widget('Legend'), widget('Chart')] } as GroupElement
  const tools = [widget('Scalebar'), widget('Legend', { id: 'a' }), widget('Draw')]
  const bench = new Bench({ ...billboard(tools), widgetPool: { groups: [group] } })
  bench.edit((live) => remove(live, 'a'))
  bench.open(bench.saved)
  bench.layOut('FoldableTheme')
  // Only entries outside groups are listed, so the group that still has Chart doesn't show up
  // here.
  expect(urisOf(bench.saved.widgetPool)).toEqual(['Draw'])
})

test('a menu tool that was renamed by hand on the map of a saved file still belongs to the menu', () => {
  const bench = new Bench(begun)
  bench.layOut('BillboardTheme')
  const file = bench.saved
  // The pool in the file still has Draw under its old label, so the two can't be matched by
  // comparing all settings. The file is kept in a variable so that the changed object is the one
  // reopened.
  file.widgetOnScreen.widgets!.find(({ uri }) => uri === 'widgets/Draw/Widget')!.label = 'Mine'
  bench.open(file)
  bench.layOut('FoldableTheme')
  const { widgetOnScreen, widgetPool } = bench.saved
  expect(widgetPool.groups).toMatchObject([{ widgets: [{ label: 'Mine' }, {}] }])
  expect(urisOf(widgetOnScreen)).not.toContain('Draw')
})

test('a tool that was added by hand to the map of a saved file stays on the map', () => {
  const bench = new Bench(billboard([widget('Scalebar'), widget('Legend')]))
  bench.layOut('FoldableTheme')
  bench.open(bench.saved)
  bench.layOut('BillboardTheme')
  const file = bench.saved
  // Chart comes after Legend, a menu tool, but must not be taken for one itself, because this file
  // was already saved after a change of theme.
  file.widgetOnScreen.widgets!.push(widget('Chart'))
  bench.open(file)
  bench.layOut('FoldableTheme')
  expect(urisOf(bench.saved.widgetOnScreen)).toEqual(['HeaderController', 'Scalebar', 'Chart'])
})

test('a menu without indexes is the same after a theme without a menu, even if the file is saved in between', () => {
  const tools = [widget('Legend'), widget('Draw'), widget('Print', { visible: false })]
  const bench = new Bench({ ...billboard([]), widgetPool: { widgets: tools } })
  for (const theme of ['FoldableTheme', 'BillboardTheme', 'FoldableTheme']) {
    bench.layOut(theme)
    bench.open(bench.saved)
  }
  expect(urisOf(bench.saved.widgetPool)).toEqual(['Legend', 'Draw', 'Print'])
})

test('a theme adds its own panels and tools, and removes them again', () => {
  const { live } = new Bench(billboard([widget('Scalebar')]))
  const own = (name: string) => ({ uri: `themes/Mine/widgets/${name}/Widget` }) as WidgetElement
  const panel = { uri: 'themes/Mine/panels/Side/Panel' }
  const there = layOut(live, {
    widgetOnScreen: {
      widgets: [own('BarController')],
      groups: [{ panel, widgets: [own('News')] } as unknown as GroupElement],
    },
    widgetPool: { widgets: [own('Help')] },
  })
  expect(there.widgetOnScreen.groups).toMatchObject([{ panel, widgets: [own('News')] }])
  expect(urisOf(there.widgetPool)).toEqual(['Help'])
  ConfigLoader.getInstance().addNeedValues(there)
  // The second layout has no tools of its own, so everything that came with the first must go, and
  // only the application's Scalebar may stay.
  const back = layOut(there, { widgetOnScreen: { widgets: [] } })
  expect([urisOf(back.widgetOnScreen), back.widgetOnScreen.groups, urisOf(back.widgetPool)]).toEqual([
    ['Scalebar'],
    [],
    [],
  ])
})

/** An application with tools that some themes have no place for. */
const begun: AppConfig = {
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
/**
 * None of these is in `begun`, but one can be picked repeatedly, so several tools of the same kind
 * do occur.
 */
const others =
  'samplewidgets/Demo samplewidgets/Simple Legend MyLocation OverviewMap Coordinate Chart Stream'.split(' ')

/** What an author knows of an element. */
interface Known {
  id: string
  uri?: string | undefined
  label?: string | undefined
  config?: unknown
  isHidden: boolean
  /**
   * Only set for groups, which is how the steps below tell them from single tools.
   */
  tools?: Known[] | undefined
}

function know(element: ConfigElement): Known {
  const { id, uri, label, visible, widgets } = element
  const config = 'config' in element ? element.config : undefined
  // A tool in the pool and its copy on the map differ by this suffix; without it, both are known
  // by one ID.
  return {
    id: id.replace('_inPool', ''),
    uri,
    label,
    config,
    isHidden: visible === false,
    tools: widgets?.map(know),
  }
}

/** Makes random changes to an application, and keeps lists of what should be in it. */
class Author {
  bench = new Bench(begun)
  menu = entriesOf(begun.widgetPool).map(know)
  /**
   * The first entry is the theme's own header, which isn't the author's.
   */
  map = begun.widgetOnScreen.widgets!.slice(1).map(know)
  did: string[] = []
  #state: number

  constructor(seed: number) {
    this.#state = seed
  }

  /**
   * Picks an entry with a seeded generator, so a seed repeats the same run. The product stays
   * below 2 ** 53 and is therefore exact. Seed 0 gives 1013904223, about 0.236 of 2 ** 32; times
   * the 13 names in `work`, that is 3.07, so the first step is `hide`. An empty list gives
   * undefined, despite the type.
   */
  pick<T>(list: T[]): T {
    this.#state = (this.#state * 1664525 + 1013904223) % 2 ** 32
    return list[Math.floor((this.#state / 2 ** 32) * list.length)]!
  }

  get isMenuShown(): boolean {
    return hasMenu(this.bench.live)
  }

  /** The tools that the theme shows. */
  get shown(): Known[] {
    const { widgetOnScreen, widgetPool } = this.bench.live.getCleanConfig()
    const onMap = [
      ...(widgetOnScreen.groups ?? []).flatMap(({ widgets }) => widgets),
      ...widgetOnScreen.widgets!,
    ]
    const inMenu = this.isMenuShown
      ? entriesOf(widgetPool).flatMap((entry) => [entry, ...(entry.widgets ?? [])])
      : []
    // The theme's own tools on the map have other paths and are left out. `know` makes new
    // objects, so a change to the author's lists has to go through `find`.
    return [...onMap.filter(({ uri }) => uri?.startsWith('widgets/')), ...inMenu].map(know)
  }

  /**
   * The outer list is new, but the inner ones are the author's own, so they can be changed in
   * place.
   */
  get lists(): Known[][] {
    return [this.menu, this.map, ...this.menu.flatMap(({ tools }) => (tools ? [tools] : []))]
  }

  find(id: string): Known {
    return this.lists.flat().find((tool) => tool.id === id)!
  }

  /**
   * Makes the same change in the author's lists and in the bench, where `isHidden` becomes the
   * opposite `visible`. Without a second argument, it picks from all the tools shown.
   */
  change(changes: Partial<Known>, { id } = this.pick(this.shown)): string {
    const { isHidden, ...others } = changes
    Object.assign(this.find(id), changes)
    this.bench.changeElement(id, {
      ...others,
      ...(isHidden !== undefined && { visible: !isHidden }),
    } as object)
    return id
  }

  add(isForMenu: boolean): string {
    const uri = `widgets/${this.pick(others)}/Widget`
    // The new tool is passed without an ID, so it is found afterwards as the one whose ID wasn't
    // there before.
    const before = this.shown.map(({ id }) => id)
    const add = ({ widgetPool }: AppConfig) => (widgetPool.widgets ??= []).push({ uri } as WidgetElement)
    this.bench.edit((live) => (isForMenu ? add(live) : putOnMap(live, { uri })))
    const tool = this.shown.find(({ id }) => !before.includes(id))!
    const { inPanel } = this.bench.live.getConfigElementById(tool.id) as WidgetElement
    // In a theme without a menu, tools with an icon on the map belong to the menu.
    ;(isForMenu || (!this.isMenuShown && inPanel) ? this.menu : this.map).push(tool)
    return uri
  }

  steps: Record<string, () => unknown> = {
    layOut: () => {
      const name = this.pick(Object.keys(layouts))
      this.bench.layOut(name)
      return name
    },
    hide: () => this.change({ isHidden: true }),
    show: () => this.change({ isHidden: false }),
    rename: () => this.change({ label: `Name ${this.did.length}` }),
    // Groups have no `config`, so only single tools are picked. The number of steps so far makes
    // each value a new one.
    setUp: () =>
      this.change({ config: { a: this.did.length } }, this.pick(this.shown.filter(({ tools }) => !tools))),
    addToMenu: () => this.isMenuShown && this.add(true),
    addToMap: () => this.add(false),
    remove: () => {
      const { id } = this.pick(this.shown.filter(({ tools }) => !tools))
      // The contents are replaced in place, because a new array would leave `menu`, `map` or the
      // group as it was.
      for (const list of this.lists) list.splice(0, list.length, ...list.filter((tool) => tool.id !== id))
      this.bench.edit((live) => remove(live, id))
      return id
    },
    moveUp: () => {
      // `slice` keeps the same objects, so `indexOf` finds the one picked. With fewer than two
      // entries, the pick is undefined and the place -1, and the step ends. Otherwise an entry at
      // 2 goes to 1.
      const place = this.menu.indexOf(this.pick(this.menu.slice(1)))
      if (!this.isMenuShown || place < 1) return
      const [tool] = this.menu.splice(place, 1)
      this.menu.splice(place - 1, 0, tool!)
      this.bench.edit((live) => moveUp(live, tool!.id))
      return tool!.id
    },
    showWaiting: () => {
      const tool = this.isMenuShown ? undefined : this.pick(waitingIn(this.bench.live))
      if (!tool) return
      const group = this.menu.find(({ tools }) => tools?.some(({ id }) => id === tool.id))
      // Showing one tool of a hidden group makes the group visible, so its other tools must be
      // hidden one by one to stay out of sight. The order matters: the loop also hides the chosen
      // tool, which is shown again below.
      if (group?.isHidden) for (const other of group.tools!) other.isHidden = true
      if (group) group.isHidden = false
      this.find(tool.id).isHidden = false
      this.bench.edit((live) => showOnMap(live, tool.id))
      return tool.id
    },
    reopen: () => this.bench.open(this.bench.saved),
  }

  work(): void {
    // With two more entries, `layOut` is picked in 3 of 13 cases on average, so that the other
    // changes happen in many themes.
    const name = this.pick(['layOut', 'layOut', ...Object.keys(this.steps)])
    // The step runs before its entry is added, so `did.length` inside a step is the number of
    // steps before it.
    this.did.push(`${name} ${this.steps[name]!() ?? ''}`)
    this.look()
  }

  /**
   * Compares the bench with the author's lists. The list of steps is the message, so a failure
   * shows how it came about.
   */
  look(): void {
    const isHeld = (element: ConfigElement) => !!element.isPreconfiguredInTheme
    const sort = (tools: Known[]) => [...tools].sort((a, b) => (a.id < b.id ? -1 : 1))
    const { live } = this.bench
    const message = this.did.join(', ')
    const pool = entriesOf(live.getCleanConfig().widgetPool)
    const held = pool.filter(isHeld).map(({ id }) => id)
    // The menu is compared in order, without the entries that the theme holds itself. Without a
    // menu, its order can't be seen, and only the tools are compared below.
    if (this.isMenuShown) expect(pool.filter((entry) => !isHeld(entry)).map(know), message).toEqual(this.menu)
    // With a menu, what is shown minus what is in the pool must be the map's tools; entries that
    // the theme holds in its pool count as the map's. Without a menu, the tools shown and those
    // that wait must together be all the tools, with groups replaced by their contents.
    const onMap = this.isMenuShown
      ? this.shown.filter(
          ({ id }) =>
            held.includes(id) ||
            !pool.some((entry) => entry.id === id || entry.widgets?.some((tool) => tool.id === id)),
        )
      : [...this.shown, ...waitingIn(live.getCleanConfig()).map(know)]
    const expected = this.isMenuShown
      ? this.map
      : [...this.map, ...this.menu.flatMap((tool) => tool.tools ?? tool)]
    expect(sort(onMap), message).toEqual(sort(expected))
  }
}

function entriesOf({ widgets = [], groups = [] }: Section = {}): ConfigElement[] {
  // Sorting is stable, so Swipe and Print, both with index 2 in `begun`, keep their order. If no
  // entry has an index, the differences are NaN, which counts as equal, and the order of the file
  // remains.
  return [...widgets, ...groups].sort((a, b) => a.index! - b.index!)
}

test.each(Array.from({ length: 20 }, (_, seed) => seed))(
  "random changes in random themes lose nothing, and removed tools don't come back: %s",
  (seed) => {
    const author = new Author(seed)
    for (let step = 0; step < 40; step++) author.work()
    // A run may end in a theme without a menu. This brings the menu back, so that its order is
    // compared once more.
    author.bench.layOut('FoldableTheme')
    author.look()
  },
)
