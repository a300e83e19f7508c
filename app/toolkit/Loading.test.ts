import { expect, it, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import Control from './Control'

class List extends Control {
  shown: string[] = []

  fill(request: (signal: AbortSignal) => Promise<string>): Promise<void> {
    return this.load(request, (text) => this.shown.push(text))
  }
}

const make = () => new List().placeAt(document.body)
const resolveLater = (text: string, time: number) => () =>
  new Promise<string>((resolve) => setTimeout(() => resolve(text), time))

it('shows the result of the last request, whichever response arrives first', async () => {
  const list = make()
  await Promise.all([
    list.fill(resolveLater('old', 60)),
    list.fill(resolveLater('new', 10)),
    resolveLater('', 80)(),
  ])
  expect(list.shown).toEqual(['new'])
  const waiting = list.fill(resolveLater('too late', 10))
  list.destroy()
  await waiting
  expect(list.shown).toEqual(['new'])
})

it('shows that it is loading, then the error, and tries again when the user asks', async () => {
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  const list = make()
  let count = 0
  const request = async () => {
    await resolveLater('', 300)()
    if (!count++) throw new Error('The service is asleep.')
    return 'awake'
  }
  const first = list.fill(request)
  await vi.waitFor(() => expect(list.domNode.querySelector('[role=status]')?.textContent).toBe('Loading'))
  await first
  const notice = list.domNode.querySelector('[role=alert]')!
  expect(notice.textContent).toContain('The service is asleep.')
  const button = notice.querySelector('button')!
  button.focus()
  button.click()
  await vi.waitFor(() => expect(list.shown).toEqual(['awake']))
  expect(list.domNode.childElementCount).toBe(0)
  expect(document.activeElement).toBe(list.domNode)
  list.destroy()
  consoleError.mockRestore()
})

it('blocks keyboard input while loading, and allows it again afterwards', async () => {
  const list = make()
  const field = document.createElement('input')
  list.domNode.append(field)
  field.focus()
  let resolveRequest = (_: string) => {}
  const pending = list.fill(() => new Promise((resolve) => (resolveRequest = resolve)))
  await vi.waitFor(() => expect(list.domNode.querySelector('[role=status]')).toBeTruthy())
  await userEvent.keyboard('lost')
  await userEvent.tab()
  expect(field.value).toBe('')
  expect(document.activeElement).not.toBe(field)
  resolveRequest('')
  await pending
  field.focus()
  await userEvent.keyboard('kept')
  expect(field.value).toBe('kept')
  list.destroy()
})

it('aborts the request when the control is destroyed', async () => {
  const list = make()
  let signal: AbortSignal | undefined
  void list.fill((requestSignal) => {
    signal = requestSignal
    return new Promise(() => {})
  })
  expect(signal!.aborted).toBe(false)
  list.destroy()
  expect(signal!.aborted).toBe(true)
})

it('logs technical errors to the console, and shows a general message', async () => {
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  const list = make()
  await list.fill(() => Promise.reject(new TypeError('Failed to fetch dynamically imported module: /a.js')))
  expect(list.domNode.querySelector('[role=alert] p')!.textContent).toBe('This could not be loaded.')
  expect(consoleError).toHaveBeenCalledOnce()
  consoleError.mockRestore()
  list.destroy()
})
