// The services in a process of their own, as the test that starts it wants them; it hears where they are.
import { register } from 'tsx/esm/api'

register()
// Each thread writes to them.
for (const stream of [process.stdout, process.stderr]) stream.setMaxListeners(50)
const { startServices } = await import('../services/main.ts')
const { address, close } = await startServices(JSON.parse(process.argv[2]))
const end = () => close().then(() => process.exit())
// Nobody needs them when the test has gone, nor where none has started them: then the data are made, which all begin with.
if (process.connected) process.once('disconnect', end).send({ address })
else end()
