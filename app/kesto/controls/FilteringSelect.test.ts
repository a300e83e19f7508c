import freshPage from 'kesto/testPage'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import FilteringSelect, { type FilteringSelectOptions } from './FilteringSelect'

const names = ['Altenburg', 'Bad Urach', 'Burgdorf', 'Zürich', 'Hamburg']
const entries = names.map((label, value) => ({ value, label }))
const field = page.getByRole('combobox')
const options = page.getByRole('option')
const listedLabels = () => options.elements().map((option) => option.textContent)

function open(overrides: Partial<FilteringSelectOptions<number>> = {}) {
  const select = new FilteringSelect<number>({ label: 'Town', entries, ...overrides }).placeAt(freshPage())
  const change = vi.fn()
  select.on('change', ({ value }) => change(value))
  return { select, change }
}

test("typing filters the list, with the best matches first, and accents don't matter", async () => {
  const { select, change } = open()
  await field.click()
  expect(listedLabels()).toEqual(names)
  await userEvent.keyboard('bur')
  expect(listedLabels()).toEqual(['Burgdorf', 'Altenburg', 'Hamburg'])
  await expect.element(field).toHaveAttribute('aria-expanded', 'true')
  const active = () => document.getElementById(select.inputNode.getAttribute('aria-activedescendant')!)
  expect(active()!.textContent).toBe('Burgdorf')
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect([select.getValue(), select.inputNode.value]).toEqual([0, 'Altenburg'])
  await userEvent.clear(field)
  await userEvent.keyboard('zuri{Tab}')
  await field.click()
  await options.nth(4).click()
  expect(change.mock.calls.flat()).toEqual([0, 3, 4])
  expect(options.elements()).toEqual([])
})

test('leaving the field selects the best match or restores the selection, and Escape only closes the list', async () => {
  const { select, change } = open({ value: 1 })
  const onEscape = vi.fn()
  document.body.addEventListener('keydown', ({ key }) => key === 'Escape' && onEscape(), { once: true })
  await field.click()
  await userEvent.keyboard('nowhere')
  expect(page.getByText('No matches').elements()).toHaveLength(1)
  await userEvent.keyboard('{Escape}')
  expect([select.inputNode.value, onEscape.mock.calls]).toEqual(['Bad Urach', []])
  for (const text of ['x', ' ']) {
    await userEvent.fill(field, text)
    select.inputNode.blur()
    expect([select.inputNode.value, select.getValue()]).toEqual(['Bad Urach', 1])
  }
  await userEvent.fill(field, 'bur')
  // When the window loses the focus, the field stays the active element.
  select.inputNode.dispatchEvent(new FocusEvent('blur'))
  await userEvent.fill(field, 'zuri')
  select.inputNode.blur()
  expect([select.inputNode.value, select.getValue()]).toEqual(['Zürich', 3])
  await userEvent.clear(field)
  select.inputNode.blur()
  expect(change.mock.calls).toEqual([[3], [undefined]])
})

test('a text that is in the list is selected even if it comes after one that differs only in case or accents', async () => {
  const labels = ['MULLER', 'Muller', 'Müller']
  const { select } = open({ entries: labels.map((label, value) => ({ value, label })) })
  for (const [value, label] of labels.entries()) {
    await userEvent.fill(field, label)
    await userEvent.keyboard('{Tab}')
    expect(select.getValue()).toBe(value)
  }
  await userEvent.fill(field, 'Muller')
  select.inputNode.blur()
  expect(select.getValue()).toBe(1)
})

test('a number is found even if it is typed without thousands separators', async () => {
  const labels = ['900', '1,800', '2,5']
  const { select } = open({ entries: labels.map((label, value) => ({ value, label })) })
  // "25" doesn't find "2,5".
  for (const typed of ['1800', '25']) {
    await userEvent.fill(field, typed)
    await userEvent.keyboard('{Tab}')
    expect(select.getValue()).toBe(1)
  }
})

test("a value that isn't in the list is shown, but is valid only with `keepsUnlisted`", async () => {
  const { select } = open({ value: 77 })
  expect([select.inputNode.value, select.isValid()]).toEqual(['77', false])
  select.reportValidity()
  await expect.element(page.getByRole('alert')).toHaveTextContent('“77” is no longer in the list.')
  select.entries = [...entries, { value: 77, label: 'Ulm' }]
  expect([select.inputNode.value, select.isValid(), select.getValue()]).toEqual(['Ulm', true, 77])
  expect(open({ value: 77, keepsUnlisted: true }).select.validate()).toBe(true)
})

test('a value with a line break can be selected from the list or by typing', async () => {
  const { select, change } = open({ entries: [...entries, { value: 9, label: 'Key at\nthe inn' }] })
  await field.click()
  await options.nth(5).click()
  expect([select.getValue(), select.validate(), select.inputNode.value]).toEqual([
    9,
    true,
    'Key at ↵ the inn',
  ])
  select.setValue(1)
  await userEvent.fill(field, 'key at ↵ the inn')
  select.inputNode.blur()
  expect([select.isValid(), change.mock.calls]).toEqual([true, [[9], [9]]])
})

test('if the entries fail to load, the user can try again, and text typed during loading is matched afterwards', async () => {
  const { select } = open({ entries: [], value: 3, keepsUnlisted: true })
  const request = vi.fn().mockRejectedValueOnce(new Error('Out of order.')).mockResolvedValue(entries)
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  await select.loadEntries(request)
  await expect.element(page.getByText('Out of order.')).toBeVisible()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(field).toHaveValue('Zürich')
  await userEvent.fill(field, 'bur')
  const loading = select.loadEntries(request)
  select.inputNode.blur()
  expect(select.isValid()).toBe(false)
  await loading
  expect(select.getValue()).toBe(2)
})

test('a list of ten thousand entries renders only those in view, and opens at the selected one', async () => {
  const parcels = Array.from({ length: 10_000 }, (_, value) => ({ value, label: `Parcel ${value}` }))
  const { select } = open({ entries: parcels, value: 9000 })
  await field.click()
  expect(options.elements().length).toBeLessThan(30)
  await expect.element(page.getByRole('option', { name: 'Parcel 9000' })).toBeVisible()
  await userEvent.keyboard('{PageDown}{Enter}')
  expect(select.getValue()).toBe(9008)
})
