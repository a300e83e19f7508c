import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import type { Action, SimpleTableField } from './fields'

/** Names and icons of the row actions. */
const actions: Record<Action, { text: keyof typeof kestoNls.simpleTable; icon: string }> = {
  up: { text: 'moveUp', icon: 'up' },
  down: { text: 'moveDown', icon: 'down' },
  edit: { text: 'edit', icon: 'edit' },
  delete: { text: 'deleteRow', icon: 'delete' },
}

/** A template for all rows. Cloning it is several times faster than creating each row. */
export function createTemplateRow(fields: SimpleTableField[]): HTMLTableRowElement {
  const row = make('tr', 'simple-table-row not-empty')
  row.setAttribute('role', 'row')
  row.tabIndex = -1
  row.append(...fields.map(makeCell))
  // Tells screen reader users which row a button belongs to.
  const nameIndex = fields.findIndex(({ type, hidden }) => type === 'text' && !hidden)
  row.cells[nameIndex]?.setAttribute('role', 'rowheader')
  return row
}

/** The classes that a column's heading and cells have in common. */
export function classesOf(field: SimpleTableField): string {
  return [field.name, field.class, field.hidden && 'hidden-column'].filter(Boolean).join(' ')
}

function makeCell(field: SimpleTableField): HTMLTableCellElement {
  const typeClass = {
    text: field.editable ? 'editable-text-td' : 'normal-text-td',
    radio: 'radio-td',
    checkbox: 'checkbox-td',
    actions: 'actions-td',
    empty: 'empty-text-td',
    extension: 'extension-td',
  }[field.type]
  const cell = make('td', `simple-table-cell ${classesOf(field)} ${typeClass}`)
  cell.setAttribute('role', 'cell')
  if (field.type === 'text')
    cell.append(...(field.editable ? makeEditable(field) : [makeText('normal-text-div')]))
  else if (field.type === 'radio') {
    cell.append(make('input', '', { type: 'radio', ariaLabel: stripHTML(field.title) }))
  } else if (field.type === 'actions') cell.append(makeActions(field.actions ?? []))
  return cell
}

function makeText(className: string): HTMLElement {
  const text = make('div', className)
  // Otherwise, right-to-left pages cut off the beginning of a long name in Latin letters.
  if (isRTL) text.dir = 'auto'
  return text
}

function makeEditable(field: SimpleTableField): HTMLElement[] {
  const text = makeText('editable-div')
  text.tabIndex = 0
  text.role = 'button'
  const input = make('input', 'editable-input kesto-input')
  input.type = 'text'
  input.hidden = true
  input.ariaLabel = stripHTML(field.title)
  return [text, input]
}

function makeActions(names: Action[]): HTMLElement {
  const container = make('div', 'action-item-parent kesto-float-leading')
  for (const name of names) {
    const { text, icon } = actions[name]
    const button = make(
      'button',
      `action-item kesto-float-leading row-${name}-div kesto-icon kesto-icon-${icon}`,
    )
    button.type = 'button'
    button.dataset['action'] = name
    button.title = kestoNls.simpleTable[text]
    container.append(button)
  }
  return container
}
