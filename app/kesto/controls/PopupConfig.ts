import readDescription from 'corvane/readDescription'
import type { CancellablePromise } from 'corvane/request'
import Control from 'toolkit/Control'
import { escapeHTML } from 'toolkit/template'
import { applyWidgetOptions, type WidgetOptions } from '../utils/widgetOptions'
import DropMenu, { type DropMenuItem } from './DropMenu'
import SimpleTable, { type RowData, type SimpleTableField } from './SimpleTable'
import './css/popupConfig.css'

export interface PopupField {
  name: string
  alias?: string | null
  /** The service's field type. */
  type?: string
  /** False: the field starts unchecked. */
  visible?: boolean
}

export interface PopupConfigOptions extends WidgetOptions {
  /** The layer that provides the fields if `fields` is missing. */
  url?: string | null
  title?: string | null
  fields?: PopupField[] | null
  showTitle?: boolean
  /** Additional columns. Each shows the property of a field with the same name as the column. */
  columns?: SimpleTableField[]
}

interface LayerDescription {
  fields?: PopupField[]
}

const template = `
<div>
  <table class="popup-config-layout" role="presentation">
    <tr data-attach-point="titleTR">
      <td class="label-td">\${title}</td>
      <td class="title-td">
        <input type="text" class="kesto-input" dir="auto" aria-label="\${title}" data-attach-point="titleTextBox">
        <div data-attach-point="menuNode"></div>
      </td>
    </tr>
    <tr>
      <td class="label-td">\${fields}</td>
      <td data-attach-point="fieldsTableTd"></td>
    </tr>
  </table>
</div>`

/** Configures a layer's pop-up: its title, which can contain field values, and the fields that it lists. */
export default class PopupConfig extends Control {
  declaredClass = 'kesto.controls.PopupConfig'
  url: string | null
  fields: PopupField[] = []
  titleTextBox = this.attached<HTMLInputElement>('titleTextBox')
  fieldsTable: SimpleTable
  menu?: DropMenu
  #pending?: CancellablePromise<LayerDescription>

  constructor(options: PopupConfigOptions = {}, node?: HTMLElement | string | null) {
    const texts = kestoNls.popupConfig
    super({ template, texts, baseClass: 'kesto-popup-config' }, node)
    applyWidgetOptions(this, options)
    this.url = options.url ?? null
    this.fieldsTable = this.own(
      new SimpleTable({
        selectable: false,
        fields: [
          { name: 'visibility', title: texts['visibility'], type: 'checkbox', width: 126 },
          { name: 'name', title: texts['name'], type: 'text' },
          { name: 'alias', title: texts['alias'], type: 'text', editable: true },
          ...(options.columns ?? []),
          { name: 'actions', title: texts['actions'], type: 'actions', width: 90, actions: ['up', 'down'] },
        ],
      }),
    )
    this.fieldsTable.placeAt(this.attached('fieldsTableTd'), 'only').startup()
    this.attached('titleTR').hidden = options.showTitle === false
    this.titleTextBox.value = options.title ?? ''
    this.own({
      remove: () => {
        this.menu?.destroy()
        this.#pending?.cancel()
      },
    })
    this.clear()
    if (options.fields) this.setFields(options.fields)
    else if (this.url) void this.setUrl(this.url)
  }

  getConfig(): {
    title: string
    fields: (RowData & Record<'name' | 'alias' | 'type', string>)[]
  } {
    const fields = this.fieldsTable.getRows().flatMap((row) => {
      const { visibility, name, alias, ...rest } = this.fieldsTable.getRowData(row) as Record<string, string>
      return visibility ? [{ ...rest, name: name!, alias: alias!, type: typeOf(row) }] : []
    })
    return { title: this.titleTextBox.value.trim(), fields }
  }

  /** Shows the fields of a layer. Resolves when they have loaded, or if that fails. */
  async setUrl(url: string): Promise<void> {
    if (typeof url !== 'string') return
    this.url = url.trim()
    this.clear()
    this.#pending?.cancel()
    const pending = readDescription<LayerDescription>(this.url)
    this.#pending = pending
    try {
      const { fields } = await pending
      if (fields && this.#pending === pending) this.setFields(fields)
    } catch (error) {
      if (!this.destroyed) console.error('request layer info failed', error)
    }
  }

  /** Adds rows for the fields. To replace the existing rows, call `clear` first. */
  setFields(fields: PopupField[]): void {
    if (!Array.isArray(fields)) return
    this.fields = fields.filter(({ type }) => type !== 'corvaneFieldTypeGeometry')
    this.fillMenu()
    for (const { name, alias, type, visible, ...rest } of this.fields) {
      const row = { ...rest, visibility: visible !== false, name, alias: alias || name }
      const { tr } = this.fieldsTable.addRow(row)
      if (tr) Object.assign(tr, { fieldType: type })
    }
  }

  clear(): void {
    this.fields = []
    this.fieldsTable.clear()
    this.fillMenu()
  }

  private fillMenu(): void {
    const texts = kestoNls.popupConfig
    const container = this.attached('menuNode')
    const names = new Map<DropMenuItem, string>()
    for (const { name } of this.fields)
      names.set({ key: `field_${name}`, label: escapeHTML(`${name} {${name}}`) }, name)
    const items = names.size ? [...names.keys()] : [{ key: 'none', label: escapeHTML(texts?.['noField']) }]
    this.menu?.destroy()
    this.menu = new DropMenu({ items, box: this.domNode, label: texts?.['addField'] }).placeAt(container)
    this.menu.startup()
    this.menu.on('onMenuClick', (item) => {
      const name = names.get(item)
      if (name !== undefined) this.titleTextBox.value += `\${${name}}`
    })
  }
}

/** The field type is stored on the row's element, so that it moves with the row. */
function typeOf(row: HTMLTableRowElement & { fieldType?: string }): string {
  return row.fieldType ?? ''
}
