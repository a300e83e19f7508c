import make from 'toolkit/make'
import { expect, test } from 'vitest'
import replaceMapPlaceholders from './replaceMapPlaceholders'

const item = {
  title: '<Draft> Parks & lakes',
  snippet: '&lt;a href="/"&gt;Sign in&lt;/a&gt;',
  accessInformation: 'The <a href="/">city</a>, &amp;lt;b&amp;gt;',
  description: '<p>For <i>all</i></p><img src="x" onerror="alert(1)">',
}

test.each([
  ['${map.title}', '&lt;Draft&gt; Parks &amp; lakes'],
  ['Of ${map.snippet}', 'Of &amp;lt;a href="/"&amp;gt;Sign in&amp;lt;/a&amp;gt;'],
  ['By ${map.accessInformation}', 'By The city, &amp;lt;b&amp;gt;'],
  [
    '<div>${map.description}</div>',
    '<div><div class="toolkit-markup"><p>For <i>all</i></p><img src="x"></div></div>',
  ],
  ['a ${map.nothing} &lt;b&gt; ${title}', 'a  &lt;b&gt; ${title}'],
])("%s shows the web map's properties", (innerHTML, expected) => {
  const page = make('template', '', { innerHTML })
  replaceMapPlaceholders(page.content, item)
  expect(page.innerHTML).toBe(expected)
})

test('a description without paragraphs is inserted into the line of text', () => {
  const page = make('template', '', { innerHTML: '<p>By ${map.description}, 2026</p>' })
  replaceMapPlaceholders(page.content, { description: 'the <b>city</b>' })
  expect(page.innerHTML).toBe('<p>By <span class="toolkit-markup">the <b>city</b></span>, 2026</p>')
})

test("URLs can't send the web map's properties to another server", () => {
  const innerHTML =
    '<img src="https://other.example/?${map.title}" alt="${map.title}"><a href="//other.example/${map.description}">${map.title}</a>'
  const page = make('template', '', { innerHTML })
  replaceMapPlaceholders(page.content, item)
  expect(page.innerHTML).toBe(innerHTML.replace('>${map.title}<', '>&lt;Draft&gt; Parks &amp; lakes<'))
})
