// The windows in the frame share the sign-in of this page, so it outlasts them.
import 'corvane/IdentityManager'
import 'kesto/css/kesto-theme.css'
import './builder.css'
import FramedApplication from './FramedApplication'
import Looks from './Looks'
import MapAndTitle from './MapAndTitle'
import { dataOf, say, when } from './page'
import Sources from './Sources'
import Tools from './Tools'
import Topics from './Topics'

const at = (id: string) => document.getElementById(id)!

const application = new FramedApplication(at('stage'))
new MapAndTitle(application, at('map-and-title'))
const looks = new Looks(application, at('look'))
new Tools(application, at('tools'))
const topics = new Topics(application, at('topics'))
const sources = new Sources(application, at('sources'))
sources.on('opened', () => looks.forgetLayout())

when(at('preview'), 'click', async () => {
  if (!application.mayRestart()) return
  const { stored, mode } = application
  const isPreview = mode === 'preview'
  at('preview').textContent = isPreview ? 'Preview' : 'Back to editing'
  await application.open(() => stored, isPreview ? 'config' : 'preview')
})

when(at('download'), 'click', () => {
  const text = JSON.stringify(application.stored, null, 2)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
  link.download = 'config.json'
  link.click()
  URL.revokeObjectURL(link.href)
  application.noteSaved()
})

when(at('publish'), 'click', async () => {
  const portalUtils = await application.module('kesto/portalUtils')
  const own = portalUtils.getPortal(application.portal)!
  await own.signIn()
  const user = await own.getUser()
  // What is changed until here is saved; whoever changes more meanwhile is asked before it goes.
  const { changes, stored } = application
  const title = stored.title || 'Application'
  const { id } = await user.addItem({
    ...{ title, type: 'Web Mapping Application', tags: 'application' },
    text: JSON.stringify(stored),
  })
  application.noteSaved(changes)
  say(`Saved as item ${id}.`)
  sources.add(title, dataOf(application.portal, id))
})

/** Each step has an address of its own, so that it is there again after a reload. */
function showStep(): void {
  const name = location.hash.slice(1) || 'map-and-title'
  for (const link of document.querySelectorAll<HTMLAnchorElement>('nav a')) {
    const isCurrent = link.hash === `#${name}`
    link.ariaCurrent = isCurrent ? 'true' : null
    at(link.hash.slice(1)).hidden = !isCurrent
  }
  if (name === 'topics') topics.showExample()
}
addEventListener('hashchange', showStep)
showStep()
