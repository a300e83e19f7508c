import type Database from '../database/Database'
import Router from '../routes/Router'

const known = new WeakMap<Database, Router>()

/** Analyses have their own thread for routes, so that users who only want directions don't have to wait. */
export default function routerOf(database: Database): Router {
  const router = known.get(database) ?? new Router()
  known.set(database, router)
  return router
}
