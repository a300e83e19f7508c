import make from 'toolkit/make'
import openModal from 'toolkit/openModal'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import freshPage from '../testPage'
import AppStatePopup from './AppStatePopup'
import LoadingIndicator from './LoadingIndicator'
import LoadingShelter from './LoadingShelter'

let layout: HTMLElement

beforeEach(() => {
  layout = freshPage()
  // Another test may have left the mouse here, so ignore it.
  layout.style.pointerEvents = 'none'
})

afterEach(() => {
  vi.useRealTimers()
  appInfo.isRunInMobile = false
})

test('the loading indicator and shelter cover their parent, and can be shown and hidden', () => {
  const indicator = new LoadingIndicator({ hidden: 'true' as never }).placeAt(layout)
  expect(indicator.domNode.getBoundingClientRect()).toMatchObject({ width: 1000, height: 700 })
  indicator.hide()
  expect(indicator.domNode.offsetHeight).toBe(0)

  const shelter = new LoadingShelter({ showLoading: false }).placeAt(layout)
  expect(shelter.domNode.textContent.trim()).toBe('Loading')
  shelter.show('Another text')
  expect(shelter.domNode.textContent.trim()).toBe('Loading')
  shelter.hide()
  expect(shelter.domNode.offsetHeight).toBe(0)
  shelter.show('Another text')
  expect(shelter.domNode.textContent.trim()).toBe('Another text')
})

const nls = { title: 'Restore', restoreMap: 'Go back' }

function makePrompt() {
  const prompt = new AppStatePopup({ nls }).placeAt(layout)
  prompt.startup()
  const find = (name: string) => prompt.domNode.querySelector<HTMLElement>(`.appstate-${name}`)!
  return { prompt, find, isShown: () => prompt.domNode.offsetHeight > 0 }
}

test.each([false, true])(
  'the prompt slides in, stays while the pointer is over it, and then disappears (phone: %s)',
  async (isPhone) => {
    appInfo.isRunInMobile = isPhone
    vi.useFakeTimers()
    const { prompt, find, isShown } = makePrompt()
    prompt.show()
    find('close').click()
    await vi.advanceTimersByTimeAsync(1100)
    expect([prompt.currentState, isShown()]).toEqual([1, true])
    const { top, bottom } = prompt.domNode.getBoundingClientRect()
    if (isPhone) expect(top).toBe(10)
    else expect(bottom).toBe(innerHeight - 24)

    prompt.domNode.dispatchEvent(new PointerEvent('pointerenter'))
    await vi.advanceTimersByTimeAsync(20_000)
    expect(isShown()).toBe(true)
    prompt.domNode.dispatchEvent(new PointerEvent('pointerleave'))
    await vi.advanceTimersByTimeAsync(9900)
    expect(isShown()).toBe(true)
    await vi.advanceTimersByTimeAsync(1200)
    expect([prompt.currentState, isShown()]).toEqual([0, false])
  },
)

test('the prompt stays until dialogs above it have closed', async () => {
  vi.useFakeTimers()
  const { prompt, isShown } = makePrompt()
  const greeting = openModal(layout.appendChild(make('dialog')), vi.fn(), 'greeting')
  prompt.show()
  await vi.advanceTimersByTimeAsync(25_000)
  expect(isShown()).toBe(true)
  greeting.remove()
  await vi.advanceTimersByTimeAsync(12_000)
  expect(isShown()).toBe(false)
})

test('accepting the offer fires one event and hides the prompt', async () => {
  vi.useFakeTimers()
  const { prompt, find, isShown } = makePrompt()
  const onApply = vi.fn()
  prompt.on('applyAppState', onApply)
  prompt.show()
  await vi.advanceTimersByTimeAsync(1100)
  find('tips').click()
  await vi.advanceTimersByTimeAsync(1100)
  expect(onApply).toHaveBeenCalledOnce()
  expect(isShown()).toBe(false)
})
