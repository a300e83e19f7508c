import type { ConfigElement, GroupElement, LiveAppConfig, WidgetElement } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import { addMenuToolToMap, addToMap } from './applyLayout'
import askForName from './askForName'
import {
  findHiddenMenuTools,
  getMenu,
  getNextIndex,
  hasMenu,
  isGroup,
  isMenu,
  isThemeGroup,
  isThemeWidget,
  moveUp,
  removeTool,
} from './authored'
import type FramedApplication from './FramedApplication'
import openSettings, { type DialogRequest } from './openSettings'
import { addHandler, applicationUrl, readFile, showMessage, trackLatest } from './page'

const template = `<section aria-label="Tools">
  <label class="search">
    <input type="search" id="search" class="kesto-input" placeholder="Search tools" aria-label="Search tools"
      data-attach-point="search">
  </label>
  <div id="widgets" data-attach-point="widgets"></div>
  <div id="more" data-attach-point="more"></div>
</section>`

/** What the lists show of a tool that can be added. */
type AvailableTool = Pick<
  WidgetElement,
  'uri' | 'label' | 'name' | 'icon' | 'inPanel' | 'supportMultiInstance'
> & {
  id?: string
}

/** Lists the application's tools, and below them those that can be added. */
export default class Tools extends Control {
  private search = this.attached<HTMLInputElement>('search')
  private widgets = this.attached('widgets')
  private moreTools = this.attached('more')
  /** The label, icon, and options of each widget in the application's folder. */
  private availableTools?: AvailableTool[]
  private startRequest = trackLatest()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    this.listen(this.search, 'input', () => this.filter())
    application.on('configChanged', (liveConfig) => this.show(liveConfig))
  }

  private show(liveConfig: LiveAppConfig): void {
    const { groups = [], widgets = [] } = liveConfig.widgetOnScreen
    const isMenuShown = hasMenu(liveConfig)
    const focused = document.activeElement as HTMLElement | null
    const key = focused?.dataset['key']
    const focusedIndex = key ? this.findSimilarButtons(key).indexOf(focused!) : -1
    const makeMenuRows = () => getMenu(liveConfig).flatMap((entry, i) => this.makeRows(entry, i > 0))
    this.widgets.replaceChildren(
      ...(isMenuShown ? [makeList('In the menu', makeMenuRows())] : []),
      makeList(
        'On the map',
        [...groups, ...widgets].flatMap((entry) => this.makeRows(entry)),
      ),
      ...(isMenuShown
        ? []
        : [
            makeList(
              'Not shown: this theme has no menu',
              findHiddenMenuTools(liveConfig).map((tool) => this.makeAvailableRow(tool, false)),
            ),
          ]),
    )
    const showAvailable = (available: AvailableTool[]) => {
      this.availableTools = available
      const others = available.filter((widget) => canAdd(widget, liveConfig))
      const rows = others.map((widget) => this.makeAvailableRow(widget, isMenuShown))
      this.moreTools.replaceChildren(makeList('Add tools', rows))
      this.filter()
      this.focus(key, focusedIndex)
    }
    if (this.availableTools) showAvailable(this.availableTools)
    else void this.load(() => this.loadAvailable(), showAvailable, this.moreTools)
    this.filter()
    this.focus(key, focusedIndex)
  }

  private findSimilarButtons(key: string): HTMLElement[] {
    return [...this.domNode.querySelectorAll<HTMLElement>(`[data-key$="${key.slice(key.indexOf(' '))}"]`)]
  }

  /**
   * Restores the keyboard focus after the lists were rebuilt: to the same button, or to the same tool, or to the one
   * that took its place.
   */
  private focus(key = '', formerIndex = -1): void {
    if (!key) return
    const all = [...this.domNode.querySelectorAll<HTMLElement>('[data-key]')]
    const keyOf = (node: HTMLElement) => node.dataset['key']!
    const target =
      all.find((node) => keyOf(node) === key) ??
      all.find((node) => keyOf(node).startsWith(`${key.split(' ')[0]} `)) ??
      this.findSimilarButtons(key)
        .slice(0, formerIndex + 1)
        .at(-1)
    target?.focus()
  }

  private async loadAvailable(): Promise<AvailableTool[]> {
    const widgets = (await listWidgets()).map((uri) => ({ uri }) as WidgetElement)
    await this.application.withManifests({ map: {}, widgetOnScreen: {}, widgetPool: { widgets } })
    const loaded = widgets.filter(({ manifest }) => manifest)
    if (!loaded.length) throw new Error()
    const isSample = ({ uri }: AvailableTool) => Number(uri!.split('/').length > 3)
    return loaded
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
  private makeRows(entry: ConfigElement, canMoveUp = false): HTMLElement[] {
    if (!isGroup(entry)) return entry.uri ? [this.makeRow(entry, canMoveUp)] : []
    const isByAuthor = !entry.isOnScreen || !isThemeGroup(entry)
    const tools = entry.widgets.filter((widget) => isByAuthor || !isThemeWidget(widget))
    return [
      ...(isByAuthor ? [this.makeRow(entry, canMoveUp)] : []),
      ...tools.map((widget) => this.makeRow(widget, false, isByAuthor ? 'inner' : '')),
    ]
  }

  private makeRow(element: ConfigElement, canMoveUp: boolean, className = ''): HTMLElement {
    const { id, visible } = element
    const name = element.label || getName(element)
    const checkbox = make('input', '', { type: 'checkbox', checked: visible !== false })
    checkbox.dataset['key'] = `${id} box`
    addHandler(checkbox, 'change', () =>
      this.application.changeElement(element, { visible: checkbox.checked }),
    )
    const label = make('label')
    label.append(checkbox, ...makeTitle(element))
    const row = make('li', className)
    row.append(label)
    if (showsName(element)) {
      const rename = () => this.openDialog('rename', element, askForName)
      row.append(makeButton('rename', '✎', `Rename ${name}`, id, rename))
    }
    // After the first click, the button of another tool is under the pointer. A second quick click would move that one.
    const moveEntryUp = (event: Event) =>
      (event as MouseEvent).detail > 1 ||
      this.edit((liveConfig) => hasMenu(liveConfig) && moveUp(liveConfig, id), true)
    if (canMoveUp) row.append(makeButton('up', '↑', `Move ${name} up`, id, moveEntryUp))
    if (!isGroup(element) && element.hasSettingPage) {
      const open = () => this.openDialog('settings', element, openSettings)
      row.append(makeButton('settings', 'Settings', `${name}: Settings`, id, open))
    }
    // A theme's own tools come and go with it, so they can't be removed.
    if (!isGroup(element) && !isThemeWidget(element))
      row.append(makeButton('remove', '×', `Remove ${name}`, id, () => this.remove(element, name)))
    return row
  }

  private remove(element: WidgetElement, name: string): Promise<void> {
    return this.edit((liveConfig) => {
      const current = this.application.find(element)
      return (
        !!current &&
        (!current.config || confirm(`Remove ${name} and its settings?`)) &&
        removeTool(liveConfig, current.id)
      )
    })
  }

  /**
   * Opens a dialog, and returns the focus to its button afterward. Until then, the user can't do anything here that
   * would remove the tool, or lose what is entered in the dialog.
   */
  private async openDialog<Element extends ConfigElement>(
    name: string,
    element: Element,
    open: (application: FramedApplication, element: Element, request: DialogRequest) => Promise<void>,
  ): Promise<void> {
    const { application } = this
    const { window } = application
    const isLatest = this.startRequest()
    const isWanted = () => isLatest() && application.window === window && !!application.find(element)
    const panel = this.domNode.closest('form')!
    const onClosed = () => {
      panel.inert = false
      this.focus(`${element.id} ${name}`)
    }
    showMessage('Opening...')
    await application.settled()
    const current = application.find(element)
    if (!current) return showMessage('')
    await open(application, current, { isWanted, onClosed }).catch((error) => {
      if (isWanted()) throw error
    })
    if (!isWanted()) return
    showMessage('')
    panel.inert = true
    // In a short window, the application is farther down the page.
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
  private makeAvailableRow(tool: AvailableTool, isMenuShown: boolean): HTMLElement {
    const { uri, id = uri!, label } = tool
    const name = make('span', 'name')
    name.append(...makeTitle(tool))
    const row = make('li')
    row.append(name)
    const addButton = (destination: string, action: () => unknown) =>
      row.append(
        makeButton(destination, `+ ${destination}`, `Add ${label} to the ${destination}`, id, action),
      )
    if (isMenuShown) addButton('menu', () => this.addToMenu(tool))
    addButton('map', () => this.addToMap(tool))
    return row
  }

  private addToMenu(tool: AvailableTool): Promise<void> {
    const add = (liveConfig: LiveAppConfig) =>
      (liveConfig.widgetPool.widgets ??= []).push({
        uri: tool.uri,
        index: getNextIndex(liveConfig),
      } as WidgetElement)
    return this.edit((liveConfig) => canAdd(tool, liveConfig) && add(liveConfig), true)
  }

  private addToMap(tool: AvailableTool): Promise<void> {
    return this.edit((liveConfig) =>
      tool.id
        ? addMenuToolToMap(liveConfig, tool.id)
        : canAdd(tool, liveConfig) && addToMap(liveConfig, { uri: tool.uri }),
    )
  }

  /** Changes the application, and lays it out again, or only its menu. Does nothing more if `change` returns false. */
  private edit(change: (liveConfig: LiveAppConfig) => unknown, isMenuOnly = false): Promise<void> {
    const { application } = this
    return application.change(async () => {
      const liveConfig = application.current
      if (change(liveConfig) === false) return
      if (!isMenuOnly) return application.replace(liveConfig)
      const { widgets, groups = [] } = (await application.withManifests(liveConfig)).widgetPool
      const controllerId = liveConfig.widgetOnScreen.widgets?.find(isMenu)?.id
      application.send('widgetPoolChanged', { widgets, groups, controllerId })
    })
  }
}

/**
 * The services also list widgets that were added after the build. Without the services, use the list from the build.
 */
async function listWidgets(): Promise<string[]> {
  return readFile<string[]>('builder/widgets.json').catch(async () =>
    Object.keys(await readFile<object>('widgets/widgets-manifest.json')).filter((uri) =>
      uri.startsWith('widgets/'),
    ),
  )
}

function makeList(heading: string, rows: HTMLElement[]): HTMLElement {
  const section = make('section', '', { hidden: !rows.length })
  const items = make('ul')
  items.append(...rows)
  section.append(make('h2', '', { textContent: heading }), items)
  return section
}

function makeTitle(tool: AvailableTool | GroupElement): (HTMLElement | string)[] {
  const { icon, label } = tool
  return [
    Object.assign(new Image(), { src: icon ? applicationUrl + icon : '', alt: '' }),
    label || getName(tool),
  ]
}

function getName(tool: AvailableTool | GroupElement): string {
  return ('name' in tool && tool.name) || ''
}

/** Some widgets can only be used once. */
function canAdd({ uri, supportMultiInstance }: AvailableTool, liveConfig: LiveAppConfig): boolean {
  let isUsed = false
  liveConfig.visitElement((element) => {
    isUsed ||= element.uri === uri
  })
  return !isUsed || !!supportMultiInstance
}

/** Tools that are always open on the map don't show their name. */
function showsName(element: ConfigElement): boolean {
  return isGroup(element) || !element.isOnScreen || !!element.inPanel || !!element.closeable
}

function makeButton(
  className: string,
  textContent: string,
  description: string,
  id: string,
  action: (event: Event) => unknown,
): HTMLElement {
  const button = make('button', className, {
    type: 'button',
    textContent,
    title: description,
    ariaLabel: description,
  })
  button.dataset['key'] = `${id} ${className}`
  // Ignores the second click of a double click. This listener has to come before that of `addHandler`, which would
  // clear the message about the first click.
  button.addEventListener('click', (event) => isSecondClick(event) && event.stopImmediatePropagation())
  addHandler(button, 'click', action)
  return button
}
