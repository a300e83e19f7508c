import { expect, it } from 'vitest'
import { sanitizePage } from './html'
import RichTextEditor from './RichTextEditor'

const sanitizedFrame = (src: string) => {
  const holder = document.createElement('div')
  holder.innerHTML = sanitizePage(`<p>Film</p><iframe src="${src}" srcdoc="x" onload="alert(1)"></iframe>`)
  return holder.querySelector('iframe')
}

it('allows frames only for web pages, and limits their rights', () => {
  const film = sanitizedFrame('https://videos.example/1')!
  expect([film.hasAttribute('srcdoc'), film.hasAttribute('onload')]).toEqual([false, false])
  expect([...film.sandbox].sort()).toEqual([
    ...['allow-forms', 'allow-popups', 'allow-presentation', 'allow-same-origin', 'allow-scripts'],
  ])
  expect(sanitizedFrame('/map.html')!.sandbox.contains('allow-same-origin')).toBe(false)
  for (const bad of ['javascript:alert(1)', 'data:text/html,x', '']) expect(sanitizedFrame(bad)).toBeNull()
})

it('returns a page unchanged until the user edits it, and keeps its frames afterwards', () => {
  const page = '<p>One</p><form><b>Two</b></form><iframe src="https://videos.example/1"></iframe>'
  const editor = new RichTextEditor({ value: page })
  expect(editor.value).toBe(page)
  editor.area.querySelector('p')!.textContent = 'Three'
  expect(editor.value).toContain('<p>Three</p>')
  expect(editor.value).toContain('src="https://videos.example/1"')
})
