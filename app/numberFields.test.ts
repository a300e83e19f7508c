import NumbersField from 'corvane/controls/analysis/fields/NumbersField'
import NumberEditor from 'corvane/controls/attributeInspector/NumberEditor'
import Field from 'corvane/layers/Field'
import type ClassBreaksRenderer from 'corvane/renderers/ClassBreaksRenderer'
import type SimpleMarkerSymbol from 'corvane/symbols/SimpleMarkerSymbol'
import RendererChooser from 'kesto/controls/RendererChooser'
import SymbolChooser from 'kesto/controls/SymbolChooser'
import boxFactories from 'kesto/filter/boxFactories'
import DistanceBox from 'kesto/incident/DistanceBox'
import freshPage from 'kesto/testPage'
import type Control from 'toolkit/Control'
import { locale } from 'toolkit/i18n'
import NumberBox from 'toolkit/NumberBox'
import { writeNumber } from 'toolkit/numbers'
import { afterEach, expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import RecordRows from 'widgets/Geoprocessing/editors/RecordRows'

afterEach(() => {
  locale.current = 'en'
})

const description = { name: 'WIDTH', type: 'corvaneFieldTypeDouble' } as const
const filterField = { ...description, alias: 'Width', displayName: 'Width', shortType: 'number' as const }

/** Every control for numbers, with its label and a function that returns what it would store. */
const controls: Record<string, () => [control: Control, label: string | null, stored: () => unknown]> = {
  'a setting': () => {
    const box = new NumberBox({ label: 'Width' })
    return [box, 'Width', () => box.getValue()]
  },
  'an attribute': () => {
    const editor = new NumberEditor(new Field(description))
    return [editor, null, () => editor.getValue()]
  },
  'a filter': () => {
    const box = boxFactories.number({ field: filterField, fields: [filterField], url: '', label: 'Width' })
    return [box.control, 'Width', () => box.read()]
  },
  'a record for a geoprocessing task': () => {
    const rows = new RecordRows([description], [])
    return [rows, null, () => rows.records[0]?.['WIDTH']]
  },
  'the size of a symbol': () => {
    const chooser = new SymbolChooser({ type: 'marker' })
    return [chooser, 'Size', () => (chooser.getSymbol() as SimpleMarkerSymbol).size]
  },
  'the classes of a renderer': () => {
    const chooser = new RendererChooser({ type: 'fill', fields: ['WIDTH'] })
    chooser.rendererSelect.value = 'color'
    chooser.rendererSelect.dispatchEvent(new Event('change'))
    chooser.maxDomain.setValue(1e6)
    return [chooser, 'Lowest value', () => (chooser.getRenderer() as ClassBreaksRenderer).infos[0]?.minValue]
  },
  'a distance': () => {
    const range = { minimum: 0, maximum: 1e6 }
    const box = new DistanceBox({ id: 'distance', label: 'Width', unit: 'm', range, value: 0 })
    return [box, null, () => box.value]
  },
  'an analysis tool': () => {
    const field = new NumbersField('Width')
    return [field, null, () => field.read()]
  },
}

/** What the user types, and the number that it means on a page in German, French, Arabic, and English. */
const inputs: [text: string, expected: number[]][] = [
  ['1,5', [1.5, 1.5, 1.5, 1.5]],
  ['2,1', [2.1, 2.1, 2.1, 2.1]],
  ['١٢٫٥', [12.5, 12.5, 12.5, 12.5]],
  ['1.234,5', [1234.5, 1234.5, 1234.5, 1234.5]],
  ['1 234,5', [1234.5, 1234.5, 1234.5, 1234.5]],
  ['1.000', [1000, 1000, 1, 1]],
]

test.for(
  Object.keys(controls).flatMap((kind) =>
    ['de', 'fr', 'ar-eg', 'en'].map((language, index) => [kind, language, index] as const),
  ),
)(
  '%s in %s accepts numbers as users write them, and shows how it reads ambiguous ones',
  async ([kind, language, index]) => {
    locale.current = language
    const [control, label, readValue] = controls[kind]!()
    control.placeAt(freshPage())
    const input = label ? page.getByLabelText(label).first() : page.getByRole('textbox').first()
    for (const [text, expected] of inputs) {
      // Symbols can't be that large.
      const number = kind.includes('symbol') ? Math.min(200, expected[index]!) : expected[index]!
      const shown = writeNumber(number)
      await userEvent.fill(input, text)
      const hint = (input.element() as HTMLElement).nextElementSibling!.textContent
      if (text === '1.000') expect(hint).toBe(`= ${shown}`)
      await userEvent.tab()
      expect(readValue(), text).toBe(number)
      await expect.element(input).toHaveValue(shown)
    }
    control.destroy()
  },
)
