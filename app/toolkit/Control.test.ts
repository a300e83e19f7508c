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
  const place = Object.assign(document.createElement('div'), { id: 'place', className: 'given' })
  place.style.width = '50px'
  document.body.append(place)
  const field = new Field({ tip: `"><img onerror='x'>`, nls: { name: '<i>A & B</i>' } }, place)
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
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {})
  const field = new Field({})
  const gone: string[] = []
  const abort = field.own(new AbortController())
  field.own({ remove: () => gone.push('first') })
  field.own({
    remove() {
      throw new Error('stuck')
    },
  })
  field.own({ destroy: () => gone.push('last') })
  field.destroy()
  field.destroy()
  expect(gone).toEqual(['last', 'first'])
  expect(abort.signal.aborted).toBe(true)
  expect(complaint).toHaveBeenCalledOnce()
  field.own({ remove: () => gone.push('late') })
  expect(gone).toContain('late')
  complaint.mockRestore()
})

it('a hook fires its event, and functions attached to it can be removed', () => {
  const field = new Field({})
  const seen: unknown[] = []
  field.on('value-change', (event) => seen.push(event))
  const handle = after(field, 'onValueChange', (value) => seen.push(value))
  field.onValueChange('a')
  handle.remove()
  field.onValueChange('b')
  expect(seen).toEqual([{ value: 'a' }, 'a', { value: 'b' }])
})

it('keeps no references to destroyed children, filled places, or removed listeners', async () => {
  class Page extends Field {
    async fill() {
      const place = document.createElement('div')
      await this.load(
        () => 'text',
        (text) => place.append(text),
        place,
      )
      return new WeakRef(place)
    }
    hear() {
      const button = document.createElement('button')
      this.listen(button, 'click', () => undefined).remove()
      return new WeakRef(button)
    }
  }
  const page = new Page({})
  const part = () => {
    const field = page.own(new Field({}))
    field.destroy()
    return new WeakRef(field.domNode)
  }
  const gone = [part(), await page.fill(), page.hear()]
  const session = cdp() as unknown as { send(method: string): Promise<unknown> }
  await expect
    .poll(async () => {
      await session.send('HeapProfiler.collectGarbage')
      return gone.map((element) => element.deref()?.outerHTML)
    })
    .toEqual([undefined, undefined, undefined])
  page.destroy()
})
