import type { AppConfig, ConfigElement, GroupElement, LiveAppConfig, WidgetElement } from 'kesto/AppConfig'
import shared from 'kesto/shared/utils'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import askForName from './askForName'
import type FramedApplication from './FramedApplication'
import { byPlace, hasMenu, isGroup, putOnMap, twinsOf } from './furnish'
import openSettings, { type Wish } from './openSettings'
import { application as folder, read, say, takeTurns, when } from './page'

const template = `<section aria-label="Tools">
  <label class="search">
    <input type="search" id="search" class="kesto-input" placeholder="Search tools" aria-label="Search tools"
      data-attach-point="search">
  </label>
  <div id="widgets" data-attach-point="widgets"></div>
  <div id="more" data-attach-point="more"></div>
</section>`

/** What the lists tell of a widget that the application could have. */
type Offer = Pick<WidgetElement, 'uri' | 'label' | 'name' | 'icon' | 'inPanel' | 'supportMultiInstance'> & {
  id?: string
}

/** The application's tools, and below them those that it could have. */
export default class Tools extends Control {
  private search = this.attached<HTMLInputElement>('search')
  private widgets = this.attached('widgets')
  private more = this.attached('more')
  /** What every widget of the application's folder is called, looks like and needs. */
  private known?: Offer[]
  private wish = takeTurns()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    this.listen(this.search, 'input', () => this.filter())
    application.on('shown', (live) => this.show(live))
  }

  private show(live: LiveAppConfig): void {
    const { widgetOnScreen, widgetPool } = live
    const onMap = [...(widgetOnScreen.groups ?? []), ...(widgetOnScreen.widgets ?? [])]
    const pool = [...(widgetPool.groups ?? []), ...(widgetPool.widgets ?? [])].sort(byPlace)
    const isMenuShown = hasMenu(live)
    const waiting = pool
      .flatMap((entry): WidgetElement[] => entry.widgets ?? [entry])
      .filter((tool) => !twinsOf(tool, live).length)
    const focused = document.activeElement as HTMLElement | null
    const key = focused?.dataset['key']
    const place = key ? this.buttonsLike(key).indexOf(focused!) : -1
    const inMenu = () => pool.flatMap((entry, i) => this.rowsOf(entry, pool[i - 1]))
    this.widgets.replaceChildren(
      ...(isMenuShown ? [list('In the menu', inMenu())] : []),
      list(
        'On the map',
        onMap.flatMap((entry) => this.rowsOf(entry)),
      ),
      ...(isMenuShown
        ? []
        : [
            list(
              'Not shown: this theme has no menu',
              waiting.map((tool) => this.makeOffer(tool, false)),
            ),
          ]),
    )
    const used = new Set<string | undefined>()
    live.visitElement(({ uri }) => used.add(uri))
    const offer = (known: Offer[]) => {
      this.known = known
      const others = known.filter(({ uri, supportMultiInstance }) => supportMultiInstance || !used.has(uri))
      const rows = others.map((widget) => this.makeOffer(widget, isMenuShown))
      this.more.replaceChildren(list('Add', rows))
      this.filter()
      this.focus(key, place)
    }
    if (this.known) offer(this.known)
    else void this.load(() => this.readKnown(), offer, this.more)
    this.filter()
    this.focus(key, place)
  }

  private buttonsLike(key: string): HTMLElement[] {
    return [...this.domNode.querySelectorAll<HTMLElement>(`[data-key$="${key.slice(key.indexOf(' '))}"]`)]
  }

  /**
   * Lists are made anew after each change; who works with the keyboard stays at the same button, or at least
   * at the same tool, or, where that is gone, at the one in its place.
   */
  private focus(key = '', former = -1): void {
    if (!key) return
    const all = [...this.domNode.querySelectorAll<HTMLElement>('[data-key]')]
    const keyOf = (node: HTMLElement) => node.dataset['key']!
    const place =
      all.find((node) => keyOf(node) === key) ??
      all.find((node) => keyOf(node).startsWith(`${key.split(' ')[0]} `)) ??
      this.buttonsLike(key)
        .slice(0, former + 1)
        .at(-1)
    place?.focus()
  }

  private async readKnown(): Promise<Offer[]> {
    const widgets = (await listWidgets()).map((uri) => ({ uri }) as WidgetElement)
    await this.application.withManifests({ map: {}, widgetOnScreen: {}, widgetPool: { widgets } })
    const isSample = ({ uri }: Offer) => Number(uri!.split('/').length > 3)
    return widgets
      .filter(({ manifest }) => manifest)
      .map(({ uri, label, icon, inPanel, supportMultiInstance }) => ({
        uri,
        label,
        icon,
        inPanel,
        supportMultiInstance,
      }))
      .sort((a, b) => isSample(a) - isSample(b) || a.label!.localeCompare(b.label!))
  }

  /** A group is followed by its widgets. */
  private rowsOf(entry: ConfigElement, former?: ConfigElement): HTMLElement[] {
    if (!isGroup(entry)) return entry.uri ? [this.makeRow(entry, former)] : []
    return [
      this.makeRow(entry, former),
      ...entry.widgets.map((widget) => this.makeRow(widget, undefined, 'inner')),
    ]
  }

  private makeRow(element: ConfigElement, former?: ConfigElement, className = ''): HTMLElement {
    const { id, visible } = element
    const name = element.label || nameOf(element)
    const box = make('input', '', { type: 'checkbox', checked: visible !== false })
    box.dataset['key'] = `${id} box`
    when(box, 'change', () => {
      const change = isGroup(element) ? 'groupChanged' : 'widgetChanged'
      for (const twin of [element, ...twinsOf(element, this.application.current)])
        this.application.publish(change, { ...twin, visible: box.checked })
    })
    const label = make('label')
    label.append(box, ...title(element))
    const row = make('li', className)
    row.append(label)
    if (isNamed(element)) {
      const rename = () => this.ask('rename', element, askForName)
      row.append(makeButton('rename', '✎', `${name}: Name`, id, rename))
    }
    if (former) row.append(makeButton('up', '↑', `${name}: move up`, id, () => this.moveUp(element, former)))
    if (!isGroup(element) && element.hasSettingPage) {
      const open = () => this.ask('settings', element, openSettings)
      row.append(makeButton('settings', 'Settings', `${name}: Settings`, id, open))
    }
    // What belongs to the theme comes and goes with it.
    if (!isGroup(element) && !element.uri!.startsWith('themes/'))
      row.append(makeButton('remove', '×', `Remove ${name}`, id, () => this.remove(element, name)))
    return row
  }

  /** Takes a tool out of the application; what it leaves on the map is a free place. */
  private async remove(element: WidgetElement, name: string): Promise<void> {
    const { application } = this
    const live = application.current
    const gone = [element, ...twinsOf(element, live)].map(({ id }) => id)
    const next = live.getCleanConfig()
    const isSetUp = gone.some(
      (id) => (shared.getConfigElementById(next, id) as WidgetElement | undefined)?.config,
    )
    if (isSetUp && !confirm(`Remove ${name} with its settings?`)) return
    const isLeft = ({ id }: WidgetElement) => !gone.includes(id)
    for (const { groups = [] } of [next.widgetOnScreen, next.widgetPool])
      for (const group of groups) group.widgets = group.widgets.filter(isLeft)
    const { widgetOnScreen, widgetPool } = next
    widgetOnScreen.widgets = widgetOnScreen.widgets?.map((widget) =>
      isLeft(widget) ? widget : ({ position: widget.position } as WidgetElement),
    )
    widgetPool.widgets = widgetPool.widgets?.filter(isLeft)
    await application.change(next)
  }

  /**
   * Opens a dialog, from which the keyboard comes back to the button that asked for it. Until then nothing here can
   * take away the element that it is about, or what somebody is writing in it.
   */
  private async ask<Element extends ConfigElement>(
    name: string,
    element: Element,
    open: (application: FramedApplication, element: Element, wish: Wish) => Promise<void>,
  ): Promise<void> {
    const { application } = this
    const { window } = application
    const isLast = this.wish()
    const isWanted = () => isLast() && application.window === window && isThere(element, application.current)
    const panel = this.domNode.closest('form')!
    const onClosed = () => {
      panel.inert = false
      this.focus(`${element.id} ${name}`)
    }
    say('Opening …')
    await open(application, element, { isWanted, onClosed }).catch((error) => {
      if (isWanted()) throw error
    })
    if (!isWanted()) return
    say('')
    panel.inert = true
    // In a low window it lies further down.
    window.frameElement!.scrollIntoView()
  }

  private filter(): void {
    const text = this.search.value.trim().toLocaleLowerCase()
    for (const section of this.domNode.querySelectorAll('section')) {
      const rows = [...section.querySelectorAll('li')]
      for (const row of rows) {
        const name = row.querySelector('label, .name')!.textContent
        row.hidden = !name.toLocaleLowerCase().includes(text)
      }
      section.hidden = rows.every((row) => row.hidden)
    }
  }

  /** A tool that isn't shown, with the places where it can go. */
  private makeOffer(tool: Offer, isMenuShown: boolean): HTMLElement {
    const { uri, id = uri!, label } = tool
    const name = make('span', 'name')
    name.append(...title(tool))
    const row = make('li')
    row.append(name)
    const offer = (place: string, act: () => unknown) =>
      row.append(makeButton(place, `+ ${place}`, `Add ${label} to the ${place}`, id, act))
    if (isMenuShown) offer('menu', () => this.addToMenu(uri!))
    offer('map', () => this.addToMap(tool))
    return row
  }

  private async addToMenu(uri: string): Promise<void> {
    const live = this.application.current
    live.widgetPool.widgets = [...(live.widgetPool.widgets ?? []), { uri } as WidgetElement]
    await this.changePool(await this.application.withManifests(live))
  }

  private async moveUp(element: ConfigElement, former: ConfigElement): Promise<void> {
    const live = this.application.current
    const [one, other] = [element, former].map(({ id }) => live.getConfigElementById(id) as ConfigElement)
    ;[one!.index, other!.index] = [other!.index, one!.index]
    await this.changePool(live)
  }

  private async changePool({ widgetPool: { widgets, groups = [] } }: AppConfig): Promise<void> {
    const WidgetManager = await this.application.module('kesto/WidgetManager')
    const [controller] = WidgetManager.getInstance().getControllerWidgets()
    this.application.publish('widgetPoolChanged', { widgets, groups, controllerId: controller?.id })
  }

  private async addToMap({ uri, id, inPanel }: Offer): Promise<void> {
    const next = this.application.current.getCleanConfig()
    const { widgets: pool = [], groups = [] } = next.widgetPool
    // A tool that waits in the pool stays there as well, for the next theme with a menu.
    const stored = [...pool, ...groups.flatMap(({ widgets }) => widgets)].find((tool) => tool.id === id)
    if (stored) delete stored.visible
    const { id: _id, index: _index, ...own } = stored ?? ({ uri } as WidgetElement)
    if (stored && !inPanel) own.closeable = true
    putOnMap(next, own as WidgetElement)
    await this.application.change(next)
  }
}

/** The services see what was added to the built application, too; elsewhere there is the list that came with it. */
async function listWidgets(): Promise<string[]> {
  return read<string[]>('builder/widgets.json').catch(async () =>
    Object.keys(await read<object>('widgets/widgets-manifest.json')).filter((uri) =>
      uri.startsWith('widgets/'),
    ),
  )
}

function list(heading: string, rows: HTMLElement[]): HTMLElement {
  const section = make('section', '', { hidden: !rows.length })
  const items = make('ul')
  items.append(...rows)
  section.append(make('h2', '', { textContent: heading }), items)
  return section
}

function title(tool: Offer | GroupElement): (HTMLElement | string)[] {
  const { icon, label } = tool
  return [Object.assign(new Image(), { src: icon ? folder + icon : '', alt: '' }), label || nameOf(tool)]
}

function nameOf(tool: Offer | GroupElement): string {
  return ('name' in tool && tool.name) || ''
}

/** Another theme gives other elements the same ids. */
function isThere({ id, uri }: ConfigElement, live: LiveAppConfig): boolean {
  const element = live.getConfigElementById(id) as ConfigElement | undefined
  return !!element && element.uri === uri
}

/** What stands on the map for good shows its name nowhere. */
function isNamed(element: ConfigElement): boolean {
  return isGroup(element) || !element.isOnScreen || !!element.inPanel || !!element.closeable
}

function makeButton(
  className: string,
  textContent: string,
  about: string,
  id: string,
  act: () => unknown,
): HTMLElement {
  const button = make('button', className, { type: 'button', textContent, title: about, ariaLabel: about })
  button.dataset['key'] = `${id} ${className}`
  when(button, 'click', act)
  return button
}
