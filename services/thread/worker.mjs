import { tsImport } from 'tsx/esm/api'

await tsImport('./answer.ts', import.meta.url)
