import { afterEach, expect, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import RichTextEditor from './RichTextEditor'
import { cleanPasted } from './richText/paste'

afterEach(() => document.body.replaceChildren())

function edit(value: string, commands: string[]) {
  const editor = new RichTextEditor({ value, commands, label: 'Text' }).placeAt(document.body)
  const select = (selector: string) => {
    editor.area.focus()
    document.getSelection()!.selectAllChildren(editor.area.querySelector(selector)!)
  }
  return { editor, select }
}

it('formats the selected text and leaves other markup unchanged', async () => {
  const table = '<table><tbody><tr><td style="width: 40%;">1</td></tr></tbody></table>'
  const { editor, select } = edit(`<p>Elm</p>${table}`, ['bold', 'justifyCenter', 'fontSize'])
  select('p')
  const bold = page.getByRole('button', { name: 'bold' })
  await bold.click()
  await expect.element(bold).toHaveAttribute('aria-pressed', 'true')
  await page.getByRole('button', { name: 'justifyCenter' }).click()
  // The list gets the focus, but the format applies to the selected text.
  await page.getByRole('combobox').selectOptions('5')
  const paragraph = editor.area.querySelector('p')!
  expect(getComputedStyle(paragraph).textAlign).toBe('center')
  const text = paragraph.querySelector('b, span')!
  expect(Number(getComputedStyle(text).fontWeight)).toBeGreaterThan(500)
  expect(paragraph.innerHTML).toContain('x-large')
  expect(editor.value).toContain(table)
})

it('adds and removes links, but rejects those that run scripts', async () => {
  const { editor, select } = edit('<p>Our town</p>', ['createLink', 'unlink'])
  const typeUrl = async (url: string) => {
    await page.getByRole('textbox', { name: 'https://' }).fill(url)
    await userEvent.keyboard('{Enter}')
  }
  select('p')
  await page.getByRole('button', { name: 'createLink' }).click()
  await typeUrl('javascript:alert(1)')
  expect(editor.area.querySelector('a')).toBeNull()
  await typeUrl('www.example.com')
  const link = editor.area.querySelector('a')!
  expect([link.getAttribute('href'), link.textContent]).toEqual(['https://www.example.com', 'Our town'])
  select('a')
  await page.getByRole('button', { name: 'unlink' }).click()
  expect(editor.value).not.toContain('<a')
  expect(editor.area.textContent).toBe('Our town')
})

it('cleans markup from a word processor', () => {
  const pasted = `<p class="MsoNormal" style="margin:0;mso-pagination:none;text-align:center"><span lang="EN"
    style="font-family:Calibri">Plan <b>B</b><o:p></o:p></span></p><script>alert(1)</script>`
  expect(cleanPasted(pasted)).toBe('<p style="text-align: center;">Plan <b>B</b></p>')
  expect(cleanPasted('<p class="own" onclick="x()">Plan</p>')).toBe('<p class="own">Plan</p>')
})
