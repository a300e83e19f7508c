import DropMenu from 'kesto/controls/DropMenu'
import TabContainer from 'kesto/controls/TabContainer'
import TabContainer3 from 'kesto/controls/TabContainer3'
import TileLayoutContainer from 'kesto/controls/TileLayoutContainer'
import type { Section } from '../controls'

function text(textContent: string): HTMLElement {
  return Object.assign(document.createElement('p'), { textContent })
}

const tabs = (...titles: string[]) => titles.map((title) => ({ title, content: text(`Content of ${title}`) }))

function tile(label: string): HTMLElement {
  const node = Object.assign(text(label), { label })
  node.style.cssText = 'margin: 0; display: grid; place-items: center; background: var(--kesto-accent-soft)'
  return node
}

export default ((show) => {
  const room = { width: 380, height: 110 }
  show('TabContainer', new TabContainer({ tabs: tabs('Layers', 'Filters', 'Results') }), room)
  show('nested', new TabContainer({ tabs: tabs('By area', 'By shape'), isNested: true }), room)
  show('TabContainer3', new TabContainer3({ tabs: tabs('My content', 'Public'), selected: 'Public' }), room)
  show(
    'equal widths',
    new TabContainer3({ tabs: tabs('One', 'A rather long title', 'Three'), average: true }),
    room,
  )
  const busy = new TabContainer3({ tabs: tabs('My content', 'Public') })
  busy.showShelter()
  show('busy', busy, room)

  const items = () => ['Harbour', 'Station', 'Old town', 'Airport', 'Park'].map(tile)
  show(
    'tiles of a fixed width',
    new TileLayoutContainer({ strategy: 'fixWidth', itemSize: { width: 100, height: 60 }, items: items() }),
    { width: 380, height: 140 },
  )
  show(
    'tiles in columns',
    new TileLayoutContainer({ strategy: 'fixCols', itemSize: { height: '50%' }, maxCols: 4, items: items() }),
    { width: 380, height: 140 },
  )

  const holder = document.createElement('div')
  holder.style.cssText = 'position: relative; height: 130px; border: 1px dashed var(--kesto-border)'
  show('drop menu', holder, { width: 220 })
  const menu = new DropMenu({
    box: holder,
    items: [
      { key: 'zoom', label: 'Zoom to' },
      { key: 'separator' },
      { key: 'up', label: 'Move up' },
      { key: 'down', label: 'Move down' },
    ],
  })
  menu.placeAt(holder)
  menu.startup()
  menu.openDropMenu()
}) satisfies Section
