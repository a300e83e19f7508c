import './env'
import './simpleLoader'
import { initApp } from 'kesto/main'
import appUrl from 'toolkit/appUrl'
import { loadBundle, locale, type Texts } from 'toolkit/i18n'
import { loadingTexts } from 'toolkit/Loading'
import { _setRTL } from './env'

declare global {
  /** Makes the start page show that the application couldn't be loaded. */
  function showStartFailure(): void
  /** Loads all of the page's files from the server again, and returns whether the server can be reached. */
  function reloadFiles(): Promise<boolean>
  var loadingCallback: ((url: string, loadedCount: number, totalCount: number) => void) | undefined
}

export default async function start(): Promise<void> {
  if (redirectToBuilder()) return
  _setRTL(locale.current)
  if (path === false) {
    console.error('no path.')
    showStartFailure()
    return
  }
  // The default IDs of the page's elements. A page with other elements sets theirs in `kestoConfig` beforehand.
  const elementIds = {
    loadingId: 'main-loading',
    mainPageId: 'main-page',
    layoutId: 'kesto-layout-manager',
    mapId: 'map',
  }
  globalThis.kestoConfig = Object.assign(elementIds, globalThis.kestoConfig)

  const steps: [string, () => Promise<unknown>][] = [
    ['kesto/nls/main.json', async () => useTexts(await loadBundle(appUrl('kesto/nls/main.json')))],
    ['libs/main.js', () => importFile('libs/main.js')],
    ['dynamic-modules/preload.js', () => importFile('dynamic-modules/preload.js')],
  ]
  let count = 0
  const loads = steps.map(async ([name, load]) => {
    const result = await load()
    globalThis.loadingCallback?.(name, ++count, steps.length)
    return result
  })
  try {
    await Promise.all(loads)
    if (!getComputedStyle(document.documentElement).getPropertyValue('--kesto-styles'))
      throw new Error('The style sheet of the application is missing or cut off.')
    initApp()
  } catch (error) {
    console.error(error)
    showStartFailure()
  }
}

function useTexts(texts: Texts): void {
  globalThis.kestoNls = texts as typeof kestoNls
  // Some code looks for the filter's error messages among its other texts.
  Object.assign(kestoNls.filterBuilder, kestoNls.filterBuilder.error)
  Object.assign(loadingTexts, kestoNls.waiting)
}

/** Imports a file that a deployment can replace. The build leaves these files as they are. */
function importFile(file: string): Promise<unknown> {
  return import(/* @vite-ignore */ appUrl(file))
}

/** A link for editing an application opens the builder instead of the viewer. */
function redirectToBuilder(): boolean {
  const { edit, appid } = queryObject
  if (globalThis.isKV || !location.pathname.includes('/apps/panelview') || edit !== 'true' || !appid)
    return false
  location.replace(location.href.replace('/apps/panelview', '/apps/panelforge'))
  return true
}
