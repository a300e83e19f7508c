import InfoTemplate from 'corvane/InfoTemplate'
import type CorvaneMap from 'corvane/map'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type { Description } from './describeResult'
import { createRelatedTables, createTable } from './resultTables'

/** The content of a result's pop-up. On small screens, the pop-up shows only its title at first. */
export default function createResultPopup(map: CorvaneMap, describe: () => Description): InfoTemplate {
  const title = () =>
    map.infoWindow.declaredClass.includes('PopupMobile') ? escapeHTML(describe().title) : ''
  return new InfoTemplate(title, () => {
    const { title: heading, rows, related } = describe()
    const content = make('div', 'query-popup')
    const header = make('h3', 'header')
    header.append(make('bdi', '', { textContent: heading }))
    content.append(header)
    if (rows.length) content.append(createTable('query-popup-table', rows, '', true))
    for (const group of related)
      content.append(make('h4', '', { textContent: group.heading }), ...createRelatedTables(group))
    return content
  })
}
