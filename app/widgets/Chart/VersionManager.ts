import type { ChartKind } from 'kesto/controls/Chart'
import BaseVersionManager from 'kesto/shared/BaseVersionManager'
import type ChartConfig from './ChartConfig'
import type { ChartTask } from './ChartConfig'
import palettes from './common/palettes'

/** A task as the first version stored it. */
interface FirstTask extends ChartTask {
  types?: ChartKind[]
  colors?: string[]
}

export default class VersionManager extends BaseVersionManager<ChartConfig> {
  override versions = [
    { version: '1.0' },
    {
      version: '1.1',
      upgrader: (config: ChartConfig) => {
        for (const task of config.charts ?? []) addTypeSettings(task)
        return config
      },
    },
    { version: '1.2' },
    { version: '1.3' },
    { version: '1.4' },
  ]
}

/** Gives each chart type its own colors and axes. A task that already has them isn't changed. */
function addTypeSettings(task: FirstTask): void {
  const { types, colors, mode, valueFields } = task
  if (!types || !colors) return
  delete task.types
  delete task.colors
  const hasMultipleSeries = (mode === 'feature' || mode === 'category') && valueFields?.length !== 1
  for (const kind of types) {
    task[kind] =
      kind === 'pie'
        ? { label: true, colors: [...palettes.c1] }
        : {
            horizontalAxis: true,
            verticalAxis: true,
            colors: hasMultipleSeries ? [...palettes.c1] : colors.slice(0, 1),
          }
  }
}
