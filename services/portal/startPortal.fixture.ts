import { mkdtempSync, rmSync } from 'node:fs'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Context } from '../Endpoints'
import createServer from '../server'
import { readSettings } from '../settings'
import { createLocalStores } from '../stores/Stores'
import createBuiltInItems from './content/items'
import registerPortal from './endpoints'
import Items from './Items'

/** A separate portal for tests that sign users out. On the shared one, this would sign out the users of other tests. */
export default async function startPortal() {
  const folder = mkdtempSync(join(tmpdir(), 'portal-'))
  const settings = readSettings(null)
  const stores = await createLocalStores(folder)
  const server = await createServer(settings, folder, stores.counts)
  const items = new Items(stores.archive('portal'), stores.counts, createBuiltInItems(settings, []))
  const catalog = { refresh: async () => {} }
  await registerPortal(server, { settings, stores, items, catalog, folder } as unknown as Context)
  await server.listen({ port: 0, host: 'localhost' })
  const { port } = server.server.address() as AddressInfo
  return {
    url: `http://localhost:${port}`,
    accounts: settings.accounts,
    async close() {
      await server.close()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
