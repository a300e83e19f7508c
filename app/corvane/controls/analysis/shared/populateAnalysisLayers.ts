import type Select from '../form/Select'
import { getStepNumber } from './stepNumbers'
import getAnalysisTexts from './texts'

type Layer = { name?: string }

interface Form {
  get(name: string): unknown
  domNode?: HTMLElement | null
  _titleRow: HTMLElement
  _analysisLabelRow: HTMLElement
  _selectAnalysisRow: HTMLElement
  _analysisSelect: Pick<Select, 'addOption' | 'required'>
}

/** Lets the user select the layer to analyze. `posIncrement` shifts the values of the options. */
export default function populateAnalysisLayers(
  control: Form | null | undefined,
  selectedName: string,
  listName: string,
  { chooseLabel, posIncrement = 0 }: { chooseLabel?: boolean; posIncrement?: number } = {},
): void {
  if (!control) return
  control._titleRow.hidden = true
  control._analysisLabelRow.hidden = control._selectAnalysisRow.hidden = false
  if (control.domNode) getStepNumber(control.domNode)
  const selected = control.get(selectedName) as Layer | null | undefined
  const layers = (control.get(listName) ?? []) as Layer[]
  // Two layers may have the same name.
  const selectedLayer = selected
    ? layers.includes(selected)
      ? selected
      : layers.find(({ name }) => name === selected.name)
    : null
  const firstValue = posIncrement + (chooseLabel ? 1 : 0)
  control._analysisSelect.addOption([
    ...(chooseLabel ? [{ value: -1, label: getAnalysisTexts().chooseLabel }] : []),
    ...layers.map((layer, index) => ({
      value: firstValue + index,
      label: layer.name ?? '',
      ...(layer === selectedLayer && { selected: true }),
    })),
  ])
  control._analysisSelect.required = true
}
