import type { AppConfig } from 'kesto/AppConfig'
import Control from 'toolkit/Control'
import type FramedApplication from './FramedApplication'
import { dataOf, parse, read, search, when } from './page'

const template = `<div>
  <label for="source">Open</label>
  <div class="row">
    <select id="source" class="kesto-input" data-attach-point="source">
      <option value="config.json">config.json</option>
    </select>
    <button type="button" id="open" class="kesto-btn kesto-btn-vacation" data-attach-point="open">File …</button>
    <input type="file" id="file" accept=".json,application/json" aria-label="File to open" hidden
      data-attach-point="file">
  </div>
  <div data-attach-point="items"></div>
</div>`

/** Where an application is opened from: its own file, the portal's items, or a file of the author's. */
export default class Sources extends Control<{ opened: [] }> {
  private source = this.attached<HTMLSelectElement>('source')
  private file = this.attached<HTMLInputElement>('file')
  /** What is open, as the list has it. */
  private current = 'config.json'

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    when(this.source, 'change', () => this.openChosen())
    when(this.attached('open'), 'click', () => this.file.click())
    when(this.file, 'change', () => this.openFile())
    const item = new URLSearchParams(location.search).get('appid')
    if (item) this.add(item, dataOf(application.portal, item))
    application.once('shown', () => this.list(application.portal))
    void application.open(() => read<AppConfig>(this.current))
  }

  private list(portal: string): void {
    void this.load(
      () => search(portal, 'Web Mapping Application', 'applications'),
      (items) => {
        for (const { id, title } of items) {
          const address = dataOf(portal, id)
          const known = [...this.source.options].find(({ value }) => value === address)
          if (known) known.text = title
          else this.source.add(new Option(title, address))
        }
      },
      this.attached('items'),
    )
  }

  /** What is open now has an address. */
  add(title: string, address: string): void {
    this.source.add(new Option(title, address, true, true))
    this.current = address
  }

  private async openChosen(): Promise<void> {
    const wanted = this.source.value
    this.source.value = this.current
    if (!this.application.mayGo()) return
    await this.open(await read<AppConfig>(wanted))
    this.source.value = this.current = wanted
  }

  private async openFile(): Promise<void> {
    const [file] = this.file.files!
    this.file.value = ''
    if (!file || !this.application.mayGo()) return
    await this.open(parse(await file.text(), file.name))
    this.add(file.name, URL.createObjectURL(file))
  }

  private async open(config: AppConfig): Promise<void> {
    this.application.check(config)
    this.application.noteSaved()
    this.emit('opened')
    await this.application.open(() => config)
  }
}
