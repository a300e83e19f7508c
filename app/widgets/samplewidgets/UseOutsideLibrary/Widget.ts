import BaseWidget from 'kesto/BaseWidget'
import loadLibrary from 'kesto/loaderplugins/library-loader'

interface ElementList {
  on(type: string, listener: () => void): ElementList
  text(value: string): ElementList
}

/** Any library that finds elements by CSS class works. One from another server needs its digest after a "#". */
const libraryPath = 'libs/pick.js'

// biome-ignore lint/plugin: only the code that opens the widget imports this module
const $ = (await loadLibrary(libraryPath)) as (selector: string) => ElementList

/** Uses a library that isn't part of the application. */
export default class Widget extends BaseWidget {
  override startup(): void {
    super.startup()
    $('.kesto-widget-use-outside-library .map-id').on('click', () => alert(this.map.id))
    $('.kesto-widget-use-outside-library .my-title').text('This title was added by the outside library.')
  }
}
