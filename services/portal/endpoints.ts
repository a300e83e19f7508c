import type { Endpoints } from '../Endpoints'
import community from './community'
import content from './content'
import groups from './content/groups'
import feeds from './feeds'
import generate from './generate'
import generateToken, { maxTokenMinutes } from './generateToken'
import registerHomePage from './homePage'
import registerInfo from './info'
import registerItemFile from './itemFile'
import registerItemPage from './itemPage'
import oauth from './oauth'
import type Portal from './Portal'
import publish from './publish'
import SignOuts from './SignOuts'
import search from './search'
import self from './self'
import registerServiceSignIn from './serviceSignIn'
import registerStaticImages from './staticImages'
import Tokens from './Tokens'
import Users from './Users'
import registerUserPage from './userPage'

const operations = [self, community, search, content, publish, generate, generateToken, oauth, feeds]

/** Routes that depend on items: the portal, hosted services, and geoprocessing tasks. */
const itemRoutes = /^\/(portal|demo)(\/|$)|\/GPServer(\/|$)/i

/** The portal's routes that depend on who is signed in with the browser. */
const sessionRoutes = /^\/portal(\/home|$)|\/oauth2\//

/** Items, users, and sign-in, all under one URL. Its older form without `/rest` works the same way. */
const registerPortal: Endpoints = (server, context) => {
  const { settings, items } = context
  // Another process may have changed items or services in the meantime.
  server.addHook('onRequest', async ({ routeOptions }) => {
    if (itemRoutes.test(routeOptions.url ?? ''))
      await Promise.all([items.refresh(), context.catalog.refresh()])
  })
  const users = new Users(settings, context.stores.counts)
  const signOuts = new SignOuts(context.stores.archive('sessions'), maxTokenMinutes * 60_000)
  server.addHook('onRequest', async ({ routeOptions }) => {
    if (sessionRoutes.test(routeOptions.url ?? '')) await signOuts.refresh()
  })
  const tokens = new Tokens(settings.tokenSecret, users, signOuts)
  const portal: Portal = { context, users, tokens, signOuts, items, groups }
  for (const prefix of ['/portal/sharing/rest', '/portal/sharing']) {
    server.register(
      async (scope) => {
        for (const register of operations) register(scope, portal)
      },
      { prefix },
    )
  }
  registerInfo(server)
  registerHomePage(server, portal)
  registerItemPage(server, portal)
  registerItemFile(server, portal)
  registerServiceSignIn(server, portal)
  registerStaticImages(server)
  registerUserPage(server, portal)
}

export default registerPortal
