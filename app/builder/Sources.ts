import IdentityManager from 'corvane/IdentityManager'
import type { AppConfig } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { parse, read, say, takeTurns, when } from './page'
import { portalOf, readItem, search } from './portal'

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
const keyOf = (name: string) => `builder/${name}`

/** Selects where to open an application from. This is also in the page's URL, so that it opens again after a reload. */
export default class Sources extends Control<{ opened: []; named: [] }> {
  private source = this.attached<HTMLSelectElement>('source')
  private places = { appid: this.attached('items'), config: this.attached('configs'), file: this.source }
  private file = this.attached<HTMLInputElement>('file')
  private signIn = this.attached('signIn')
  /** What is open, as in the URL and the list. Empty for the application's own `config.json`. */
  current = ''
  private choose = takeTurns()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    when(this.source, 'change', () => this.openChosen())
    when(this.attached('open'), 'click', () => this.file.click())
    when(this.file, 'change', () => this.openFile())
    when(this.signIn, 'click', async () => (await portalOf(application.current)).signIn())
    // Earlier entries in the history still have the URL of what was open then.
    this.listen(window, 'popstate', () => this.showName())
    const address = new URLSearchParams(location.search)
    for (const kind of kinds) {
      const name = address.get(kind)
      if (name && isThere(kind, name)) this.name(kind, name)
    }
    const list = (files: string[]) => {
      for (const file of files) this.add('config', `configs/${file}`, file.replace('.json', ''))
    }
    read<string[]>('builder/configs.json')
      .then(list)
      .catch((error) => console.warn(error))
    application.once('shown', (live) => {
      this.list(live)
      for (const change of ['credential-create', 'credentials-destroy'] as const)
        this.own(IdentityManager.on(change, () => this.list(live)))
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

  private list(live: AppConfig): void {
    void this.load(
      () => Promise.all([portalOf(live), search(live, 'Web Mapping Application', 'applications')]),
      ([portal, { items, missing }]) => {
        this.attached('state').textContent = missing
        for (const { id, title } of items) this.add('appid', id, title)
        this.signIn.hidden = portal.haveSignIn()
      },
      this.attached('state'),
    )
  }

  private add(kind: Kind, name: string, title: string): string {
    const value = String(new URLSearchParams({ [kind]: name }))
    const known = [...this.source.options].find((option) => option.value === value)
    if (known) known.text = title
    else this.places[kind].append(new Option(title, value))
    return value
  }

  /** Adds what is open to the list and the URL. */
  name(kind: Kind, name: string, title = name): void {
    this.note(this.add(kind, name, title))
  }

  private note(value: string): void {
    this.source.value = this.current = value
    this.showName()
    this.emit('named')
  }

  private showName(): void {
    const address = new URL(location.href)
    for (const kind of kinds) address.searchParams.delete(kind)
    for (const [kind, name] of new URLSearchParams(this.current)) address.searchParams.set(kind, name)
    history.replaceState(history.state, '', address)
  }

  private async read(value: string): Promise<AppConfig> {
    const { appid, config = 'config.json', file } = Object.fromEntries(new URLSearchParams(value))
    if (file) return parse(sessionStorage.getItem(keyOf(file)) ?? '', file)
    if (!appid) return read(config)
    const { application } = this
    const portal = await portalOf(application.isRunning ? application.current : await read('config.json'))
    return readItem(portal, appid)
  }

  private async openChosen(): Promise<void> {
    const wanted = this.source.value
    this.source.value = this.current
    const isLast = this.choose()
    say('Opening...')
    const config = await this.read(wanted)
    if (!isLast()) return
    say('')
    await this.open(config, () => this.note(wanted))
  }

  private async openFile(): Promise<void> {
    const [file] = this.file.files!
    this.file.value = ''
    if (!file) return
    this.choose()
    const text = await file.text()
    await this.open(parse(text, file.name), () => this.keepFile(file.name, text))
  }

  /** Stores a user's file in the browser, because the page can't read the file itself after a reload. */
  keepFile(name: string, text: string): void {
    try {
      sessionStorage.removeItem(keyOf(name))
      sessionStorage.setItem(keyOf(name), text)
    } catch (error) {
      console.warn('The file must be opened again after a reload.', error)
    }
    this.name('file', name, `File “${name}”`)
  }

  /** Opens a configuration. From here on, changes are saved to its source, even while it is still loading. */
  private async open(config: AppConfig, take: () => void): Promise<void> {
    this.application.check(config)
    if (!this.application.mayGo()) return
    this.application.noteSaved()
    this.emit('opened')
    take()
    await this.application.open(() => config)
  }
}

/** Anyone can send a URL to the user, so it must not open files from elsewhere. */
function isThere(kind: Kind, name: string): boolean {
  if (kind === 'config') return /^configs\/[^/\\]+\.json$/.test(name)
  if (kind === 'appid') return true
  try {
    return keyOf(name) in sessionStorage
  } catch {
    return false
  }
}
