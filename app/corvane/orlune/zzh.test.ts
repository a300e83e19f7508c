/*
 * Opens stored maps by their ids in a browser, clicks the middle of each, and logs what was
 * created and whether a popup showed. It asserts nothing, so layer errors only appear in the log,
 * and a case fails when a step throws or 60 seconds pass.
 */
import { inject, it } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type Popup from '../controls/Popup'
import orluneUtils from './utils'
import '../../kesto/css/properties.css'

const services = inject('services')
it.each([
  'demonstration',
  'world-cities',
  'planning',
  'parks-and-events',
  'united-states',
  'troubled-layers',
  'continents-base-map',
  'many-layers',
])(
  '%s',
  async (id) => {
    orluneUtils.orluneUrl = `${services}/portal/sharing/rest/content/items/`
    document.body.style.margin = '0'
    const box = document.createElement('div')
    box.style.cssText = 'width: 1000px; height: 640px'
    document.body.append(box)
    await page.viewport(1000, 640)
    const t = performance.now()
    const { map, errors } = await orluneUtils.createMap(id, box)
    console.log(
      id,
      'made',
      Math.round(performance.now() - t),
      errors.map((e) => `${e.id}: ${e.error.message}`),
      map.layerIds.length,
      map.graphicsLayerIds,
    )
    await new Promise((r) => setTimeout(r, 4000))
    // The position is half of the box's 1000 by 640 pixels.
    await userEvent.click(map.root.querySelector('.corvane-map-surface')!, { position: { x: 500, y: 320 } })
    await new Promise((r) => setTimeout(r, 1500))
    console.log('popup', (map.infoWindow as Popup).isShowing, (map.infoWindow as Popup).features?.length)
    await page.screenshot({ path: `../../../node_modules/.cache/h-${id}.png` })
    // Cases append to the same body, so a box left behind would push the next map down.
    map.destroy()
    box.remove()
  },
  60000,
)
