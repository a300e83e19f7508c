import type { Markup } from 'toolkit/template'
import trackRequests from 'toolkit/trackRequests.fixture'
import { beforeEach, expect, inject, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import freshPage from '../testPage'
import CheckBox from './CheckBox'
import RadioBtn from './RadioBtn'
import Search from './Search'
import ServiceURLInput from './ServiceURLInput'
import URLInput from './URLInput'

let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
})

test('a check box changes by mouse, label, and keyboard, but not while it is disabled', async () => {
  const onChange = vi.fn()
  const onStatus = vi.fn()
  const box = new CheckBox({ text: 'Roads', onChange }).placeAt(layout)
  box.on('status-change', onStatus)
  await userEvent.click(box.boxNode)
  await userEvent.click(box.labelNode!)
  box.boxNode.focus()
  await userEvent.keyboard(' ')
  expect(onChange.mock.calls).toEqual([[true], [false], [true]])

  box.check()
  expect(onChange).toHaveBeenCalledTimes(4)
  box.uncheck(true)
  box.setStatus(false)
  box.setStatus(0)
  box.setValue(true)
  box.labelNode!.click()
  expect(onStatus.mock.calls).toEqual([[false]])
  expect([box.getValue(), onChange.mock.calls.length]).toEqual([false, 4])
})

test("a label shows HTML, but its scripts don't run", () => {
  const box = new CheckBox({ label: '<b>Roads</b><img src=x onerror="1">' as Markup })
  expect(box.labelNode!.querySelectorAll('b, img')).toHaveLength(2)
  expect(box.labelNode!.querySelector('[onerror]')).toBeNull()
})

test('only one radio button of the same group and class can be selected', async () => {
  const add = (options = {}) => new RadioBtn({ group: 'g', ...options }).placeAt(layout)
  const [a, b, other] = [add(), add(), add({ class: 'other', checked: true })]
  const ungrouped = add({ group: null, checked: true })
  const state = () => [a, b, other, ungrouped].map(({ checked }) => checked)
  const onStateChange = vi.spyOn(a!, 'onStateChange')
  await userEvent.click(a.domNode)
  expect(state()).toEqual([true, false, true, true])
  await userEvent.keyboard('{ArrowDown}')
  expect(state()).toEqual([false, true, true, true])
  expect(onStateChange).toHaveBeenCalledTimes(2)
  a.check(false)
  expect(state()).toEqual([true, true, true, true])
  a.uncheck()
  expect(state()).toEqual([false, false, true, true])
  const detached = new RadioBtn({ group: 'g', value: 'later' })
  b.check()
  detached.check()
  expect([detached.value, state()]).toEqual(['later', [false, false, true, true]])
})

test("the search box passes on the trimmed text, and the page doesn't get its key presses", async () => {
  const onSearch = vi.fn()
  const onKey = vi.fn()
  layout.addEventListener('keydown', onKey)
  const search = new Search({ onSearch }).placeAt(layout)
  await userEvent.type(search.inputNode, ' oak {Enter}')
  expect(onSearch.mock.calls).toEqual([['oak']])
  expect(onKey).not.toHaveBeenCalled()
  await userEvent.click(search.domNode.querySelector('button')!)
  expect(onSearch).toHaveBeenCalledTimes(2)

  const onLiveSearch = vi.fn()
  await userEvent.type(
    new Search({ onSearch: onLiveSearch, searchWhenInput: true }).placeAt(layout).inputNode,
    'a{Enter}',
  )
  expect(onLiveSearch.mock.calls).toEqual([['a'], ['a'], ['a']])
})

const anyUrl = { rest: false }
const strict = { rest: false, allowNamed: false, allowLocal: false }

test.each([
  ['', {}, false],
  ['12345', {}, false],
  ['-x/rest/services', {}, false],
  ['server/REST/services/Roads', {}, true],
  [' https://www.example.com/a/rest/services ', {}, true],
  ['https://www.example.com/a', {}, false],
  ['abc', anyUrl, true],
  ['abc', strict, false],
  ['localhost:8080', strict, false],
  ['localhost:8080', { ...strict, allowLocal: true }, true],
  ['https://example.com', strict, true],
  ['192.168.0.1/x', strict, true],
  ['fe80:0:0:0:0:0:0:1', strict, true],
  ['example.', strict, false],
])('the URL "%s" with %o is valid: %s', (value, options, isValid) => {
  const input = new URLInput(options)
  input.value = value
  expect(input.isValid()).toBe(isValid)
  expect(input.inputNode.ariaInvalid).toBe(String(!isValid))
})

test('the service at a URL is checked, and only the response for the last URL counts', async () => {
  const services = `${inject('services')}`
  const input = new ServiceURLInput().placeAt(layout)
  const onError = vi.fn()
  const onFetch = vi.fn(({ data }) => data.layers)
  input.setProcessFunction(onFetch, onError)
  expect(input.getStatus()).toBeNull()

  const awaitResponses = trackRequests()
  input.value = `${services}/switch/late:800/server/rest/services/World/MapServer`
  expect(input.getStatus()).toBe('validating')
  const url = `${services}/server/rest/services/World/MapServer`
  input.value = url
  await vi.waitFor(() => expect(input.getStatus()).toBe('valid'))
  await awaitResponses()
  expect(onFetch.mock.calls.map(([response]) => response.url)).toEqual([url])

  // Not a map service, no service at all, and no URL.
  for (const value of [
    `${services}/server/rest/info`,
    `${services}/server/rest/services/Nothing/MapServer`,
    '',
  ]) {
    input.value = value
    await vi.waitFor(() => expect(input.getStatus()).toBe('invalid'))
  }
  expect(onError).toHaveBeenCalledTimes(3)
  expect(input.domNode.className).toContain('kesto-serviceurl-input-invalid')

  // A pasted URL is checked before the user leaves the field.
  input.inputNode.value = url
  input.inputNode.dispatchEvent(new InputEvent('input', { inputType: 'insertFromPaste' }))
  expect(input.getStatus()).toBe('validating')
  await vi.waitFor(() => expect(input.getStatus()).toBe('valid'))
  input.value = ''

  // The service is temporarily unavailable.
  onFetch.mockReturnValueOnce(false)
  input.value = url
  await vi.waitFor(() => expect(input.getStatus()).toBe('invalid'))
  expect(input.reportValidity()).toBe(false)
  await vi.waitFor(() => expect([input.getStatus(), input.reportValidity()]).toEqual(['valid', true]))
})
