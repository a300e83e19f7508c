import { readJSON } from '../toolkit/files.js'
import application from './application.js'
import furnish from './furnish.js'
import { $, make, on } from './page.js'

/** The layout that was chosen here; no configuration tells of which it came. */
let layout

on($('theme'), 'change', () => layOut($('theme').value))
const choose = {
  style: (name) => application.publish('styleChanged', { name }),
  layout: (name) => layOut($('theme').value, name),
}

export async function listThemes() {
  const themes = await readJSON('themes.json')
  const manifests = await Promise.all(themes.map((name) => readJSON(`../themes/${name}/manifest.json`)))
  $('theme').replaceChildren(...manifests.map(({ name, label }) => new Option(label, name)))
}

export function forgetLayout() {
  layout = undefined
}

/** Styles show their colour, layouts a picture of the page. */
export async function showLooks({ name: theme = '', styles: [current] = [] } = {}) {
  if ($('styles').dataset.theme !== theme) {
    $('theme').value = $('styles').dataset.theme = theme
    const none = { styles: [], layouts: [] }
    const { styles, layouts } = await readJSON(`../themes/${theme}/manifest.json`).catch(() => none)
    $('styles').replaceChildren(...styles.map(makeSwatch))
    $('layouts').replaceChildren(...layouts.map((entry) => makePreview(theme, entry)))
  }
  for (const box of document.querySelectorAll('.choices input'))
    box.checked = box.value === (box.name === 'style' ? current : layout)
}

function makeSwatch({ name, label, styleColor }) {
  const swatch = makeChoice('style', name, label)
  swatch.style.backgroundColor = styleColor
  return swatch
}

function makePreview(theme, { name, label, description = '' }) {
  const item = makeChoice('layout', name, label)
  const picture = application.window.isRTL ? 'icon_rtl.png' : 'icon.png'
  const src = `../themes/${theme}/layouts/${name}/${picture}`
  item.append(Object.assign(new Image(240, 150), { src, alt: '' }), label)
  item.title = description
  return item
}

function makeChoice(name, value, title) {
  const box = make('input', { type: 'radio', name, value, ariaLabel: title })
  on(box, 'change', () => choose[name](value))
  return make('label', { title }, box)
}

/** Lays the application out anew, with all that it has, in one of a theme's layouts. */
async function layOut(name, layoutName = 'default') {
  const [{ version, styles }, layoutConfig, live] = await Promise.all([
    readJSON(`../themes/${name}/manifest.json`),
    readJSON(`../themes/${name}/layouts/${layoutName}/config.json`),
    application.current(),
  ])
  const style = name === live.theme?.name ? live.theme.styles[0] : styles[0].name
  layout = layoutName
  application.publish('themeChanged', {
    getName: () => name,
    getVersion: () => version,
    getStyles: () => styles,
    getCurrentStyle: () => ({ name: style }),
    getCurrentLayout: () => ({ name: layoutName, layoutConfig: furnish(layoutConfig, live) }),
  })
}
