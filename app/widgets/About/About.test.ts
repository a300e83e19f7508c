import type CorvaneMap from 'corvane/map'
import getSavedConfig from 'kesto/getSavedConfig.fixture'
import freshPage from 'kesto/testPage'
import { afterEach, expect, it, vi } from 'vitest'
import config from './config.json'
import nls from './setting/nls/strings.json'
import Setting from './setting/Setting'
import settingTemplate from './setting/Setting.html?raw'
import Widget from './Widget'
import template from './Widget.html?raw'

afterEach(() => vi.restoreAllMocks())

const dot = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

function open(aboutContent?: string, item = {}) {
  const layout = freshPage({ width: 320 })
  const map = { itemInfo: { item } } as CorvaneMap
  const widget = new Widget({ config: { about: { aboutContent } }, map, templateString: template })
  widget.postCreate()
  widget.placeAt(layout).startup()
  const content = widget.domNode.querySelector<HTMLElement>('.about-content')!
  return {
    layout,
    widget,
    content,
    widths: () => [...content.querySelectorAll('img')].map((one) => one.style.maxWidth),
  }
}

it('limits the width of images to its own, however deeply they are nested', () => {
  const { layout, widget, content, widths } = open(`<img src="${dot}"><ul><li><img src="${dot}"></li></ul>`)
  expect(widths()).toEqual(['300px', '300px'])
  layout.style.width = '500px'
  widget.resize()
  expect(widths()).toEqual(['480px', '480px'])
  content.style.padding = '0 30px'
  widget.resize()
  expect(widths()).toEqual(['420px', '420px'])
})

it('shows the author’s content without scripts, or nothing if there is none', () => {
  expect(open('Just <b>text</b><img src="x" onerror="alert(1)">').content.innerHTML).not.toContain('onerror')
  expect(open('Just <b>text</b>').content.innerHTML).toBe('Just <b>text</b>')
  expect(open(undefined).content.innerHTML.trim()).toBe('')
})

it('fills in the map’s title in text, but not in attributes', () => {
  const { content } = open('<b>${map.title}</b><img src="/?${map.title}">', { title: 'Parks' })
  expect(content.querySelector('b')!.textContent).toBe('Parks')
  expect(content.querySelector('img')!.getAttribute('src')).toBe('/?${map.title}')
})

function openSettings(initialConfig: Record<string, unknown>) {
  globalThis.productVersion = 'Online 2.0'
  const page = new Setting({ config: initialConfig, nls, templateString: settingTemplate })
  page.postCreate()
  page.placeAt(freshPage()).startup()
  return page
}

it('adds the version once, and only if the author hasn’t changed the content', () => {
  const first = getSavedConfig(openSettings(structuredClone(config)))
  const matches = first.about!.aboutContent!.match(/Online 2.0|2\.0/g)
  expect(matches).toHaveLength(2)
  const second = getSavedConfig(openSettings(structuredClone(first)))
  expect(second.about!.aboutContent).toBe(first.about!.aboutContent)

  const changed = { about: { aboutContent: config.about.aboutContent.trim() } }
  expect(getSavedConfig(openSettings(changed)).about!.aboutContent).not.toContain('Online 2.0')
  expect(getSavedConfig(openSettings({})).about!.aboutContent).toBe(nls.defaultContent)
})

it('inserts a selected image at the cursor', () => {
  const page = openSettings({ about: { aboutContent: '<p>ab</p>' } })
  const text = page.domNode.querySelector('.editing-area p')!.firstChild!
  page.editor!.area.focus()
  document.getSelection()!.collapse(text, 1)
  vi.spyOn(Date, 'now').mockReturnValue(1412759111499)
  page.editor!.chooseImage.button!.onImageChange(dot)
  expect(getSavedConfig(page).about!.aboutContent).toBe(
    `<p>a<img id="img_1412759111499" src="${dot}" alt="">b</p>`,
  )
})
