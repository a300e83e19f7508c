import Control from 'toolkit/Control'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import './css/radioBtn.css'

export interface RadioBtnOptions extends WidgetOptions {
  checked?: boolean
  /** What the button stands for. Only the owner uses it. */
  value?: string
  /** In a group, only one button of the same `class` can be selected. Without a group, the button is independent. */
  group?: string | null
  /** The name for screen readers, if no text on the page names the button. */
  label?: string
}

const template = '<div role="radio" tabindex="0"><div class="kesto-radio-inner"></div></div>'

const steps: Record<string, number> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }

/** All radio buttons that haven't been destroyed. */
const allButtons = new Set<RadioBtn>()

/** A round radio button. */
export default class RadioBtn extends Control {
  declaredClass = 'kesto.controls.RadioBtn'
  checked: boolean
  value: string
  group: string | null
  class: string

  constructor(options: RadioBtnOptions = {}, node?: HTMLElement | string | null) {
    super({ template, baseClass: 'kesto-radio' }, node)
    applyWidgetOptions(this, options)
    this.checked = options.checked ?? false
    this.value = options.value ?? ''
    this.group = options.group ?? null
    this.class = options.class ?? ''
    if (options.label) this.domNode.ariaLabel = options.label
    this.listen(this.domNode, 'click', () => this.checked || this.check())
    this.listen(this.domNode, 'keydown', (event) => this.handleKey(event))
    this.showState()
    allButtons.add(this)
    this.own({ remove: () => allButtons.delete(this) })
  }

  check(updatesOthers = true): void {
    this.checked = true
    this.change(updatesOthers)
  }

  /** Deselects the button. With `updatesOthers`, also deselects the rest of its group. */
  uncheck(updatesOthers = true): void {
    this.checked = false
    this.change(updatesOthers)
  }

  /** Owners can replace this or attach to it. Called for every button whose state is set. */
  onStateChange(): void {}

  private change(updatesOthers: boolean): void {
    this.showState()
    if (updatesOthers) for (const other of this.getMembers()) if (other !== this) other.uncheck(false)
    this.onStateChange()
  }

  /** All buttons of the group, including this one and those that aren't on a page yet. */
  private getMembers(): RadioBtn[] {
    if (this.group === null) return [this]
    return [...allButtons].filter((other) => other.group === this.group && other.class === this.class)
  }

  private handleKey(event: KeyboardEvent): void {
    const step = steps[event.key]
    if (event.key !== ' ' && !step) return
    event.preventDefault()
    const members = this.getMembers()
      .filter(({ domNode }) => domNode.checkVisibility())
      .sort((a, b) => (isBefore(a.domNode, b.domNode) ? -1 : 1))
    const next = members.at((members.indexOf(this) + (step ?? 0)) % members.length)!
    next.domNode.focus()
    // Click the button, so that listeners on its parents get a click event, too.
    next.domNode.click()
  }

  private showState(): void {
    this.domNode.classList.toggle('kesto-radio-checked', this.checked)
    this.domNode.setAttribute('aria-checked', String(this.checked))
  }
}

function isBefore(a: Node, b: Node): boolean {
  return !!(a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING)
}
