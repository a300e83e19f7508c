import type Database from '../database/Database'
import Router from '../routes/Router'

const routers = new WeakMap<Database, Router>()

/** Analyses have their own thread for routes, so that users who only want directions don't have to wait. */
export default function routerOf(database: Database): Router {
  const router = routers.get(database) ?? new Router()
  routers.set(database, router)
  return router
}
