import Control from './Control'
import { sanitizeHTML, sanitizePage } from './html'
import { typedUrl } from './links'
import make from './make'
import { drawIcon } from './richText/icons'
import { cleanPasted } from './richText/paste'
import './css/richTextEditor.css'

/** A custom tool: it adds itself to the toolbar and follows the editor's state. */
export interface EditorPlugin {
  setToolbar(toolbar: HTMLElement): void
  updateState(): void
  destroy(): void
}

export interface RichTextEditorOptions {
  value?: string
  /** The toolbar's contents, in order: editing commands, names of plugins, "|" between groups, "||" for a new line. */
  commands?: string[]
  plugins?: Record<string, (editor: RichTextEditor) => EditorPlugin>
  /** The tools' names by command, and those of their choices by `command_value`. */
  texts?: Record<string, string>
  /** The editor's name for screen readers. */
  label?: string
}

const template = `
<div class="toolkit-rich-text">
  <div class="toolbar" role="toolbar" data-attach-point="toolbar"></div>
  <div class="link-bar" data-attach-point="linkBar" hidden>
    <input type="text" inputmode="url" class="toolkit-input" placeholder="https://" data-attach-point="linkNode">
    <button type="button" class="toolkit-btn" data-attach-point="linkButton"></button>
  </div>
  <div class="editing-area" contenteditable="true" role="textbox" aria-multiline="true" data-attach-point="area"></div>
</div>`

const toggleCommands = /^(bold|italic|underline|justify\w+|insert(Un)?[oO]rderedList)$/
const colors: Record<string, string> = { foreColor: '#000000', hiliteColor: '#ffff00' }
/** Values of the commands that offer a choice. */
const choices: Record<string, string[]> = {
  fontName: ['Arial', 'Courier New', 'Georgia', 'Tahoma', 'Times New Roman', 'Trebuchet MS', 'Verdana'],
  fontSize: ['1', '2', '3', '4', '5', '6', '7'],
  formatBlock: ['p', 'h1', 'h2', 'h3', 'pre'],
}

/**
 * A rich-text editor. The browser itself edits the text, so that markup which no tool here can create, such as tables
 * and styled blocks, is preserved.
 */
export default class RichTextEditor extends Control<{ change: object }> {
  onChange = this.hook('change')
  area = this.attached('area')
  toolbar = this.attached('toolbar')
  #linkBar = this.attached('linkBar')
  #linkNode = this.attached<HTMLInputElement>('linkNode')
  #texts: Record<string, string>
  #plugins: EditorPlugin[] = []
  #buttons = new Map<string, HTMLElement>()
  #originalValue = ''
  #originalHTML = ''
  /** The selection before the focus moved to a tool. */
  #range?: Range

  constructor(options: RichTextEditorOptions = {}, node?: HTMLElement | string | null) {
    super({ template }, node)
    const { commands = [], plugins = {}, texts = {}, label, value = '' } = options
    this.#texts = texts
    if (label) this.area.ariaLabel = label
    for (const command of commands) {
      const makePlugin = plugins[command]
      if (makePlugin) {
        const plugin = this.own(makePlugin(this))
        plugin.setToolbar(this.toolbar)
        this.#plugins.push(plugin)
      } else this.toolbar.append(this.makeTool(command))
    }
    this.value = value
    this.listen(document, 'selectionchange', () => this.followSelection())
    this.listen(this.area, 'input', () => this.onChange())
    this.listen(this.area, 'paste', (event) => this.paste(event))
    this.prepareLinkBar()
    this.updateState()
  }

  /** Unedited text is returned exactly as it was set, including markup that the editor can't show. */
  get value(): string {
    const { innerHTML } = this.area
    return innerHTML === this.#originalHTML ? this.#originalValue : innerHTML
  }

  set value(markup: string) {
    this.area.innerHTML = sanitizePage(markup)
    this.#originalValue = markup
    this.#originalHTML = this.area.innerHTML
    this.#range = undefined
  }

  /** Runs an editing command on the current selection, or on the last one if a tool has the focus. */
  execCommand(command: string, value?: string): void {
    this.restoreSelection()
    // Write colors and sizes as styles, not as obsolete elements.
    document.execCommand('styleWithCSS', false, 'true')
    document.execCommand(command, false, value)
    this.updateState()
  }

  insertHTML(markup: string): void {
    this.execCommand('insertHTML', sanitizeHTML(markup))
  }

  updateState(): void {
    for (const [command, button] of this.#buttons)
      if (toggleCommands.test(command)) button.ariaPressed = String(document.queryCommandState(command))
    for (const plugin of this.#plugins) plugin.updateState()
  }

  private makeTool(command: string): HTMLElement {
    if (command === '|' || command === '||') {
      return make('span', command === '|' ? 'separator' : 'new-line')
    }
    const name = this.#texts[command] ?? command
    if (choices[command]) return this.makeSelect(command, name)
    if (colors[command]) return this.makeColorTool(command, name)
    const button = make('button', 'tool', { type: 'button', title: name, ariaLabel: name })
    button.dataset['command'] = command
    // Browsers only offer the clipboard on secure pages. Pasting by keyboard works everywhere, and is cleaned, too.
    button.hidden = command === 'pasteFromWord' && !('clipboard' in navigator)
    button.append(drawIcon(command))
    // Keep the text selected when the user presses a tool.
    this.listen(button, 'pointerdown', (event) => event.preventDefault())
    this.listen(button, 'mousedown', (event) => event.preventDefault())
    this.listen(button, 'click', () => this.runTool(command))
    this.#buttons.set(command, button)
    return button
  }

  private runTool(command: string): void {
    if (command === 'createLink') this.toggleLinkBar()
    else if (command === 'pasteFromWord') void this.pasteFromWord()
    else this.execCommand(command)
  }

  private makeSelect(command: string, name: string): HTMLElement {
    const select = make('select', 'toolkit-input', { title: name, ariaLabel: name })
    const options = choices[command]!.map(
      (value) => new Option(this.#texts[`${command}_${value}`] ?? value, value),
    )
    select.append(new Option(name, ''), ...options)
    this.listen(select, 'change', () => {
      this.execCommand(command, select.value)
      // Reset the list, so that the same value can be selected again for other text.
      select.value = ''
    })
    return select
  }

  private makeColorTool(command: string, name: string): HTMLElement {
    const label = make('label', 'tool color', { title: name })
    const input = make('input', '', { type: 'color', value: colors[command], ariaLabel: name })
    label.style.setProperty('--color', input.value)
    label.append(drawIcon(command), input)
    this.listen(input, 'change', () => {
      label.style.setProperty('--color', input.value)
      this.execCommand(command, input.value)
    })
    return label
  }

  private followSelection(): void {
    const selection = document.getSelection()
    if (!selection?.rangeCount || !this.area.contains(selection.anchorNode)) return
    this.#range = selection.getRangeAt(0).cloneRange()
    this.updateState()
  }

  private restoreSelection(): void {
    const { area } = this
    const selection = document.getSelection()!
    if (document.activeElement === area && area.contains(selection.anchorNode)) return
    const range = this.#range ?? document.createRange()
    if (!this.#range) {
      range.selectNodeContents(area)
      range.collapse(false)
    }
    area.focus()
    selection.removeAllRanges()
    selection.addRange(range)
  }

  private prepareLinkBar(): void {
    const button = this.attached('linkButton')
    button.textContent = this.#texts['ok'] ?? 'OK'
    this.#linkNode.ariaLabel = this.#texts['address'] ?? 'https://'
    this.listen(button, 'click', () => this.link())
    this.listen(this.#linkNode, 'keydown', (event) => {
      if (event.key !== 'Enter' && event.key !== 'Escape') return
      event.preventDefault()
      if (event.key === 'Enter') this.link()
      else this.closeLinkBar()
    })
  }

  private get linkAtCaret(): HTMLAnchorElement | null {
    const node = this.#range?.commonAncestorContainer
    const element = node instanceof Element ? node : node?.parentElement
    return element?.closest('a') ?? null
  }

  private toggleLinkBar(): void {
    this.#linkBar.hidden = !this.#linkBar.hidden
    this.#linkNode.value = this.linkAtCaret?.getAttribute('href') ?? ''
    this.#linkNode.ariaInvalid = 'false'
    if (!this.#linkBar.hidden) this.#linkNode.focus()
  }

  private closeLinkBar(): void {
    this.#linkBar.hidden = true
    this.restoreSelection()
  }

  private link(): void {
    const url = typedUrl(this.#linkNode.value, 'https')
    this.#linkNode.ariaInvalid = String(!url)
    if (!url) return
    const existing = this.linkAtCaret
    this.closeLinkBar()
    if (existing) {
      existing.href = url
      this.onChange()
      return
    }
    const link = make('a', '', { href: url, target: '_blank' })
    const { rangeCount, isCollapsed } = document.getSelection()!
    const contents = rangeCount && !isCollapsed ? this.#range!.cloneContents() : url
    link.append(contents)
    this.insertHTML(link.outerHTML)
  }

  private paste(event: ClipboardEvent): void {
    const markup = event.clipboardData?.getData('text/html')
    if (!markup) return
    event.preventDefault()
    this.execCommand('insertHTML', cleanPasted(markup))
  }

  private async pasteFromWord(): Promise<void> {
    try {
      const [item] = await navigator.clipboard.read()
      const type = item?.types.find((candidate) => candidate === 'text/html') ?? 'text/plain'
      const text = await (await item!.getType(type)).text()
      if (this.destroyed) return
      if (type === 'text/html') this.execCommand('insertHTML', cleanPasted(text, true))
      else this.execCommand('insertText', text)
    } catch (error) {
      // The browser may deny access to the clipboard. Pasting by keyboard still works, and is cleaned, too.
      console.warn('The clipboard could not be read.', error)
    }
  }
}
