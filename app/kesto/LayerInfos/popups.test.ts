import Graphic from 'corvane/graphic'
import { expect, test } from 'vitest'
import { popupTemplateOf } from './popups'

test("a layer's name isn't treated as HTML in its pop-up", () => {
  const template = popupTemplateOf({ name: 'A & <a href="/">B</a>', displayField: 'NAME' })
  const title = template.getTitle(new Graphic(null, null, { NAME: '<b>C</b>' }))
  expect(title).toBe('A &amp; &lt;a href=&quot;/&quot;&gt;B&lt;/a&gt;: &lt;b&gt;C&lt;/b&gt;')
})
