const { dataset } = document.getElementById('map')!

/** A page that is opened from a folder comes from no server: then it's the one that `npm start` begins. */
const server =
  dataset['server'] || (location.protocol === 'file:' ? 'http://localhost:8080' : location.origin)

const addressOf = (text = '') => (text.startsWith('/') ? server + text : text)

/** What stands at the page's map. */
export default {
  tiles: addressOf(dataset['tiles']),
  warnings: addressOf(dataset['warnings']),
  radar: addressOf(dataset['radar']),
  copyright: dataset['copyright'],
  /** The page of the tool that exported the map. */
  project: dataset['project'],
}
