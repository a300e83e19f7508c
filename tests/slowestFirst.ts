import { BaseSequencer } from 'vitest/node'

/** Files that take much longer than their length suggests. */
const slowFiles =
  /\/(hostile|layouts|saved|widgets|translations|start|themes|examples|numbers|numberFields|analysis\/tools)\.test\.ts$/

type Files = Parameters<BaseSequencer['sort']>[0]

/** Runs slow files first, and then long ones. If a slow file came last, most processors would be idle until it ends. */
export default class SlowestFirst extends BaseSequencer {
  override async sort(files: Files) {
    const isSlow = ({ moduleId }: Files[number]) => Number(slowFiles.test(moduleId))
    return (await super.sort(files)).sort((a, b) => isSlow(b) - isSlow(a))
  }
}
