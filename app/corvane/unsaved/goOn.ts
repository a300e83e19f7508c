import kernel from '../kernel'
import type CorvaneMap from '../map'
import { hasKept } from './keepWork'

/** Goes on with what earlier pages of this application couldn't save, also with that of somebody who signs in later. */
export default function goOn(map: CorvaneMap): void {
  const save = async () => {
    if (!hasKept()) return
    const { default: saveKept } = await import('../controls/editing/saving/goOn')
    await saveKept(map)
  }
  void save()
  const signedIn = kernel.id.on('credential-create', () => void save())
  map.on('unload', () => signedIn.remove())
}
