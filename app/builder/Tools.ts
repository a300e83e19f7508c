import type { ConfigElement, GroupElement, LiveAppConfig, WidgetElement } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import askForName from './askForName'
import type FramedApplication from './FramedApplication'
import { putOnMap, showOnMap } from './layOut'
import {
  hasMenu,
  isGroup,
  isMenu,
  isOfTheme,
  isOfThemes,
  lastPlace,
  menuOf,
  moveUp,
  remove,
  waitingIn,
} from './made'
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

/** What the lists show of a tool that can be added. */
type Offer = Pick<WidgetElement, 'uri' | 'label' | 'name' | 'icon' | 'inPanel' | 'supportMultiInstance'> & {
  id?: string
}

/** Lists the application's tools, and below them those that can be added. */
export default class Tools extends Control {
  private search = this.attached<HTMLInputElement>('search')
  private widgets = this.attached('widgets')
  private more = this.attached('more')
  /** The label, icon, and options of each widget in the application's folder. */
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
    const { groups = [], widgets = [] } = live.widgetOnScreen
    const isMenuShown = hasMenu(live)
    const focused = document.activeElement as HTMLElement | null
    const key = focused?.dataset['key']
    const place = key ? this.buttonsLike(key).indexOf(focused!) : -1
    const inMenu = () => menuOf(live).flatMap((entry, i) => this.rowsOf(entry, i > 0))
    this.widgets.replaceChildren(
      ...(isMenuShown ? [list('In the menu', inMenu())] : []),
      list(
        'On the map',
        [...groups, ...widgets].flatMap((entry) => this.rowsOf(entry)),
      ),
      ...(isMenuShown
        ? []
        : [
            list(
              'Not shown: this theme has no menu',
              waitingIn(live).map((tool) => this.makeOffer(tool, false)),
            ),
          ]),
    )
    const offer = (known: Offer[]) => {
      this.known = known
      const others = known.filter((widget) => isOffered(widget, live))
      const rows = others.map((widget) => this.makeOffer(widget, isMenuShown))
      this.more.replaceChildren(list('Add tools', rows))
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
   * Restores the keyboard focus after the lists were rebuilt: to the same button, or to the same tool, or to the one
   * that took its place.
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
    const known = widgets.filter(({ manifest }) => manifest)
    if (!known.length) throw new Error()
    const isSample = ({ uri }: Offer) => Number(uri!.split('/').length > 3)
    return known
      .map(({ uri, label, icon, inPanel, supportMultiInstance }) => ({
        uri,
        label,
        icon,
        inPanel,
        supportMultiInstance,
      }))
      .sort((a, b) => isSample(a) - isSample(b) || a.label!.localeCompare(b.label!))
  }

  /**
   * Lists a group with its widgets. A panel that comes with a theme isn't listed, but the author's widgets in it are.
   */
  private rowsOf(entry: ConfigElement, canMoveUp = false): HTMLElement[] {
    if (!isGroup(entry)) return entry.uri ? [this.makeRow(entry, canMoveUp)] : []
    const isOwn = !entry.isOnScreen || !isOfThemes(entry)
    const tools = entry.widgets.filter((widget) => isOwn || !isOfTheme(widget))
    return [
      ...(isOwn ? [this.makeRow(entry, canMoveUp)] : []),
      ...tools.map((widget) => this.makeRow(widget, false, isOwn ? 'inner' : '')),
    ]
  }

  private makeRow(element: ConfigElement, canMoveUp: boolean, className = ''): HTMLElement {
    const { id, visible } = element
    const name = element.label || nameOf(element)
    const box = make('input', '', { type: 'checkbox', checked: visible !== false })
    box.dataset['key'] = `${id} box`
    when(box, 'change', () => this.application.changeElement(element, { visible: box.checked }))
    const label = make('label')
    label.append(box, ...title(element))
    const row = make('li', className)
    row.append(label)
    if (isNamed(element)) {
      const rename = () => this.ask('rename', element, askForName)
      row.append(makeButton('rename', '✎', `Rename ${name}`, id, rename))
    }
    // After the first click, the button of another tool is under the pointer. A second quick click would move that one.
    const up = (event: Event) =>
      (event as MouseEvent).detail > 1 || this.edit((live) => hasMenu(live) && moveUp(live, id), true)
    if (canMoveUp) row.append(makeButton('up', '↑', `Move ${name} up`, id, up))
    if (!isGroup(element) && element.hasSettingPage) {
      const open = () => this.ask('settings', element, openSettings)
      row.append(makeButton('settings', 'Settings', `${name}: Settings`, id, open))
    }
    // A theme's own tools come and go with it, so they can't be removed.
    if (!isGroup(element) && !isOfTheme(element))
      row.append(makeButton('remove', '×', `Remove ${name}`, id, () => this.remove(element, name)))
    return row
  }

  private remove(element: WidgetElement, name: string): Promise<void> {
    return this.edit((live) => {
      const now = this.application.find(element)
      return !!now && (!now.config || confirm(`Remove ${name} and its settings?`)) && remove(live, now.id)
    })
  }

  /**
   * Opens a dialog, and returns the focus to its button afterward. Until then, the user can't do anything here that
   * would remove the tool, or lose what is entered in the dialog.
   */
  private async ask<Element extends ConfigElement>(
    name: string,
    element: Element,
    open: (application: FramedApplication, element: Element, wish: Wish) => Promise<void>,
  ): Promise<void> {
    const { application } = this
    const { window } = application
    const isLast = this.wish()
    const isWanted = () => isLast() && application.window === window && !!application.find(element)
    const panel = this.domNode.closest('form')!
    const onClosed = () => {
      panel.inert = false
      this.focus(`${element.id} ${name}`)
    }
    say('Opening...')
    await application.settled()
    const now = application.find(element)
    if (!now) return say('')
    await open(application, now, { isWanted, onClosed }).catch((error) => {
      if (isWanted()) throw error
    })
    if (!isWanted()) return
    say('')
    panel.inert = true
    // In a low window, the application is farther down the page.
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

  /** Lists a tool that isn't shown, with buttons for the places where it can be added. */
  private makeOffer(tool: Offer, isMenuShown: boolean): HTMLElement {
    const { uri, id = uri!, label } = tool
    const name = make('span', 'name')
    name.append(...title(tool))
    const row = make('li')
    row.append(name)
    const offer = (place: string, act: () => unknown) =>
      row.append(makeButton(place, `+ ${place}`, `Add ${label} to the ${place}`, id, act))
    if (isMenuShown) offer('menu', () => this.addToMenu(tool))
    offer('map', () => this.addToMap(tool))
    return row
  }

  private addToMenu(tool: Offer): Promise<void> {
    const add = (live: LiveAppConfig) =>
      (live.widgetPool.widgets ??= []).push({ uri: tool.uri, index: lastPlace(live) } as WidgetElement)
    return this.edit((live) => isOffered(tool, live) && add(live), true)
  }

  private addToMap(tool: Offer): Promise<void> {
    return this.edit((live) =>
      tool.id ? showOnMap(live, tool.id) : isOffered(tool, live) && putOnMap(live, { uri: tool.uri }),
    )
  }

  /** Changes the application, and lays it out again, or only its menu. Does nothing more if `change` returns false. */
  private edit(change: (live: LiveAppConfig) => unknown, isOfMenu = false): Promise<void> {
    const { application } = this
    return application.change(async () => {
      const live = application.current
      if (change(live) === false) return
      if (!isOfMenu) return application.replace(live)
      const { widgets, groups = [] } = (await application.withManifests(live)).widgetPool
      const controllerId = live.widgetOnScreen.widgets?.find(isMenu)?.id
      application.send('widgetPoolChanged', { widgets, groups, controllerId })
    })
  }
}

/**
 * The services also list widgets that were added after the build. Without the services, use the list from the build.
 */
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

/** Some widgets can only be used once. */
function isOffered({ uri, supportMultiInstance }: Offer, live: LiveAppConfig): boolean {
  let isUsed = false
  live.visitElement((element) => {
    isUsed ||= element.uri === uri
  })
  return !isUsed || !!supportMultiInstance
}

/** Tools that are always open on the map don't show their name. */
function isNamed(element: ConfigElement): boolean {
  return isGroup(element) || !element.isOnScreen || !!element.inPanel || !!element.closeable
}

function makeButton(
  className: string,
  textContent: string,
  about: string,
  id: string,
  act: (event: Event) => unknown,
): HTMLElement {
  const button = make('button', className, { type: 'button', textContent, title: about, ariaLabel: about })
  button.dataset['key'] = `${id} ${className}`
  // Ignores the second click of a double click. This listener has to come before that of `when`, which would clear the
  // message about the first click.
  button.addEventListener('click', (event) => isSecondClick(event) && event.stopImmediatePropagation())
  when(button, 'click', act)
  return button
}
