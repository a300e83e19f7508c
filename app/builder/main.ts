// The windows in the frame share the sign-in of this page, so that it outlasts them.
import 'corvane/IdentityManager'
import 'kesto/css/kesto-theme.css'
import './builder.css'
import portalUrlUtils from 'kesto/portalUrlUtils'
import make from 'toolkit/make'
import Appearance from './Appearance'
import FramedApplication from './FramedApplication'
import LogoAndLinks from './LogoAndLinks'
import MapAndTitle from './MapAndTitle'
import { addHandler, showMessage } from './page'
import { getPortal, isChangedElsewhere, rememberContent } from './portal'
import Sources from './Sources'
import Tools from './Tools'
import Topics from './Topics'

const findById = (id: string) => document.getElementById(id)!

const application = new FramedApplication(findById('stage'))
new MapAndTitle(application, findById('map-and-titles'))
const header = new LogoAndLinks(application, findById('header'))
const appearance = new Appearance(application, findById('look'))
new Tools(application, findById('tools'))
const topics = new Topics(application, findById('topics'))
const sources = new Sources(application, findById('sources'))
sources.on('opened', () => {
  appearance.reset()
  header.reset()
})
const updateCopyButton = () => {
  findById('copy').hidden = !sources.item
}
sources.on('sourceChanged', updateCopyButton)
updateCopyButton()

addHandler(findById('preview'), 'click', async () => {
  await application.settled()
  if (!application.confirmRestart()) return
  const { configToSave, mode } = application
  const isPreview = mode === 'preview'
  findById('preview').textContent = isPreview ? 'Preview' : 'Back to editing'
  await application.open(() => configToSave, isPreview ? 'config' : 'preview')
})

addHandler(findById('download'), 'click', async () => {
  await application.settled()
  const text = JSON.stringify(application.configToSave, null, 2)
  const link = document.createElement('a')
  link.href = URL.createObjectURL(new Blob([text], { type: 'application/json' }))
  link.download = sources.fileName
  link.click()
  URL.revokeObjectURL(link.href)
  // A download doesn't change the open portal item.
  if (sources.item) return
  application.markSaved()
  sources.storeFile(link.download, text)
})

/**
 * Marks a new item until the portal responds. If the response is lost, the item is found again, and not created twice.
 */
let newItemKeyword = ''
sources.on('opened', () => {
  newItemKeyword = ''
})

const replaceQuestion = 'The copy in the portal has changed since you opened it. Replace it anyway?'

/** Updates the open item if it is the user's own, or creates a new one. */
async function publish(isNew: boolean): Promise<void> {
  const portal = await getPortal(application.current)
  await portal.signIn()
  const user = await portal.getUser()
  await application.settled()
  // Save the current state, whatever is changed or opened in the meantime.
  const { item, current } = sources
  const { changeCount, configToSave } = application
  const title = configToSave.title || 'Application'
  const content = { title, text: JSON.stringify(configToSave) }
  const isOwn = !isNew && item && (await portal.getItemById(item)).owner === user.username
  if (isOwn && (await isChangedElsewhere(portal, item)) && !confirm(replaceQuestion)) {
    showMessage('')
    return
  }
  const q = `owner:"${user.username}" typekeywords:"${newItemKeyword}"`
  const itemId = isOwn ? item : newItemKeyword && (await portal.queryItems({ q })).results[0]?.id
  if (!itemId) newItemKeyword = `builder-${Date.now()}`
  // Do this first, in case the response is lost.
  if (itemId) rememberContent(itemId, content.text)
  const { success, id } = itemId
    ? await user.updateItem(itemId, content)
    : await user.addItem({
        ...content,
        type: 'Web Mapping Application',
        tags: 'application',
        typeKeywords: newItemKeyword,
      })
  if (!success) throw new Error('The portal couldn’t save the application.')
  if (!isOwn) newItemKeyword = ''
  if (!itemId) rememberContent(id, content.text)
  if (current === sources.current) {
    application.markSaved(changeCount)
    sources.addCurrent('appid', id, title)
  }
  const link = make('a', '', { textContent: title, target: '_blank' })
  link.href = portalUrlUtils.getItemDetailsPageUrl(portal.portalUrl, id)
  showMessage('Saved in the portal: ', link)
}
let saving: Promise<void> | undefined
for (const name of ['publish', 'copy'])
  addHandler(findById(name), 'click', () => {
    saving ??= publish(name === 'copy').finally(() => (saving = undefined))
    showMessage('Saving...')
    return saving
  })

/** Each step has its own URL, so that it opens again after a reload. */
function showStep(): void {
  const name = location.hash.slice(1) || 'map-and-title'
  for (const link of document.querySelectorAll<HTMLAnchorElement>('nav a')) {
    const isCurrent = link.hash === `#${name}`
    link.ariaCurrent = isCurrent ? 'true' : null
    findById(link.hash.slice(1)).hidden = !isCurrent
  }
  if (name === 'topics') topics.showExample()
}
addEventListener('hashchange', showStep)
showStep()
