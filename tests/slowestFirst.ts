import { BaseSequencer } from 'vitest/node'

/** Files that take much longer than their length tells. */
const slow =
  /\/(hostile|layouts|saved|widgets|translations|start|themes|examples|numbers|numberFields|analysis\/tools)\.test\.ts$/

type Files = Parameters<BaseSequencer['sort']>[0]

/** Were a slow file the last one to begin, the processors would rest until it ends. Otherwise long files come first. */
export default class SlowestFirst extends BaseSequencer {
  override async sort(files: Files) {
    const isSlow = ({ moduleId }: Files[number]) => Number(slow.test(moduleId))
    return (await super.sort(files)).sort((a, b) => isSlow(b) - isSlow(a))
  }
}
