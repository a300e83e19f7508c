import Extent from 'corvane/geometry/Extent'
import type Geometry from 'corvane/geometry/Geometry'
import Multipoint from 'corvane/geometry/Multipoint'
import Point from 'corvane/geometry/Point'
import Polygon from 'corvane/geometry/Polygon'
import Polyline from 'corvane/geometry/Polyline'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import OrluneTiledMapServiceLayer from 'corvane/layers/OrluneTiledMapServiceLayer'
import CorvaneMap from 'corvane/map'
import OperationBase from 'corvane/OperationBase'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import TextSymbol from 'corvane/symbols/TextSymbol'
import Edit from 'corvane/toolbars/edit'
import UndoManager from 'corvane/undoManager'
import CheckBox from 'kesto/controls/CheckBox'
import make from 'toolkit/make'
import type { Section } from '../controls'

const spatialReference = { wkid: 102100 }
const tools = {
  move: Edit.MOVE,
  vertices: Edit.EDIT_VERTICES,
  scale: Edit.SCALE,
  rotate: Edit.ROTATE,
  text: Edit.EDIT_TEXT,
}

export default ((show) => {
  const mapNode = show('click a shape to edit it', make('div'), { width: 700, height: 450 })
  mapNode.style.blockSize = '100%'
  const map = new CorvaneMap(mapNode, { extent: new Extent(-35e3, -22e3, 35e3, 22e3, spatialReference) })
  map.addLayer(new OrluneTiledMapServiceLayer(`${location.origin}/server/rest/services/Light/MapServer`))
  map.enableSnapping()
  const layer = new GraphicsLayer()
  for (const graphic of makeSamples()) layer.add(graphic)
  map.addLayer(layer)

  const toolbar = new Edit(map)
  const history = new UndoManager()
  let selectedTools = Edit.MOVE | Edit.EDIT_VERTICES | Edit.EDIT_TEXT
  const edit = (graphic: Graphic) => {
    try {
      toolbar.activate(selectedTools, graphic)
    } catch (error) {
      console.info((error as Error).message)
    }
  }
  map.on('click', ({ graphic }) => (graphic?.getLayer() === layer ? edit(graphic) : toolbar.deactivate()))

  let before: Geometry | null = null
  toolbar.on('activate', ({ graphic }) => (before = graphic.geometry))
  for (const type of [
    'graphic-move-stop',
    'vertex-move-stop',
    'vertex-delete',
    'scale-stop',
    'rotate-stop',
  ] as const)
    toolbar.on(type, ({ graphic }) => {
      if (before !== graphic.geometry) history.add(new Change(graphic, before, toolbar))
      before = graphic.geometry
    })

  const toolOptions = make('div')
  for (const [name, bit] of Object.entries(tools)) {
    const onChange = (isChecked: boolean) => {
      selectedTools = isChecked ? selectedTools | bit : selectedTools & ~bit
      const { graphic } = toolbar.getCurrentState()
      if (graphic) edit(graphic)
    }
    toolOptions.append(new CheckBox({ text: name, checked: !!(selectedTools & bit), onChange }).domNode)
  }
  for (const action of ['undo', 'redo'] as const) {
    const button = make('button', 'kesto-btn', { type: 'button', textContent: action, disabled: true })
    button.addEventListener('click', () => history[action]())
    history.on('change', () => (button.disabled = !history[action === 'undo' ? 'canUndo' : 'canRedo']))
    toolOptions.append(button)
  }
  show('with these tools', toolOptions)
}) satisfies Section

class Change extends OperationBase {
  #after: Geometry | null

  constructor(
    private graphic: Graphic,
    private before: Geometry | null,
    private toolbar: Edit,
  ) {
    super({ label: 'change' })
    this.#after = graphic.geometry
  }

  override performUndo(): void {
    this.graphic.setGeometry(this.before)
    this.toolbar.refresh()
  }

  override performRedo(): void {
    this.graphic.setGeometry(this.#after)
    this.toolbar.refresh()
  }
}

function makeSamples(): Graphic[] {
  const line = new SimpleLineSymbol('solid', [43, 108, 176], 3)
  const fill = new SimpleFillSymbol('solid', line, [43, 108, 176, 0.25])
  const marker = new SimpleMarkerSymbol('circle', 14, null, [192, 57, 43])
  const text = new TextSymbol('Harbour')
  text.font.setSize(20)
  const area = new Polygon({
    rings: [
      [[-25e3, 3e3], [-25e3, 16e3], [-8e3, 16e3], [-5e3, 3e3], [-25e3, 3e3]], // biome-ignore format: corners
      [[-20e3, 7e3], [-14e3, 7e3], [-14e3, 12e3], [-20e3, 12e3], [-20e3, 7e3]], // biome-ignore format: corners
    ],
    spatialReference,
  })
  const path = [[5e3, 5e3], [12e3, 14e3], [20e3, 6e3], [27e3, 13e3]] // biome-ignore format: corners
  const points = [[-25e3, -8e3], [-18e3, -4e3], [-14e3, -11e3], [-22e3, -15e3]] // biome-ignore format: corners
  // A shoreline with as many vertices as a real one.
  const shore = Array.from({ length: 10_000 }, (_, index) => {
    const angle = (-index / 10_000) * 2 * Math.PI
    const radius = 5000 + 700 * Math.sin(9 * angle) + 150 * Math.sin(160 * angle)
    return [20e3 + radius * Math.cos(angle), -10e3 + radius * Math.sin(angle)]
  })
  return [
    new Graphic(area, fill),
    new Graphic(new Polygon({ rings: [[...shore, shore[0]!]], spatialReference }), fill),
    new Graphic(new Polyline({ paths: [path], spatialReference }), line),
    new Graphic(new Multipoint({ points, spatialReference }), marker),
    new Graphic(new Point(-3e3, -5e3, spatialReference), marker),
    new Graphic(new Point(3e3, -14e3, spatialReference), text),
  ]
}
