import type { LiveAppConfig } from 'kesto/AppConfig'
import type { Link } from 'themes/shared/header/HeaderTexts'
import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import make from 'toolkit/make'
import readAsDataUrl from 'toolkit/readAsDataUrl'
import type FramedApplication from './FramedApplication'
import { addHandler } from './page'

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
  private fileInput = this.attached<HTMLInputElement>('file')
  private links = this.attached('links')
  /** The links as JSON, as they were last shown or entered. */
  private linksJson?: string
  /** The links that the rows were made from. They may have more properties than a row shows. */
  private linksByRow = new WeakMap<Element, Link>()

  constructor(
    private application: FramedApplication,
    node: HTMLElement,
  ) {
    super({ template }, node)
    addHandler(this.logo, 'change', () =>
      application.publish('appAttributeChanged', { logo: this.logo.value.trim() }),
    )
    this.listen(this.attached('choose'), 'click', () => this.fileInput.click())
    addHandler(this.fileInput, 'change', () => this.embedLogo())
    addHandler(this.links, 'change', () => this.saveLinks())
    this.listen(this.attached('add'), 'click', () => {
      const row = this.makeRow()
      this.links.append(row)
      row.querySelector('input')!.focus()
    })
    application.on('configChanged', (liveConfig) => this.show(liveConfig))
  }

  /** Call this when another application opens. Links that the user enters meanwhile are added to its links. */
  reset(): void {
    this.linksJson = undefined
    this.links.replaceChildren()
  }

  private show({ logo = '', links = [] }: LiveAppConfig): void {
    if (document.activeElement !== this.logo) this.logo.value = String(logo)
    // If the links are still the same, keep the rows: the user may be editing them.
    const linksJson = JSON.stringify(links)
    if (linksJson === this.linksJson) return
    if (this.linksJson) this.links.replaceChildren()
    this.linksJson = linksJson
    this.links.prepend(...links.map((link) => this.makeRow(link)))
  }

  /** Stores the image in the configuration, so that it is available wherever that is used. */
  private async embedLogo(): Promise<void> {
    const file = this.fileInput.files?.[0]
    if (!file) return
    this.fileInput.value = ''
    const dataUrl = await readAsDataUrl(file)
    await Object.assign(new Image(), { src: dataUrl })
      .decode()
      .catch(() => {
        throw new Error(`${file.name} isn’t an image that browsers can display.`)
      })
    this.logo.value = dataUrl
    await this.application.publish('appAttributeChanged', { logo: dataUrl })
  }

  private saveLinks(): Promise<void> {
    return this.application.queue(() => {
      const links = [...this.links.children].flatMap((row) => {
        const [label, url] = [...row.querySelectorAll('input')].map(({ value }) => value.trim())
        return url ? { ...this.linksByRow.get(row), label: label || url, url } : []
      })
      this.linksJson = JSON.stringify(links)
      this.application.send('appAttributeChanged', { links })
    })
  }

  private makeRow(link?: Link): HTMLElement {
    const { label = '', url = '' } = link ?? {}
    const row = make('li')
    if (link) this.linksByRow.set(row, link)
    const makeField = (name: string, value: string) =>
      make('input', 'kesto-input', { value, placeholder: name, ariaLabel: name })
    const removeButton = make('button', '', { type: 'button', textContent: '×', title: 'Remove this link' })
    removeButton.ariaLabel = removeButton.title
    addHandler(removeButton, 'click', (event) => {
      if (isSecondClick(event as MouseEvent)) return
      row.remove()
      this.attached('add').focus()
      return this.saveLinks()
    })
    row.append(makeField('Name', label), makeField('URL', url), removeButton)
    return row
  }
}
