import application from './application.js'
import { forgetLayout, listThemes, showLooks } from './looks.js'
import { $, on, read, tell } from './page.js'
import parse from './parse.js'
import { showTools } from './tools.js'
import { showExample } from './topics.js'

const portal = '/portal/sharing/rest'
const dataOf = (id) => `${portal}/content/items/${encodeURIComponent(id)}/data?f=json`

/** What is open, as the list of configurations has it. */
let source

// The windows in the frame share the sign-in of this page, so it outlasts them.
await import('../corvane/IdentityManager.js')

application.onShown(async (isThere) => {
  try {
    await isThere
    const live = await application.current()
    $('title').value = live.title ?? ''
    $('map').value = live.map.itemId ?? ''
    await showLooks(live.theme)
    await showTools(live)
  } catch (error) {
    tell(error)
  }
})

on($('title'), 'change', () => application.publish('appAttributeChanged', { title: $('title').value }))
on($('map'), 'change', () => application.publish('mapChanged', { itemId: $('map').value }))

on($('source'), 'change', async () => {
  const wanted = $('source').value
  $('source').value = source
  if (!application.mayGo()) return
  await open(await read(wanted))
  $('source').value = source = wanted
})

on($('open'), 'click', () => $('file').click())
on($('file'), 'change', async () => {
  const [file] = $('file').files
  $('file').value = ''
  if (!file || !application.mayGo()) return
  await open(parse(await file.text(), file.name))
  const option = new Option(file.name, URL.createObjectURL(file), true, true)
  $('source').add(option)
  source = option.value
})

async function open(config) {
  await application.open(config)
  application.noteSaved()
  forgetLayout()
}

on($('preview'), 'click', async () => {
  if (!application.mayRestart()) return
  const isPreview = application.mode === 'preview'
  await application.open(await application.clean(), isPreview ? 'config' : 'preview')
  $('preview').textContent = isPreview ? 'Preview' : 'Back to editing'
})

on($('download'), 'click', async () => {
  const { changes } = application
  const text = JSON.stringify(await application.clean(), null, 2)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
  link.download = 'config.json'
  link.click()
  URL.revokeObjectURL(link.href)
  application.noteSaved(changes)
})

on($('publish'), 'click', async () => {
  const { portalUrl } = await application.clean()
  const portalUtils = await application.load('kesto/portalUtils')
  const own = portalUtils.getPortal(portalUrl)
  await own.signIn()
  const user = await own.getUser()
  // What is changed until here is saved; whoever changes more meanwhile is asked before it goes.
  const { changes } = application
  const clean = await application.clean()
  const item = {
    title: clean.title || 'Application',
    type: 'Web Mapping Application',
    tags: 'application',
    text: JSON.stringify(clean),
  }
  const { id } = await user.addItem(item)
  application.noteSaved(changes)
  $('message').textContent = `Saved as item ${id}.`
  source = dataOf(id)
  $('source').add(new Option(item.title, source, true, true))
})

/** Each step has an address of its own, so that it is there again after a reload. */
function showStep() {
  const name = location.hash.slice(1) || 'map-and-title'
  for (const link of document.querySelectorAll('nav a')) {
    const isCurrent = link.hash === `#${name}`
    link.ariaCurrent = isCurrent ? 'true' : null
    $(link.hash.slice(1)).hidden = !isCurrent
  }
  if (name === 'topics') void showExample().catch(tell)
}
addEventListener('hashchange', showStep)
showStep()

try {
  const search = (type) => read(`${portal}/search?f=json&num=100&q=${encodeURIComponent(`type:"${type}"`)}`)
  const [maps, applications] = await Promise.all([
    search('Web Map'),
    search('Web Mapping Application'),
    listThemes(),
  ])
  $('map').replaceChildren(...maps.results.map(({ id, title }) => new Option(title, id)))
  $('source').replaceChildren(
    new Option('config.json', '../config.json'),
    ...applications.results.map(({ id, title }) => new Option(title, dataOf(id))),
  )
  const item = new URLSearchParams(location.search).get('appid')
  source = item ? dataOf(item) : '../config.json'
  $('source').value = source
  if (!$('source').value) $('source').add(new Option(item, source, true, true))
  await open(await read(source))
} catch (error) {
  tell(error)
}
