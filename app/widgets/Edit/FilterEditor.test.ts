/*
 * Checks how the filter changes a template picker in the browser: which templates it lists,
 * whether they are grouped and what stays selected. The test is one long session, so each step
 * starts with the text, layer and selection that the step before left. The names and IDs are
 * chosen to clash with the option for all layers and with the syntax of patterns.
 */
import TemplatePicker from 'corvane/controls/editing/TemplatePicker'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import 'kesto/testPage'
import { afterEach, expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import FilterEditor from './FilterEditor'

let picker: TemplatePicker
let filter: FilterEditor
afterEach(() => {
  filter.destroy()
  picker.destroy()
})

function createLayer(id: string, name: string, templates: string[]): FeatureLayer {
  const symbol = { type: 'corvaneSMS', style: 'corvaneSMSCircle', size: 8, color: [0, 0, 0, 255] }
  const featureLayer = new FeatureLayer(
    {
      layerDefinition: {
        name,
        geometryType: 'corvaneGeometryPoint' as const,
        drawingInfo: { renderer: { type: 'simple', symbol } },
        templates: templates.map((label) => ({ name: label, prototype: { attributes: {} } })),
      } as never,
    },
    { id },
  )
  return featureLayer
}

const labels = () =>
  [...picker.domNode.querySelectorAll('.cell')].map(({ textContent }) => textContent!.trim())
const groups = () => picker.domNode.querySelectorAll('.groupName').length

test('filters the templates by layer, and by a pattern in their names', async () => {
  const layers = [
    createLayer('a', 'All', ['Street lamp', 'Pole']),
    createLayer('all', 'Trees', ['TREE', 'a(b']),
  ]
  picker = new TemplatePicker({ featureLayers: layers }).placeAt(document.body)
  picker.startup()
  // The templates may not be listed right after startup, so this waits for all four.
  await expect.poll(() => labels().length).toBe(4)
  const nls = {
    featureLayers: 'Layers',
    all: 'All',
    searchTemplates: 'Search',
    noAvailableTempaltes: 'None is called that',
  }
  const widget = { editor: { templatePicker: picker }, nls, _layerObjectsParaForTempaltePicker: layers }
  filter = new FilterEditor({ _editWidget: widget }).placeAt(document.body, 'first')
  const { selectDropDown, filterTextBox } = filter
  expect(groups()).toBe(2)

  await userEvent.type(filterTextBox, 'tree')
  // The pattern matches anywhere and ignores case, so "Street lamp" is found too. Filtered results
  // have no group headings.
  expect([labels(), groups()]).toEqual([['Street lamp', 'TREE'], 0])
  await userEvent.fill(filterTextBox, '^pol')
  expect(labels()).toEqual(['Pole'])
  // The arrow key moves the focus from the text box to the grid, where Enter selects the template.
  await userEvent.keyboard('{ArrowDown}{Enter}')
  expect(picker.getSelected()!.template!.name).toBe('Pole')

  // While the user is still typing a pattern, the last results stay.
  await userEvent.fill(filterTextBox, 'a(')
  // The open parenthesis starts a group that is never closed, so the results for `^pol` remain.
  expect([labels(), filterTextBox.ariaInvalid]).toEqual([['Pole'], 'true'])
  await userEvent.fill(filterTextBox, 'a\\(')
  expect([labels(), filterTextBox.ariaInvalid]).toEqual([['a(b'], 'false'])
  // The selected template is no longer listed, but only a change of layer clears the selection.
  expect(picker.getSelected()!.template!.name).toBe('Pole')

  // A layer named "All" isn't the option for all layers.
  await userEvent.selectOptions(selectDropDown, 'a')
  // The pattern still applies after the change of layer, and neither "Street lamp" nor "Pole"
  // contains "a(".
  expect([picker.getSelected(), labels()]).toEqual([null, []])
  expect(picker.grid.domNode.textContent).toBe('None is called that')
  await userEvent.fill(filterTextBox, '')
  // A single layer gets no heading, even without a pattern.
  expect([labels(), groups()]).toEqual([['Street lamp', 'Pole'], 0])
  // Chosen by position, because the value "all" is also the second layer's ID. A change made by
  // code fires no event, so the test sends one.
  selectDropDown.selectedIndex = 0
  selectDropDown.dispatchEvent(new Event('change'))
  expect([labels().length, groups()]).toEqual([4, 2])
})
