import { setDirection } from 'kesto/testPage'
import Control from 'toolkit/Control'
import './controls.css'

/**
 * Shows one state of a control below its caption, in a box of the given size in pixels. Controls that fill their parent
 * need a height.
 */
export type Show = <T extends Control | HTMLElement>(
  caption: string,
  example: T,
  size?: { width?: number; height?: number },
) => T

/** Shows a button that opens something, such as a dialog. */
export type Open = (caption: string, open: () => void) => void

/**
 * What a file in `controls/` exports: it makes its controls in all their states and shows each.
 *
 *     export default ((show, open) => {
 *       show('checked', new CheckBox({ checked: true }))
 *       open('a message', () => new Message({ message: 'Done' }))
 *     }) satisfies Section
 */
export type Section = (show: Show, open: Open) => void | Promise<void>

const query = new URLSearchParams(location.search)
const files = import.meta.glob<{ default: Section }>('./controls/*.ts')
const main = document.getElementById('main-page')!

setDirection(query.get('locale') === 'ar' ? 'rtl' : 'ltr')
if (query.has('phone')) main.replaceWith(makePhoneFrame())
else void showAll()

async function showAll(): Promise<void> {
  const only = query.get('only')?.split(',')
  const names = Object.keys(files).map((file) => /(\w+)\.ts$/.exec(file)![1]!)
  const shown = names.filter((name) => !only || only.includes(name))
  main.append(makeNavigation(names))
  const sections = shown.map((name) => {
    const section = document.createElement('section')
    section.id = name
    section.append(Object.assign(document.createElement('h2'), { textContent: name }))
    main.append(section)
    return section
  })
  for (const [index, section] of sections.entries()) await fillSection(section, shown[index]!)
  document.documentElement.dataset['ready'] = 'true'
}

/** An error in one section doesn't affect the others. */
async function fillSection(section: HTMLElement, name: string): Promise<void> {
  try {
    const file = await files[`./controls/${name}.ts`]!()
    const show: Show = (caption, example, size = {}) => {
      const figure = document.createElement('figure')
      const container = Object.assign(document.createElement('div'), { className: 'example' })
      if (size.width) container.style.inlineSize = `${size.width}px`
      if (size.height) container.style.blockSize = `${size.height}px`
      figure.append(Object.assign(document.createElement('figcaption'), { textContent: caption }), container)
      section.append(figure)
      if (example instanceof Control) {
        example.placeAt(container)
        example.startup()
      } else container.append(example)
      return example
    }
    await file.default(show, (caption, open) => {
      const button = document.createElement('button')
      Object.assign(button, { type: 'button', className: 'kesto-btn', textContent: caption })
      button.addEventListener('click', open)
      show('opens a dialog', button)
    })
  } catch (error) {
    console.error(error)
    section.append(Object.assign(document.createElement('pre'), { textContent: String(error) }))
  }
}

function makeNavigation(names: string[]): HTMLElement {
  const nav = document.createElement('nav')
  const addLink = (text: string, change: Record<string, string | null>) => {
    const search = new URLSearchParams(query)
    for (const [key, value] of Object.entries(change)) {
      if (value === null) search.delete(key)
      else search.set(key, value)
    }
    nav.append(Object.assign(document.createElement('a'), { textContent: text, href: `?${search}` }))
  }
  addLink('Left to right', { locale: null })
  addLink('Right to left', { locale: 'ar' })
  if (window === window.parent) addLink('Phone', { phone: '' })
  addLink('All', { only: null })
  for (const name of names) addLink(name, { only: name })
  return nav
}

/** Shows this page again, at the width of a phone. */
function makePhoneFrame(): HTMLElement {
  query.delete('phone')
  const frame = document.createElement('iframe')
  frame.className = 'phone'
  frame.src = `?${query}`
  return frame
}
