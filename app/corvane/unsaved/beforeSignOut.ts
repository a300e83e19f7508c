import kernel from '../kernel'

/** What is on its way arrives under the name of whoever sent it: they are signed out once it has ended. */
export default function beforeSignOut<T>(work: Promise<T>): Promise<T> {
  const hearing = kernel.id.on('signing-out', ({ until }) => void until.push(work))
  const end = () => hearing.remove()
  work.then(end, end)
  return work
}
