import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage from '../testPage'
import SimpleTable, { type SimpleTableField } from './SimpleTable'

let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
})

const name: SimpleTableField = { name: 'name', title: 'Name', type: 'text', editable: true, unique: true }
const show: SimpleTableField = { name: 'show', title: 'Show', type: 'checkbox' }
const actions: SimpleTableField = {
  name: 'whatever',
  type: 'actions',
  actions: ['up', 'down', 'edit', 'delete'],
}

function makeTable(fields: SimpleTableField[], data: Record<string, unknown>[] = []) {
  const table = new SimpleTable({ fields }).placeAt(layout)
  table.startup()
  for (const record of data) table.addRow(record)
  return table
}

const toRows = (text: string) => [...text].map((letter) => ({ name: letter }))
const getOrder = (table: SimpleTable) =>
  table
    .getData()
    .map((data) => data['name'])
    .join('')
const find = (row: Element, selector: string) => row.querySelector<HTMLElement>(selector)!

test('cells return the values that they were given, and show HTML as text', () => {
  const fields: SimpleTableField[] = [
    name,
    show,
    { name: 'main', type: 'radio' },
    { name: 'rest', type: 'empty' },
    {
      name: 'size',
      type: 'extension',
      create: (cell) => cell.append(document.createElement('input')),
      setValue: (cell, value) => (cell.querySelector('input')!.value = String(value)),
      getValue: (cell, field) => `${field.name} ${cell.querySelector('input')!.value}`,
    },
    { name: 'key', type: 'text', hidden: true },
    actions,
  ]
  const data = { name: '<b>A & B</b>', show: true, main: true, size: 3, key: 'k' }
  const table = makeTable(fields, [data, { ...data, name: 'C', show: null, main: false }])
  const expected = { name: '<b>A & B</b>', show: true, main: true, rest: null, size: 'size 3', key: 'k' }
  expect(table.getData()).toEqual([expected, { ...expected, name: 'C', show: null, main: false }])

  const row = table.getRows()[1]!
  expect(table.editRow(row, { show: false, main: true })).toMatchObject({ success: true, tr: row })
  expect(table.getData()).toEqual([
    { ...expected, main: false },
    { ...expected, name: 'C', show: false },
  ])
  expect(find(row, '.empty-text-td').className).toContain('rest')
})

test("a duplicate of a unique text is rejected, and row numbers aren't reused", () => {
  const table = makeTable([name], toRows('ab'))
  expect(table.addRow({ name: 'a' })).toEqual({
    success: false,
    tr: null,
    errorCode: SimpleTable.REPEATING_ERROR,
    errorMessage: 'repeating data',
    repeatFields: [name],
  })
  const [first, second] = table.getRows()
  expect(table.editRow(second!, { name: 'a' }).success).toBe(false)
  expect(table.editRow(second!, { name: 'b' }).success).toBe(true)
  table.deleteRow(first!)
  expect(table.addRow({ name: 'a' }).tr!.getAttribute('rowId')).toBe('row4')
  expect(table.editRow(first!, { name: 'x' })).toMatchObject({ success: false, errorCode: null })
  table.clear()
  expect(table.addRow({ name: 'a' }).success).toBe(true)
  expect(makeTable([]).addRow({ name: 'a' })).toMatchObject({ success: false, errorCode: null })
})

test("a row can be inserted anywhere, and the first and last row can't move any further", async () => {
  const table = makeTable([name, actions], toRows('ab'))
  const { tr } = table.addRow({ name: 'c' }, 0)
  table.addRow({ name: 'd' }, 3)
  expect(getOrder(table)).toBe('cabd')
  const rowStates = () =>
    table
      .getRows()
      .map((row) => [
        row.classList.contains('odd'),
        ...['up', 'down'].map((direction) =>
          find(row, `.row-${direction}-div`).classList.contains('kesto-state-disabled'),
        ),
      ])
  const expected = [
    [true, true, false],
    [false, false, false],
    [true, false, false],
    [false, false, true],
  ]
  await Promise.resolve()
  expect(rowStates()).toEqual(expected)
  find(tr!, '.row-down-div').click()
  expect(rowStates()).toEqual(expected)
})

test('screen readers identify a row by its first visible text', () => {
  const table = makeTable(
    [{ name: 'key', title: 'Key', type: 'text', hidden: true }, name, actions],
    toRows('ab'),
  )
  const names = table.getRows().map((row) => find(row, '[role=rowheader]').textContent)
  expect(names).toEqual(['a', 'b'])
})

test('action buttons move, edit, and delete rows without selecting them', () => {
  const table = makeTable([name, actions], toRows('abc'))
  const events: string[] = []
  for (const type of ['row-up', 'row-down', 'row-delete', 'actions-edit', 'row-click', 'row-select'] as const)
    table.on(type, (row) => events.push(`${type} ${table.getRowData(row)!['name']}`))
  const clickAction = (letter: string, action: string) => {
    const row = table.getRows().find((row) => table.getRowData(row)!['name'] === letter)!
    Object.assign(row, { own: letter })
    find(row, `.row-${action}-div`).click()
    return getOrder(table)
  }
  expect(clickAction('a', 'up')).toBe('abc')
  expect(clickAction('c', 'down')).toBe('abc')
  expect(clickAction('a', 'down')).toBe('bac')
  expect(clickAction('c', 'up')).toBe('bca')
  // A row is edited in a dialog, which gets the focus.
  const field = document.body.appendChild(document.createElement('input'))
  table.on('actions-edit', () => field.focus())
  expect(clickAction('c', 'edit')).toBe('bca')
  expect(document.activeElement).toBe(field)
  table.onBeforeRowDelete = (row) => table.getRowData(row)!['name'] !== 'c'
  expect(clickAction('c', 'delete')).toBe('bca')
  expect(clickAction('b', 'delete')).toBe('ca')
  // The second click of a double click has no effect.
  find(table.getRows()[1]!, '.row-delete-div').dispatchEvent(
    new MouseEvent('click', { detail: 2, bubbles: true }),
  )
  expect(events).toEqual(['row-down a', 'row-up c', 'actions-edit c', 'row-delete b'])
  expect(table.getRows()).toMatchObject([{ own: 'c' }, { own: 'a' }])
})

test('rows can be selected with the mouse and the arrow keys', async () => {
  const table = makeTable([name], toRows('abc'))
  const events: string[] = []
  for (const type of ['row-click', 'row-select'] as const)
    table.on(type, (row) => events.push(`${type} ${table.getRowData(row)!['name']}`))
  await userEvent.click(table.getRows()[1]!)
  table.getRows()[1]!.focus()
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  expect(events).toEqual(['row-select b', 'row-click b', 'row-select c', 'row-click c'])
  expect(layout.querySelectorAll('.kesto-state-active')).toHaveLength(1)
  expect(table.selectedRow).toBe(table.getRows()[2])
})

test('a text can be edited in place, and an empty or duplicate one restores the previous text', async () => {
  const table = makeTable([name], toRows('ab'))
  const row = table.getRows()[0]!
  const edit = async (keys: string) => {
    await userEvent.dblClick(find(row, '.editable-div'))
    await userEvent.keyboard(keys)
    return table.getRowData(row)!['name']
  }
  expect(await edit(' new {Enter}')).toBe('new')
  expect(table.selectedRow).toBe(row)
  expect(await edit('b{Enter}')).toBe('new')
  expect(await edit('{Backspace}{Enter}')).toBe('new')
  expect(await edit('other{Escape}')).toBe('new')
  // With only the keyboard. The text has the focus again.
  await userEvent.keyboard('{Enter}a{Enter}')
  expect(getOrder(table)).toBe('ab')
  expect(find(row, '.editable-input').hidden).toBe(true)
})

test('only one radio button can be selected in a column or, if configured, in a row', () => {
  const radio = (name: string, kind?: string): SimpleTableField => ({ name, type: 'radio', radio: kind })
  const selectSecond = (kind?: string) => {
    const table = makeTable([radio('x', kind), radio('y', kind)], [{ x: true }, { y: true }])
    find(table.getRows()[1]!, '.x input').click()
    return table.getData()
  }
  const [on, off] = [true, false]
  expect(selectSecond()).toEqual([
    { x: off, y: off },
    { x: on, y: on },
  ])
  expect(selectSecond('row')).toEqual([
    { x: on, y: off },
    { x: on, y: off },
  ])
})

test("the check box in a column's heading and those in its cells update each other", async () => {
  const onChange = vi.fn()
  const data = [{ show: true }, { show: false }, { show: null }]
  const table = makeTable([{ ...show, onChange }], data)
  const headerBox = find(table.domNode, 'th .checkbox')
  const values = () => table.getData().map((record) => record['show'])
  const isChecked = (checked: boolean) => () => expect(headerBox.ariaChecked).toBe(String(checked))

  headerBox.click()
  expect(values()).toEqual([true, true, null])
  await vi.waitFor(isChecked(true))
  await vi.waitFor(() => expect(onChange).toHaveBeenCalledTimes(2))
  const [row, box] = onChange.mock.calls[0]!
  expect([row, box.getValue()]).toEqual([table.getRows()[0], true])

  find(table.getRows()[1]!, '.checkbox').click()
  await vi.waitFor(isChecked(false))
  table.editRow(table.getRows()[1]!, { show: null })
  await vi.waitFor(isChecked(true))
  expect(values()).toEqual([true, null, null])
})

test('rows can be moved, added, and deleted anywhere among hundreds of rows', () => {
  const table = makeTable([name, actions])
  for (let i = 0; i < 230; i++) table.addRow({ name: String(i) }, null, i % 2 === 0)
  table.updateUI()
  const rows = table.getRows()
  find(rows[50]!, '.row-up-div').click()
  find(rows[149]!, '.row-down-div').click()
  table.addRow({ name: 'x' }, 100)
  for (const row of rows.slice(1, 50)) table.deleteRow(row)
  const values = table.getData().map((data) => data['name'])
  expect(values.slice(0, 3)).toEqual(['0', '50', '51'])
  expect(values[51]).toBe('x')
  expect(values.slice(101, 103)).toEqual(['150', '149'])
  expect(values).toHaveLength(182)
  const stripes = table.getRows().map((row) => row.classList.contains('odd'))
  expect(stripes).toEqual(stripes.map((_, i) => i % 2 === 0))
})
