import type ImageTile from 'ol/ImageTile'
import type TileImage from 'ol/source/TileImage'
import showNotice from '../notices'

const timeout = 30_000

/** Shows a notice if images from a source don't load. */
export default function reportImageErrors(source: TileImage, name: string): void {
  source.setTileLoadFunction((tile, url) => {
    const image = (tile as ImageTile).getImage() as HTMLImageElement
    image.src = url
    setTimeout(() => image.complete || (image.src = 'data:,'), timeout)
  })
  source.on('tileloaderror', () =>
    showNotice(name, `Parts of the ${name} could not be loaded.`, () => {
      showNotice(name)
      source.refresh()
    }),
  )
}
