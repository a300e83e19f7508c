import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { locale } from './i18n'
import NumberBox, { type NumberBoxOptions } from './NumberBox'

beforeEach(() => document.body.replaceChildren())
afterEach(() => {
  locale.current = 'en'
})

function show(options: NumberBoxOptions) {
  const box = new NumberBox({ invalidMessage: 'Enter a number.', ...options }).placeAt(document.body)
  const told = vi.fn()
  box.on('change', () => told(box.getValue()))
  return {
    box,
    input: box.inputNode,
    told,
    message: () => box.domNode.querySelector('.message')!.textContent,
  }
}

test('what is no number is refused with a word, and is no value', async () => {
  const { box, input, message } = show({ value: 3, min: 0, max: 10 })
  await userEvent.fill(input, 'ten')
  expect([message(), box.isValid(), box.getValue()]).toEqual(['Enter a number.', false, undefined])
  await userEvent.fill(input, '10,5')
  await userEvent.tab()
  expect([message(), box.isValid(), input.value]).toEqual(['Enter a number.', false, '10.5'])
  await userEvent.fill(input, '')
  expect([message(), box.isValid(), box.getValue()]).toEqual(['', true, undefined])
})

test('how it was understood shows while it can be taken for another number', async () => {
  locale.current = 'de'
  const { box, input, message } = show({})
  await userEvent.fill(input, '1,234')
  expect([message(), box.getValue()]).toEqual(['= 1,2340', 1.234])
  await userEvent.fill(input, '1.234')
  expect([message(), box.getValue()]).toEqual(['= 1234', 1234])
  await userEvent.keyboard('5')
  expect(message()).toBe('')
  // What the page itself has written needs no word.
  box.setValue(1.234)
  expect([message(), input.value]).toEqual(['', '1,234'])
})

test.for([{ min: 1, step: 1 }, { min: 100 }])(
  'of two readings, the one that makes sense counts: %j',
  async (limits) => {
    const { box, input, message } = show(limits)
    for (const text of ['25.000', '25,000']) {
      await userEvent.fill(input, text)
      expect([message(), box.getValue()]).toEqual(['= 25000', 25000])
    }
    await userEvent.fill(input, '2.5')
    await userEvent.tab()
    expect([message(), box.isValid()]).toEqual(['Enter a number.', false])
  },
)

test('arrow keys go on by a step, to the limits', async () => {
  const { input, told } = show({ value: 0.1, step: 0.1, min: 0, max: 0.4 })
  input.focus()
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowUp}{ArrowUp}{ArrowDown}')
  expect(told.mock.calls.flat()).toEqual([0.2, 0.3, 0.4, 0.3])
  expect(input.value).toBe('0.3')
})

test('a box that yields takes the nearest number, or the last one, and says so', async () => {
  const { box, input, message } = show({ value: 12.3456, places: 2, min: 4, max: 200, yields: true })
  expect([input.value, box.getValue()]).toEqual(['12.35', 12.3456])
  await userEvent.fill(input, '300')
  expect([message(), box.getValue()]).toEqual(['= 200', 200])
  await userEvent.fill(input, '50')
  await userEvent.fill(input, '')
  expect(box.getValue()).toBe(50)
  await userEvent.tab()
  expect(input.value).toBe('50')
})

test.for([
  [{ min: 0, step: 1 }, 'numeric'],
  [{ min: 0 }, 'decimal'],
  [{}, 'numeric'],
] as const)('phones show the keys for %j', ([options, keys]) => {
  expect(show(options).input.inputMode).toBe(keys)
})
