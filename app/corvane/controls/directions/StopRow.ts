import Control from 'toolkit/Control'
import isSecondClick from 'toolkit/isSecondClick'
import { fillTemplate } from 'toolkit/template'
import type Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import Search, { type SearchOptions, type SearchResult } from '../Search'
import { isWaypoint, type ListedStop } from './stops'

const texts = jsapi.widgets.directions

const template = `
<tr class="corvaneStop">
  <td class="corvaneStopDnDHandle">
    <button type="button" data-attach-point="handle" aria-expanded="false"></button>
  </td>
  <td class="corvaneStopIconColumn">
    <button type="button" class="corvaneStopIcon" data-center-at="true" data-attach-point="icon"></button>
  </td>
  <td class="corvaneStopGeocoderColumn corvaneInnerGeocoder" data-attach-point="box">
    <button type="button" class="corvaneStopLocate" title="\${locate}" aria-label="\${locate}" data-attach-point="locateButton"></button>
    <div class="corvaneStopMoves" role="group" data-attach-point="moves" hidden>
      <button type="button" data-attach-point="up">\${moveUp}</button>
      <button type="button" data-attach-point="down">\${moveDown}</button>
    </div>
  </td>
  <td class="corvaneStopIconRemoveColumn">
    <button type="button" class="corvaneStopIconRemove" data-remove="true" data-attach-point="removeButton"></button>
  </td>
</tr>`

interface Events {
  /** The user is typing. The text hasn't been located yet. */
  type: [text: string]
  select: [result: SearchResult]
  /** The device's location. */
  locate: [location: Graphic]
  remove: object
  center: object
  move: [step: 1 | -1]
}

export interface RowState {
  label: string
  /** The position among the visible stops. */
  position: 'first' | 'last' | 'between'
  isUnreached: boolean
  canRemove: boolean
  canChange: boolean
}

/** A row in the list of stops: a label, a search box, and buttons. */
export default class StopRow extends Control<Events> {
  readonly search: Search
  readonly handle = this.attached<HTMLButtonElement>('handle')
  readonly icon = this.attached<HTMLButtonElement>('icon')
  #moveButtons = this.attached('moves')
  #upButton = this.attached<HTMLButtonElement>('up')
  #downButton = this.attached<HTMLButtonElement>('down')
  #locateButton = this.attached<HTMLButtonElement>('locateButton')
  #isUpdating = false

  constructor(options: SearchOptions) {
    super({ template, texts })
    this.search = this.own(new Search(options))
    this.attached('box').prepend(this.search.domNode)
    this.search.watch('value', (_name, _old, text) => this.#isUpdating || this.emit('type', text))
    this.search.on('select-result', ({ result }) => this.emit('select', result))
    this.search.startup()
    this.#locateButton.hidden = !navigator.geolocation

    const remove = this.attached('removeButton')
    this.listen(remove, 'click', (event) => isSecondClick(event) || this.emit('remove', {}))
    this.listen(this.icon, 'click', () => this.emit('center', {}))
    this.listen(this.#locateButton, 'click', () => void this.locate())
    this.listen(this.handle, 'click', () => this.#toggleMoveButtons(!!this.#moveButtons.hidden))
    this.listen(this.handle, 'keydown', (event) => {
      const step = { ArrowUp: -1, ArrowDown: 1 }[event.key] as 1 | -1 | undefined
      if (!step) return
      event.preventDefault()
      this.emit('move', step)
    })
    this.listen(this.#upButton, 'click', () => this.emit('move', -1))
    this.listen(this.#downButton, 'click', () => this.emit('move', 1))
    this.listen(this.domNode, 'keydown', (event) => {
      if (event.key !== 'Escape' || this.#moveButtons.hidden) return
      event.stopPropagation()
      this.#toggleMoveButtons(false)
      this.handle.focus()
    })
    // While a row is being moved, it briefly loses the focus.
    this.listen(this.domNode, 'focusout', () =>
      setTimeout(() => this.domNode.contains(document.activeElement) || this.#toggleMoveButtons(false)),
    )
  }

  /** Shows a stop, without disturbing text that the user is still typing. */
  show(stop: ListedStop, { label, position, isUnreached, canRemove, canChange }: RowState): void {
    const { search, domNode, icon, handle } = this
    domNode.hidden = isWaypoint(stop)
    domNode.classList.toggle('isFixed', !canChange)
    if (search.value !== stop.name) {
      this.#isUpdating = true
      search.value = stop.name
      this.#isUpdating = false
    }
    icon.textContent = label
    const withLabel = (text: string) => fillTemplate(text, { label })
    icon.title = icon.ariaLabel = withLabel(texts.showStop)
    icon.disabled = !stop.feature
    const { classList } = domNode
    classList.toggle('corvaneStopOrigin', position === 'first' && !isUnreached)
    classList.toggle('corvaneStopDestination', position === 'last' && !isUnreached)
    classList.toggle('corvaneStopUnreached', position === 'between' && isUnreached)
    classList.toggle('corvaneStopUnreachedFirstOrLast', position !== 'between' && isUnreached)
    search.inputNode.title = `${texts.stopNoTitle} ${label}`
    search.inputNode.ariaLabel = `${search.inputNode.title}: ${search.inputNode.placeholder}`
    search.inputNode.readOnly = !canChange
    handle.title = `${withLabel(texts.moveHandle)}. ${texts.moveHint}`
    handle.ariaLabel = withLabel(texts.moveHandle)
    handle.hidden = !canChange
    this.#moveButtons.ariaLabel = handle.ariaLabel
    this.#upButton.disabled = position === 'first'
    this.#downButton.disabled = position === 'last'
    const removeButton = this.attached<HTMLButtonElement>('removeButton')
    removeButton.title = removeButton.ariaLabel = withLabel(texts.removeStop)
    removeButton.hidden = !canRemove || !canChange
  }

  /** Requests the device's location. Errors are shown in the search box. */
  async locate(): Promise<void> {
    const { inputNode } = this.search
    this.search.value = ''
    this.#locateButton.classList.add('loading')
    inputNode.placeholder = `${texts.retrievingMyLocation}...`
    const { default: LocateButton } = await import('../LocateButton')
    const { map } = this.search
    const locateOptions = { highlightLocation: false, centerAt: false, setScale: false, useTracking: false }
    const button = new LocateButton({ map, ...locateOptions })
    let typedText = ''
    const typing = this.on('type', (text) => (typedText = text))
    try {
      const result = await button.locate()
      if (this.destroyed) return
      this.search._setPlaceholder(this.search.activeSourceIndex)
      // Keep what the user has typed or selected in the meantime.
      if (!typedText && 'graphic' in result && result.graphic) this.emit('locate', result.graphic)
    } catch (error) {
      console.error(error)
      inputNode.placeholder = texts.myLocationError
    } finally {
      typing.remove()
      this.#locateButton.classList.remove('loading')
      button.destroy()
    }
  }

  #toggleMoveButtons(isOpen: boolean): void {
    this.#moveButtons.hidden = !isOpen
    this.handle.ariaExpanded = String(isOpen)
    if (isOpen) (this.#upButton.disabled ? this.#downButton : this.#upButton).focus()
  }
}
