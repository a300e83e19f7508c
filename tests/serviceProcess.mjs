// The services in a process of their own, as the test that starts it wants them; it hears where they are.
import { register } from 'tsx/esm/api'

register()
const { startServices } = await import('../services/main.ts')
const { address, close } = await startServices(JSON.parse(process.argv[2]))
process.send({ address })
// Nobody needs them when the test has gone.
process.once('disconnect', () => close().then(() => process.exit()))
