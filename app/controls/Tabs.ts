import DropMenu from 'kesto/controls/DropMenu'
import TabContainer from 'kesto/controls/TabContainer'
import TabContainer3 from 'kesto/controls/TabContainer3'
import TileLayoutContainer from 'kesto/controls/TileLayoutContainer'
import type { Section } from '../controls'

function makeText(textContent: string): HTMLElement {
  return Object.assign(document.createElement('p'), { textContent })
}

const makeTabs = (...titles: string[]) =>
  titles.map((title) => ({ title, content: makeText(`Content of ${title}`) }))

function makeTile(label: string): HTMLElement {
  const node = Object.assign(makeText(label), { label })
  node.style.cssText = 'margin: 0; display: grid; place-items: center; background: var(--kesto-accent-soft)'
  return node
}

export default ((show) => {
  const size = { width: 380, height: 110 }
  show('TabContainer', new TabContainer({ tabs: makeTabs('Layers', 'Filters', 'Results') }), size)
  show('nested', new TabContainer({ tabs: makeTabs('By area', 'By shape'), isNested: true }), size)
  show(
    'TabContainer3',
    new TabContainer3({ tabs: makeTabs('My content', 'Public'), selected: 'Public' }),
    size,
  )
  show(
    'equal widths',
    new TabContainer3({ tabs: makeTabs('One', 'A rather long title', 'Three'), average: true }),
    size,
  )
  const busy = new TabContainer3({ tabs: makeTabs('My content', 'Public') })
  busy.showShelter()
  show('busy', busy, size)

  const makeTiles = () => ['Harbour', 'Station', 'Old town', 'Airport', 'Park'].map(makeTile)
  show(
    'tiles of a fixed width',
    new TileLayoutContainer({
      strategy: 'fixWidth',
      itemSize: { width: 100, height: 60 },
      items: makeTiles(),
    }),
    { width: 380, height: 140 },
  )
  show(
    'tiles in columns',
    new TileLayoutContainer({
      strategy: 'fixCols',
      itemSize: { height: '50%' },
      maxCols: 4,
      items: makeTiles(),
    }),
    { width: 380, height: 140 },
  )

  const container = document.createElement('div')
  container.style.cssText = 'position: relative; height: 130px; border: 1px dashed var(--kesto-border)'
  show('drop menu', container, { width: 220 })
  const menu = new DropMenu({
    box: container,
    items: [
      { key: 'zoom', label: 'Zoom to' },
      { key: 'separator' },
      { key: 'up', label: 'Move up' },
      { key: 'down', label: 'Move down' },
    ],
  })
  menu.placeAt(container)
  menu.startup()
  menu.openDropMenu()
}) satisfies Section
