import { expect, it, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { after } from './aspect'
import Control, { controlOf } from './Control'

class Field extends Control<{ 'value-change': { value: string } }> {
  onValueChange = this.hook<[value: string]>('value-change', 'value')
  label = this.attached('label')

  constructor(texts: object, node?: HTMLElement) {
    const template = `
      <label title="\${tip}"><b data-attach-point="label">\${nls.name}</b>
        <span data-attach-point="containerNode,rest">\${missing.key}</span></label>`
    super({ template, texts, baseClass: 'field wide' }, node)
  }
}

it('replaces an element, and fills its template with text, never markup', () => {
  const target = Object.assign(document.createElement('div'), { id: 'place', className: 'given' })
  target.style.width = '50px'
  document.body.append(target)
  const field = new Field({ tip: `"><img onerror='x'>`, nls: { name: '<i>A & B</i>' } }, target)
  expect(field.label.textContent).toBe('<i>A & B</i>')
  expect(field.domNode.title).toBe(`"><img onerror='x'>`)
  expect(field.containerNode.textContent).toBe('')
  expect(document.getElementById('place')).toBe(field.domNode)
  expect([...field.domNode.classList].sort()).toEqual(['field', 'given', 'wide'])
  expect(field.domNode.style.width).toBe('50px')
  expect(controlOf(field.domNode)).toBe(field)
  field.destroy()
  expect(document.getElementById('place')).toBeNull()
})

it('cleans up everything that it owns once, even if one part fails', () => {
  const consoleError = vi.spyOn(console, 'error').mockImplementation(() => {})
  const field = new Field({})
  const removed: string[] = []
  const controller = field.own(new AbortController())
  field.own({ remove: () => removed.push('first') })
  field.own({
    remove() {
      throw new Error('stuck')
    },
  })
  field.own({ destroy: () => removed.push('last') })
  field.destroy()
  field.destroy()
  expect(removed).toEqual(['last', 'first'])
  expect(controller.signal.aborted).toBe(true)
  expect(consoleError).toHaveBeenCalledOnce()
  field.own({ remove: () => removed.push('late') })
  expect(removed).toContain('late')
  consoleError.mockRestore()
})

it('a hook fires its event, and functions attached to it can be removed', () => {
  const field = new Field({})
  const events: unknown[] = []
  field.on('value-change', (event) => events.push(event))
  const handle = after(field, 'onValueChange', (value) => events.push(value))
  field.onValueChange('a')
  handle.remove()
  field.onValueChange('b')
  expect(events).toEqual([{ value: 'a' }, 'a', { value: 'b' }])
})

it('keeps no references to destroyed children, filled containers, or removed listeners', async () => {
  class Page extends Field {
    async fill() {
      const container = document.createElement('div')
      await this.load(
        () => 'text',
        (text) => container.append(text),
        container,
      )
      return new WeakRef(container)
    }
    listenToButton() {
      const button = document.createElement('button')
      this.listen(button, 'click', () => undefined).remove()
      return new WeakRef(button)
    }
  }
  const page = new Page({})
  const destroyedChild = () => {
    const field = page.own(new Field({}))
    field.destroy()
    return new WeakRef(field.domNode)
  }
  const references = [destroyedChild(), await page.fill(), page.listenToButton()]
  const session = cdp() as unknown as { send(method: string): Promise<unknown> }
  await expect
    .poll(async () => {
      await session.send('HeapProfiler.collectGarbage')
      return references.map((element) => element.deref()?.outerHTML)
    })
    .toEqual([undefined, undefined, undefined])
  page.destroy()
})
