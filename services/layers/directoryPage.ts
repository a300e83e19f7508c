import type { Page } from '../Endpoints'
import frame from '../pages/frame'
import html from '../pages/html'
import { kindNames, titleOf } from '../pages/titles'
import { breadcrumbs, linkTo, urlOf } from '../pages/urls'

interface Directory {
  folders: string[]
  services: { name: string; type: string }[]
}

/** A web page with the folders and services at a URL of the directory. */
const directoryPage: Page = ({ folders, services }: Directory, request) => {
  const url = urlOf(request)
  const [root, folder] = url.split(/(?<=\/services)\//i)
  const title = folder ? decodeURIComponent(folder) : 'Services'
  return frame(
    title,
    html`${folder && breadcrumbs(request)}
    <h1>${title}</h1>
    <p>Maps and data that applications can display, query and edit.</p>
    ${folders.length > 0 && html`<h2>Folders</h2>`}
    <ul>${folders.map((name) => html`<li><a href="${linkTo(request, `${root}/${name}`)}">${name}</a></li>`)}</ul>
    <h2>Services</h2>
    ${!services.length && html`<p class="soft">No services have been published yet.</p>`}
    <ul>${services.map(
      ({
        name,
        type,
      }) => html`<li><a href="${linkTo(request, `${root}/${name}/${type}`)}">${titleOf(name)}</a>
        <span class="soft">${kindNames[type] ?? type}</span></li>`,
    )}</ul>`,
    'sheet',
  )
}
export default directoryPage
