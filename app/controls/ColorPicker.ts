import Transparency from 'kesto/controls/_Transparency'
import ColorPicker from 'kesto/controls/ColorPicker'
import ColorPanel from 'kesto/controls/color/ColorPanel'
import type { Section } from '../controls'

export default ((show) => {
  show('ColorPicker', new ColorPicker())
  show('with a color, without fields', new ColorPicker({ color: '#2b6cb0', showRgb: false, showHsv: false }))
  show('its panel', new ColorPanel({ value: '#2b6cb0' }))
  show('Transparency', new Transparency(), { width: 220 })
  show('with an opacity of 0.3', new Transparency({ alpha: 0.3 }), { width: 220 })
}) satisfies Section
