const { dataset } = document.getElementById('map')!

/** A page that was opened from a folder has no server, so it uses the one that `npm start` starts. */
const server =
  dataset['server'] || (location.protocol === 'file:' ? 'http://localhost:8080' : location.origin)

const completeUrl = (text = '') => (text.startsWith('/') ? server + text : text)

/** The settings in the data attributes of the page's map element. */
export default {
  tiles: completeUrl(dataset['tiles']),
  warnings: completeUrl(dataset['warnings']),
  radar: completeUrl(dataset['radar']),
  copyright: dataset['copyright'],
  /** The website of the tool that exported the map. */
  project: dataset['project'],
}
