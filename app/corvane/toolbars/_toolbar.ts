import Evented from '../Evented'
import type CorvaneMap from '../map'

/** The map's navigation settings that a toolbar saves and restores. */
const navigationSettings = [
  'DoubleClickZoom',
  'ClickRecenter',
  'Pan',
  'RubberBandZoom',
  'KeyboardNavigation',
  'ScrollWheelZoom',
] as const

type NavigationState = Record<`is${(typeof navigationSettings)[number]}`, boolean>

/** The base class of toolbars that need the pointer. They turn off the map's navigation while they are active. */
// biome-ignore lint/suspicious/noExplicitAny: each toolbar has different events
export default class Toolbar<Events extends object = Record<string, any>> extends Evented<Events> {
  readonly declaredClass: string = 'corvane.toolbars._Toolbar'
  /** The navigation settings before the toolbar changed them. */
  _mapNavState?: NavigationState
  /** The cursors over what can be dragged: the graphic, its vertices, and the handles of its box, clockwise. */
  readonly _cursors = {
    move: 'pointer',
    'move-v': 'pointer',
    'move-gv': 'pointer',
    box0: 'nw-resize',
    box1: 'n-resize',
    box2: 'ne-resize',
    box3: 'e-resize',
    box4: 'se-resize',
    box5: 's-resize',
    box6: 'sw-resize',
    box7: 'w-resize',
    box8: 'pointer',
  } as const

  constructor(readonly map: CorvaneMap) {
    super()
  }

  _deactivateMapTools(navigation: boolean, slider: boolean, panArrows: boolean, graphics: boolean): void {
    const { map } = this
    if (navigation) {
      const state = navigationSettings.map((name) => [`is${name}`, map[`is${name}`]])
      this._mapNavState = Object.fromEntries(state) as NavigationState
      // The wheel still zooms.
      for (const name of navigationSettings) if (name !== 'ScrollWheelZoom') map[`disable${name}`]()
    }
    if (slider) map.hideZoomSlider()
    if (panArrows) map.hidePanArrows()
    if (graphics) map.graphics.disableMouseEvents()
  }

  /** Turns on only the navigation that was on before. */
  _activateMapTools(navigation: boolean, slider: boolean, panArrows: boolean, graphics: boolean): void {
    const { map } = this
    if (navigation)
      for (const name of navigationSettings) if (this._mapNavState?.[`is${name}`]) map[`enable${name}`]()
    if (slider) map.showZoomSlider()
    if (panArrows) map.showPanArrows()
    if (graphics) map.graphics.enableMouseEvents()
  }
}
