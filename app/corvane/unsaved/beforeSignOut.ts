import kernel from '../kernel'

/** Delays signing out until the work has ended, so that it arrives under the name of the user who sent it. */
export default function beforeSignOut<T>(work: Promise<T>): Promise<T> {
  const hearing = kernel.id.on('signing-out', ({ until }) => void until.push(work))
  const end = () => hearing.remove()
  work.then(end, end)
  return work
}
