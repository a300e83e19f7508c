import InfoTemplate from 'corvane/InfoTemplate'
import type CorvaneMap from 'corvane/map'
import make from 'toolkit/make'
import { escapeHTML } from 'toolkit/template'
import type { Description } from './describeResult'
import { recordsOf, tableOf } from './resultTables'

/** What the map's pop-up says of a result. On a small screen it begins as its title alone. */
export default function popupOfResult(map: CorvaneMap, describe: () => Description): InfoTemplate {
  const title = () =>
    map.infoWindow.declaredClass.includes('PopupMobile') ? escapeHTML(describe().title) : ''
  return new InfoTemplate(title, () => {
    const { title: heading, rows, related } = describe()
    const content = make('div', 'query-popup')
    const header = make('h3', 'header')
    header.append(make('bdi', '', { textContent: heading }))
    content.append(header)
    if (rows.length) content.append(tableOf('query-popup-table', rows, '', true))
    for (const group of related)
      content.append(make('h4', '', { textContent: group.heading }), ...recordsOf(group))
    return content
  })
}
