/** A minimal application with the map of the sample town. Tests add their widgets to it. */
const town = {
  pfbVersion: '2.0',
  portalUrl: '/portal',
  theme: { name: 'BillboardTheme', styles: ['default'] },
  map: { itemId: 'demonstration', position: { left: 0, top: 0, right: 0, bottom: 0 } },
}
export default town

/** The town's map below a theme's header. */
export const mapBelowHeader = {
  itemId: 'demonstration',
  position: { left: 0, top: 48, right: 0, bottom: 0 },
}

export const headerOf = (theme: string, config?: object) => ({
  id: 'header',
  uri: `themes/${theme}/widgets/HeaderController/Widget`,
  position: { left: 0, top: 0, right: 0, height: 48, relativeTo: 'browser' },
  ...(config && { config }),
})
