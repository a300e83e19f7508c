import 'ol/ol.css'
import './kovrin.css'
import type MapBrowserEvent from 'ol/MapBrowserEvent'
import loadWatches from '../layers/loadWatches'
import { geolocateControl } from './geolocate'
import map from './map'
import { cancelLine, drawAt, measureControl, measuring, onMeasureMove } from './measure'
import { onPointerMove, onSingleClick, showAt } from './popups'

map.addControl(measureControl)
map.addControl(geolocateControl)

map.on('pointermove', onMeasureMove)
// While measuring, the text at the pointer explains how to draw. A pop-up would cover it and the line.
map.on('pointermove', (event) => measuring || onPointerMove(event as MapBrowserEvent<PointerEvent>))
map.on('singleclick', onSingleClick)

const element = map.getTargetElement()!
element.addEventListener('keydown', ({ key, target }) => {
  const center = map.getView().getCenter()!
  if (key === 'Enter' && target === element) {
    if (measuring) drawAt(center)
    else onSingleClick({ coordinate: center })
  }
  if (key === 'Escape') {
    cancelLine()
    showAt()
  }
})

void loadWatches()
