import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage from '../testPage'
import RecordList from './RecordList'

const towns = ['Aarau', 'Basel', 'Bern', 'Biel', 'Chur'].map((name) => ({ name }))

function open(options = {}) {
  const list = new RecordList({ label: 'Towns', renderEntry: ({ name }) => name, entries: towns, ...options })
  list.placeAt(freshPage())
  const [onSelect, onOpen] = [vi.fn(), vi.fn()]
  list.on('select', (selected) => onSelect(selected.map(({ name }) => name).join(' ')))
  list.on('open', ({ name }) => onOpen(name))
  return { list, onSelect, onOpen, names: () => list.selected.map(({ name }) => name) }
}

test('arrow keys select entries, typing letters finds names, and Enter opens an entry', async () => {
  const { onSelect, onOpen, list } = open()
  await userEvent.tab()
  await userEvent.keyboard('{ArrowDown}{End}{ArrowDown}{Home}be{Enter}')
  expect(onSelect.mock.calls.flat()).toEqual(['Basel', 'Chur', 'Chur', 'Aarau', 'Basel', 'Bern'])
  expect(onOpen.mock.calls).toEqual([['Bern']])
  expect(document.activeElement!.ariaSelected).toBe('true')
  expect(list.domNode.querySelectorAll('[tabindex="0"]')).toHaveLength(1)
  await userEvent.dblClick(list.domNode.querySelector('.row')!)
  expect(onOpen).toHaveBeenLastCalledWith('Aarau')
})

test('clicks select several entries, Shift selects a range, and Ctrl+A selects all', async () => {
  const { list, names, onSelect } = open({ multiple: true })
  const rows = [...list.domNode.querySelectorAll<HTMLElement>('.row')]
  await userEvent.click(rows[1]!)
  await userEvent.click(rows[3]!)
  await userEvent.click(rows[1]!)
  expect(names()).toEqual(['Biel'])
  await userEvent.keyboard('{Shift>}{ArrowDown}{ArrowDown}{/Shift}')
  expect(names()).toEqual(['Basel', 'Bern', 'Biel'])
  await userEvent.keyboard('{ArrowDown} ')
  expect(names()).toEqual(['Basel', 'Bern', 'Biel', 'Chur'])
  await userEvent.keyboard('{Control>}a{/Control}')
  expect(onSelect).toHaveBeenLastCalledWith('Aarau Basel Bern Biel Chur')
})

test('the selection survives new entries, and an empty list shows a message', () => {
  const { list, names, onSelect } = open({ empty: 'Nothing found.' })
  list.selected = [towns[2]!]
  list.entries = towns.slice(1)
  expect(names()).toEqual(['Bern'])
  list.entries = []
  expect([list.domNode.textContent, names()]).toEqual(['Nothing found.', []])
  expect(onSelect).not.toHaveBeenCalled()
})

test('all of ten thousand rows can be scrolled to, but only those in view are rendered', () => {
  const entries = Array.from({ length: 10_000 }, (_, index) => ({ name: `Place ${index}` }))
  const { list } = open({ entries, style: 'height: 300px' })
  expect(list.domNode.scrollHeight).toBeGreaterThan(100_000)
  const distantSection = list.domNode.querySelectorAll('.section')[100]!
  expect(distantSection.firstElementChild!.checkVisibility({ contentVisibilityAuto: true })).toBe(false)
  list.reveal(entries[5000]!)
  expect(list.domNode.scrollTop).toBeGreaterThan(10_000)
})
