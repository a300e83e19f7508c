import readLayouts, { hasText, type Layout } from '../../printing/layouts'
import task from '../Task'

export default task({
  label: 'Get Layout Templates Info',
  description: 'Lists the available print layouts and their elements.',
  allowsGet: true,
  inputs: {
    Layout_Templates_Folder: { label: 'Folder', dataType: 'GPString', optional: true },
  },
  outputs: { Output_JSON: { label: 'Layouts', dataType: 'GPString' } },
  run: (_, { context }) => ({ Output_JSON: readLayouts(context.folder).map(describe) }),
})

function describe(layout: Layout) {
  const { name, page, map, legend, customTexts = {} } = layout
  return {
    layoutTemplate: name,
    pageSize: page,
    pageUnits: 'MILLIMETER',
    // The size of the map on the sheet.
    activeDataFrameSize: map.slice(2),
    layoutOptions: {
      hasTitleText: hasText(layout, 'title'),
      hasAuthorText: hasText(layout, 'author'),
      hasCopyrightText: hasText(layout, 'copyright'),
      hasLegend: !!legend,
      customTextElements: Object.entries(customTexts).map(([element, text]) => ({ [element]: text })),
    },
  }
}
