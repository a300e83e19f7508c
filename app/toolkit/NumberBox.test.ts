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
  const onChange = vi.fn()
  box.on('change', () => onChange(box.getValue()))
  return {
    box,
    input: box.inputNode,
    onChange,
    message: () => box.domNode.querySelector('.message')!.textContent,
  }
}

test("text that isn't a valid number shows a message and has no value", async () => {
  const { box, input, message } = show({ value: 3, min: 0, max: 10 })
  await userEvent.fill(input, 'ten')
  expect([message(), box.isValid(), box.getValue()]).toEqual(['Enter a number.', false, undefined])
  await userEvent.fill(input, '10,5')
  await userEvent.tab()
  expect([message(), box.isValid(), input.value]).toEqual(['Enter a number.', false, '10.5'])
  await userEvent.fill(input, '')
  expect([message(), box.isValid(), box.getValue()]).toEqual(['', true, undefined])
})

test('an ambiguous number shows how it was understood', async () => {
  locale.current = 'de'
  const { box, input, message } = show({})
  await userEvent.fill(input, '1,234')
  expect([message(), box.getValue()]).toEqual(['= 1,2340', 1.234])
  await userEvent.fill(input, '1.234')
  expect([message(), box.getValue()]).toEqual(['= 1234', 1234])
  await userEvent.keyboard('5')
  expect(message()).toBe('')
  // A number that code has set needs no explanation.
  box.setValue(1.234)
  expect([message(), input.value]).toEqual(['', '1,234'])
})

test.for([{ min: 1, step: 1 }, { min: 100 }])(
  'an ambiguous number is read in the way that fits the limits: %j',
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

test('arrow keys change the number by one step, within the limits', async () => {
  const { input, onChange } = show({ value: 0.1, step: 0.1, min: 0, max: 0.4 })
  input.focus()
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowUp}{ArrowUp}{ArrowDown}')
  expect(onChange.mock.calls.flat()).toEqual([0.2, 0.3, 0.4, 0.3])
  expect(input.value).toBe('0.3')
})

test('with `autoCorrect`, invalid input becomes the nearest number or the last one, and the box shows it', async () => {
  const { box, input, message } = show({ value: 12.3456, places: 2, min: 4, max: 200, autoCorrect: true })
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
] as const)('phones show a keyboard that fits %j', ([options, keys]) => {
  expect(show(options).input.inputMode).toBe(keys)
})
