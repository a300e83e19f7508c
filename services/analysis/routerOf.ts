import type Database from '../database/Database'
import Router from '../routes/Router'

const known = new WeakMap<Database, Router>()

/** Analyses have a thread of their own for ways through the streets: those who only want directions don't wait. */
export default function routerOf(database: Database): Router {
  const router = known.get(database) ?? new Router()
  known.set(database, router)
  return router
}
