// Runs the services in a separate process, with options from the test that starts it, and sends it their URL.
import { register } from 'tsx/esm/api'

register()
// Each thread adds listeners to these streams.
for (const stream of [process.stdout, process.stderr]) stream.setMaxListeners(50)
const { startServices } = await import('../services/main.ts')
const { url, close } = await startServices(JSON.parse(process.argv[2]))
const end = () => close().then(() => process.exit())
// Stop when the test has ended. Without a test, this process only creates the data that all services begin with.
if (process.connected) process.once('disconnect', end).send({ url })
else end()
