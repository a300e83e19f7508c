// The windows in the frame share the sign-in of this page, so that it outlasts them.
import 'corvane/IdentityManager'
import 'kesto/css/kesto-theme.css'
import './builder.css'
import portalUrlUtils from 'kesto/portalUrlUtils'
import make from 'toolkit/make'
import FramedApplication from './FramedApplication'
import LogoAndLinks from './LogoAndLinks'
import Looks from './Looks'
import MapAndTitle from './MapAndTitle'
import { say, when } from './page'
import { isChangedElsewhere, noteKnown, portalOf } from './portal'
import Sources from './Sources'
import Tools from './Tools'
import Topics from './Topics'

const at = (id: string) => document.getElementById(id)!

const application = new FramedApplication(at('stage'))
new MapAndTitle(application, at('map-and-titles'))
const header = new LogoAndLinks(application, at('header'))
const looks = new Looks(application, at('look'))
new Tools(application, at('tools'))
const topics = new Topics(application, at('topics'))
const sources = new Sources(application, at('sources'))
sources.on('opened', () => {
  looks.forget()
  header.forget()
})
const showCopy = () => {
  at('copy').hidden = !sources.item
}
sources.on('named', showCopy)
showCopy()

when(at('preview'), 'click', async () => {
  await application.settled()
  if (!application.mayRestart()) return
  const { stored, mode } = application
  const isPreview = mode === 'preview'
  at('preview').textContent = isPreview ? 'Preview' : 'Back to editing'
  await application.open(() => stored, isPreview ? 'config' : 'preview')
})

when(at('download'), 'click', async () => {
  await application.settled()
  const text = JSON.stringify(application.stored, null, 2)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
  link.download = sources.fileName
  link.click()
  URL.revokeObjectURL(link.href)
  // A download doesn't change the open portal item.
  if (sources.item) return
  application.noteSaved()
  sources.keepFile(link.download, text)
})

/**
 * Marks a new item until the portal responds. If the response is lost, the item is found again, and not created twice.
 */
let mark = ''
sources.on('opened', () => {
  mark = ''
})

const changedElsewhere = 'The copy in the portal has changed since you opened it. Replace it anyway?'

/** Updates the open item if it is the user's own, or creates a new one. */
async function publish(isNew: boolean): Promise<void> {
  const portal = await portalOf(application.current)
  await portal.signIn()
  const user = await portal.getUser()
  await application.settled()
  // Save the current state, whatever is changed or opened in the meantime.
  const { item, current } = sources
  const { changes, stored } = application
  const title = stored.title || 'Application'
  const content = { title, text: JSON.stringify(stored) }
  const isOwn = !isNew && item && (await portal.getItemById(item)).owner === user.username
  if (isOwn && (await isChangedElsewhere(portal, item)) && !confirm(changedElsewhere)) {
    say('')
    return
  }
  const q = `owner:"${user.username}" typekeywords:"${mark}"`
  const own = isOwn ? item : mark && (await portal.queryItems({ q })).results[0]?.id
  if (!own) mark = `builder-${Date.now()}`
  // Do this first, in case the response is lost.
  if (own) noteKnown(own, content.text)
  const { success, id } = own
    ? await user.updateItem(own, content)
    : await user.addItem({
        ...content,
        type: 'Web Mapping Application',
        tags: 'application',
        typeKeywords: mark,
      })
  if (!success) throw new Error('The portal couldn’t save the application.')
  if (!isOwn) mark = ''
  if (!own) noteKnown(id, content.text)
  if (current === sources.current) {
    application.noteSaved(changes)
    sources.name('appid', id, title)
  }
  const link = make('a', '', { textContent: title, target: '_blank' })
  link.href = portalUrlUtils.getItemDetailsPageUrl(portal.portalUrl, id)
  say('Saved in the portal: ', link)
}
let saving: Promise<void> | undefined
for (const name of ['publish', 'copy'])
  when(at(name), 'click', () => {
    saving ??= publish(name === 'copy').finally(() => (saving = undefined))
    say('Saving...')
    return saving
  })

/** Each step has its own URL, so that it opens again after a reload. */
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
