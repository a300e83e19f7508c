import type { LiveAppConfig } from 'kesto/AppConfig'
import type { Link } from 'themes/shared/header/HeaderTexts'
import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import readAsAddress from 'toolkit/readAsAddress'
import type FramedApplication from './FramedApplication'
import { when } from './page'

const template = `<section aria-label="Header">
  <label class="field">Logo
    <span class="row">
      <input id="logo" class="kesto-input" placeholder="Image URL" data-attach-point="logo">
      <button type="button" class="kesto-btn kesto-btn-vacation" data-attach-point="choose">File...</button>
    </span>
  </label>
  <input type="file" accept="image/*" aria-label="Logo image" hidden data-attach-point="file">
  <h2>Links</h2>
  <ul id="links" data-attach-point="links"></ul>
  <button type="button" id="add-link" class="kesto-btn kesto-btn-vacation" data-attach-point="add">Add link</button>
</section>`

/** Edits the logo and links in the header. */
export default class LogoAndLinks extends Control {
  private logo = this.attached<HTMLInputElement>('logo')
  private file = this.attached<HTMLInputElement>('file')
  private links = this.attached('links')
  /** The links as JSON, as they were last shown or entered. */
  private known?: string
  /** The links that the rows were made from. They may have more properties than a row shows. */
  private stored = new WeakMap<Element, Link>()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    when(this.logo, 'change', () =>
      application.publish('appAttributeChanged', { logo: this.logo.value.trim() }),
    )
    this.listen(this.attached('choose'), 'click', () => this.file.click())
    when(this.file, 'change', () => this.takeFile())
    when(this.links, 'change', () => this.change())
    this.listen(this.attached('add'), 'click', () => {
      const row = this.makeRow()
      this.links.append(row)
      row.querySelector('input')!.focus()
    })
    application.on('shown', (live) => this.show(live))
  }

  /** Another application is loading. Links that the user enters until then are added to its own. */
  forget(): void {
    this.known = undefined
    this.links.replaceChildren()
  }

  private show({ logo = '', links = [] }: LiveAppConfig): void {
    if (document.activeElement !== this.logo) this.logo.value = String(logo)
    // If the links are still the same, keep the rows: the user may be editing them.
    const known = JSON.stringify(links)
    if (known === this.known) return
    if (this.known) this.links.replaceChildren()
    this.known = known
    this.links.prepend(...links.map((link) => this.makeRow(link)))
  }

  /** Stores the image in the configuration, so that it is available wherever that is used. */
  private async takeFile(): Promise<void> {
    const file = this.file.files?.[0]
    if (!file) return
    this.file.value = ''
    const address = await readAsAddress(file)
    await Object.assign(new Image(), { src: address })
      .decode()
      .catch(() => {
        throw new Error(`${file.name} isn’t an image that browsers can display.`)
      })
    this.logo.value = address
    await this.application.publish('appAttributeChanged', { logo: address })
  }

  private change(): Promise<void> {
    return this.application.queue(() => {
      const links = [...this.links.children].flatMap((row) => {
        const [label, url] = [...row.querySelectorAll('input')].map(({ value }) => value.trim())
        return url ? { ...this.stored.get(row), label: label || url, url } : []
      })
      this.known = JSON.stringify(links)
      this.application.send('appAttributeChanged', { links })
    })
  }

  private makeRow(link?: Link): HTMLElement {
    const { label = '', url = '' } = link ?? {}
    const row = make('li')
    if (link) this.stored.set(row, link)
    const field = (name: string, value: string) =>
      make('input', 'kesto-input', { value, placeholder: name, ariaLabel: name })
    const remove = make('button', '', { type: 'button', textContent: '×', title: 'Remove this link' })
    remove.ariaLabel = remove.title
    when(remove, 'click', (event) => {
      if (isSecondClick(event as MouseEvent)) return
      row.remove()
      this.attached('add').focus()
      return this.change()
    })
    row.append(field('Name', label), field('URL', url), remove)
    return row
  }
}
