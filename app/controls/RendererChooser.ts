import ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import RendererChooser from 'kesto/controls/RendererChooser'
import type { Section } from '../controls'

const fields = ['NAME', 'POPULATION', 'KIND']

export default ((show) => {
  show('areas', new RendererChooser({ type: 'fill', fields }))
  const renderer = new ClassBreaksRenderer(null, 'POPULATION')
  for (const [i, size] of [10, 18, 28, 40].entries()) {
    const outline = new SimpleLineSymbol('solid', '#fff', 1)
    renderer.addBreak(i * 1000, i * 1000 + 1000, new SimpleMarkerSymbol('circle', size, outline, '#2b6cb0'))
  }
  show('places by size', new RendererChooser({ renderer, fields }))
  const values = show('lines by value', new RendererChooser({ type: 'line', fields }))
  values.rendererSelect.value = 'unique'
  values.rendererSelect.dispatchEvent(new Event('change'))
  for (const _ of fields) values.btnAddUniqueValue.click()
}) satisfies Section
