import FeatureLayer from 'corvane/layers/FeatureLayer'
import freshPage from 'kesto/testPage'
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { MapLayer } from './mapLayers'
import texts from './nls/strings.json'
import ValueForm from './ValueForm'

test('typing replaces the placeholder for different values, wherever the cursor is', async () => {
  const fields = [{ name: 'STREET', type: 'corvaneFieldTypeString', alias: 'Street' }]
  const features = ['Oak', 'Lime'].map((STREET) => ({ attributes: { STREET }, geometry: { x: 0, y: 0 } }))
  const layer = new FeatureLayer({
    layerDefinition: { name: 'Lamps', geometryType: 'corvaneGeometryPoint', fields },
    featureSet: { features },
  })
  const form = new ValueForm(texts, [{ name: 'STREET', alias: 'Street' }]).placeAt(freshPage())
  form.show({ layer, fieldInfos: [{ fieldName: 'STREET' }] } as unknown as MapLayer, layer.graphics)
  await userEvent.click(page.getByRole('textbox', { name: 'Street' }))
  await userEvent.keyboard('{End}Elm{Tab}')
  expect(form.values).toEqual({ STREET: 'Elm' })
  form.destroy()
})
