import type StreamLayer from 'corvane/layers/StreamLayer'
import Popup from 'kesto/controls/Popup'
import type { FilterEntry } from '../StreamConfig'
import FilterConfig from './FilterConfig'
import type texts from './nls/strings.json'

interface Options {
  titleLabel: string
  filterList: FilterEntry[]
  streamLayer: StreamLayer
  nls: typeof texts
}

/** Edits a layer's filters. "ok" passes them on. The caller has to close the dialog, both on "ok" and on "cancel". */
export default class FilterConfigPopup extends Popup {
  constructor({ titleLabel, filterList, ...options }: Options) {
    const content = new FilterConfig({ ...options, filterList })
    super({ title: titleLabel, width: 1024, height: 600, content })
    this.domNode.classList.add('stream-filter-popup')
    this.own(content)
    const { ok, cancel } = kestoNls.common
    this.addButton({
      label: cancel,
      classNames: ['kesto-btn-vacation'],
      onClick: () => this.emit('cancel', {}),
    })
    this.addButton({
      label: ok,
      onClick: () => content.reportValidity() && this.emit('ok', content.getConfig()),
    })
    content.startup()
  }
}
