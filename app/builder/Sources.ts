import IdentityManager from 'corvane/IdentityManager'
import type { AppConfig } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { addHandler, parseJSON, readFile, showMessage, trackLatest } from './page'
import { findItems, getPortal, readItem } from './portal'

const template = `<div>
  <label for="source">Open</label>
  <div class="row">
    <select id="source" class="kesto-input" data-attach-point="source">
      <option value="">config.json</option>
      <optgroup label="In the folder “configs”" data-attach-point="configs"></optgroup>
      <optgroup label="In the portal" data-attach-point="items"></optgroup>
    </select>
    <button type="button" id="open" class="kesto-btn kesto-btn-vacation" data-attach-point="open">File...</button>
    <input type="file" id="file" accept=".json,application/json" aria-label="File to open" hidden
      data-attach-point="file">
  </div>
  <div data-attach-point="state"></div>
  <button type="button" id="sign-in" hidden data-attach-point="signIn">Sign in to see your applications</button>
</div>`

/** An item in the portal, a file in the application's folder, or a file from the user. */
type Kind = 'appid' | 'config' | 'file'
const kinds: Kind[] = ['appid', 'config', 'file']

/** The key for a user's file in the browser, which keeps it until the tab is closed. */
const storageKey = (name: string) => `builder/${name}`

/** Selects where to open an application from. This is also in the page's URL, so that it opens again after a reload. */
export default class Sources extends Control<{ opened: []; sourceChanged: [] }> {
  private sourceSelect = this.attached<HTMLSelectElement>('source')
  private lists = { appid: this.attached('items'), config: this.attached('configs'), file: this.sourceSelect }
  private fileInput = this.attached<HTMLInputElement>('file')
  private signInButton = this.attached('signIn')
  /** What is open, as in the URL and the list. Empty for the application's own `config.json`. */
  current = ''
  private startRequest = trackLatest()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    addHandler(this.sourceSelect, 'change', () => this.openSelected())
    addHandler(this.attached('open'), 'click', () => this.fileInput.click())
    addHandler(this.fileInput, 'change', () => this.openFile())
    addHandler(this.signInButton, 'click', async () => (await getPortal(application.current)).signIn())
    // Earlier entries in the history still have the URL of what was open then.
    this.listen(window, 'popstate', () => this.updateUrl())
    const parameters = new URLSearchParams(location.search)
    for (const kind of kinds) {
      const name = parameters.get(kind)
      if (name && canOpen(kind, name)) this.addCurrent(kind, name)
    }
    const listFiles = (files: string[]) => {
      for (const file of files) this.add('config', `configs/${file}`, file.replace('.json', ''))
    }
    readFile<string[]>('builder/configs.json')
      .then(listFiles)
      .catch((error) => console.warn(error))
    application.once('configChanged', (liveConfig) => {
      this.listItems(liveConfig)
      for (const change of ['credential-create', 'credentials-destroy'] as const)
        this.own(IdentityManager.on(change, () => this.listItems(liveConfig)))
    })
    void application.open(() => this.read(this.current))
  }

  /** The ID of the open portal item. */
  get item(): string | null {
    return new URLSearchParams(this.current).get('appid')
  }

  get fileName(): string {
    const { config, file } = Object.fromEntries(new URLSearchParams(this.current))
    return file ?? config?.replace('configs/', '') ?? 'config.json'
  }

  private listItems(liveConfig: AppConfig): void {
    void this.load(
      () =>
        Promise.all([
          getPortal(liveConfig),
          findItems(liveConfig, 'Web Mapping Application', 'applications'),
        ]),
      ([portal, { items, warning }]) => {
        this.attached('state').textContent = warning
        for (const { id, title } of items) this.add('appid', id, title)
        this.signInButton.hidden = portal.haveSignIn()
      },
      this.attached('state'),
    )
  }

  private add(kind: Kind, name: string, title: string): string {
    const value = String(new URLSearchParams({ [kind]: name }))
    const existing = [...this.sourceSelect.options].find((option) => option.value === value)
    if (existing) existing.text = title
    else this.lists[kind].append(new Option(title, value))
    return value
  }

  /** Adds what is open to the list and the URL. */
  addCurrent(kind: Kind, name: string, title = name): void {
    this.setCurrent(this.add(kind, name, title))
  }

  private setCurrent(value: string): void {
    this.sourceSelect.value = this.current = value
    this.updateUrl()
    this.emit('sourceChanged')
  }

  private updateUrl(): void {
    const url = new URL(location.href)
    for (const kind of kinds) url.searchParams.delete(kind)
    for (const [kind, name] of new URLSearchParams(this.current)) url.searchParams.set(kind, name)
    history.replaceState(history.state, '', url)
  }

  private async read(value: string): Promise<AppConfig> {
    const { appid, config = 'config.json', file } = Object.fromEntries(new URLSearchParams(value))
    if (file) return parseJSON(sessionStorage.getItem(storageKey(file)) ?? '', file)
    if (!appid) return readFile(config)
    const { application } = this
    const portal = await getPortal(
      application.isRunning ? application.current : await readFile('config.json'),
    )
    return readItem(portal, appid)
  }

  private async openSelected(): Promise<void> {
    const selected = this.sourceSelect.value
    this.sourceSelect.value = this.current
    const isLatest = this.startRequest()
    showMessage('Opening...')
    const config = await this.read(selected)
    if (!isLatest()) return
    showMessage('')
    await this.open(config, () => this.setCurrent(selected))
  }

  private async openFile(): Promise<void> {
    const [file] = this.fileInput.files!
    this.fileInput.value = ''
    if (!file) return
    this.startRequest()
    const text = await file.text()
    await this.open(parseJSON(text, file.name), () => this.storeFile(file.name, text))
  }

  /** Stores a user's file in the browser, because the page can't read the file itself after a reload. */
  storeFile(name: string, text: string): void {
    try {
      sessionStorage.removeItem(storageKey(name))
      sessionStorage.setItem(storageKey(name), text)
    } catch (error) {
      console.warn('The file must be opened again after a reload.', error)
    }
    this.addCurrent('file', name, `File “${name}”`)
  }

  /** Opens a configuration. From here on, changes are saved to its source, even while it is still loading. */
  private async open(config: AppConfig, onConfirmed: () => void): Promise<void> {
    this.application.check(config)
    if (!this.application.confirmClose()) return
    this.application.markSaved()
    this.emit('opened')
    onConfirmed()
    await this.application.open(() => config)
  }
}

/** Anyone can send a URL to the user, so it must not open files from elsewhere. */
function canOpen(kind: Kind, name: string): boolean {
  if (kind === 'config') return /^configs\/[^/\\]+\.json$/.test(name)
  if (kind === 'appid') return true
  try {
    return storageKey(name) in sessionStorage
  } catch {
    return false
  }
}
