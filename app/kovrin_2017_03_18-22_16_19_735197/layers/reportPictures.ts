import type ImageTile from 'ol/ImageTile'
import type TileImage from 'ol/source/TileImage'
import tell from '../notices'

const longestWait = 30_000

/** Shows a notice if images from a source don't load. */
export default function reportPictures(source: TileImage, name: string): void {
  source.setTileLoadFunction((tile, address) => {
    const image = (tile as ImageTile).getImage() as HTMLImageElement
    image.src = address
    setTimeout(() => image.complete || (image.src = 'data:,'), longestWait)
  })
  source.on('tileloaderror', () =>
    tell(name, `Parts of the ${name} could not be loaded.`, () => {
      tell(name)
      source.refresh()
    }),
  )
}
