import { tsImport } from 'tsx/esm/api'

await tsImport('./handleTasks.ts', import.meta.url)
