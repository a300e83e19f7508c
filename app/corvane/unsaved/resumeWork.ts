import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import kernel from '../kernel'
import type CorvaneMap from '../map'
import { restore } from './copies'
import { countWaiting, keptKinds, leaveToOthers, news } from './keepWork'
import showWaitingWork from './showWaitingWork'

type Taker = (map: CorvaneMap) => Promise<void>

const forLayers = () => import('../controls/editing/saving/resumeEdits')

/** The modules that resume work, by its kind. */
const takers: Record<string, () => Promise<{ default: Taker }>> = {
  edit: forLayers,
  file: forLayers,
  report: () => import('../tasks/vettra/resumeReports'),
}

/** Milliseconds for a portal to recognize its user, before a notice says that work is waiting. */
const patience = 3000

/**
 * Resumes work that earlier pages of this application couldn't save, even if its user signs in later. Until then, a
 * notice on the map says that it is waiting.
 */
export default function resumeWork(map: CorvaneMap): void {
  let notice: Handle | undefined
  let turn = 0
  const restored = restore()
  const save = async (isStart = false) => {
    const own = ++turn
    await restored
    const kinds = [...keptKinds()]
    for (const load of new Set(kinds.flatMap((kind) => takers[kind] ?? []))) {
      const { default: take } = await load()
      await take(map)
    }
    const waiting = kinds.length ? await countWaiting() : new Map<string, number>()
    if (isStart && waiting.size) await new Promise((resolve) => setTimeout(resolve, patience))
    if (own !== turn || map.destroyed) return
    notice?.remove()
    notice = showWaitingWork(map, waiting)
  }
  const changeUser = () => {
    leaveToOthers()
    void save()
  }
  void save(true)
  const hearing = handles(
    kernel.id.on('credential-create', changeUser),
    kernel.id.on('credentials-destroy', changeUser),
    news.on('left', () => void save()),
    // Layers of slow services are added late.
    map.on('layer-add', ({ layer }) => layer.isGraphicsLayer && layer.url && void save()),
  )
  map.on('unload', () => hearing.remove())
}
