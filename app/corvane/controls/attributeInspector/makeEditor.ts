/*
 * Chooses the editor for a field by a chain of checks in which the first match wins, so their
 * order matters. The domain comes from the options instead of the field, and serves as a list of
 * choices, as limits, or to format a read-only value.
 */
import { sanitizeHTML } from 'toolkit/html'
import type Domain from '../../layers/Domain'
import kindOf from '../../layers/fieldKinds'
import fieldText, { linkedText } from '../../layers/fieldText'
import ChoiceEditor from './ChoiceEditor'
import CustomEditor from './CustomEditor'
import DateEditor from './DateEditor'
import type FieldEditor from './FieldEditor'
import { type FieldInfo, stringOptions } from './layerInfos'
import NumberEditor from './NumberEditor'
import ReadOnlyValue from './ReadOnlyValue'
import RichTextFieldEditor from './RichTextFieldEditor'
import TextEditor from './TextEditor'

/** What an editor depends on besides its field. When this changes, the editor is replaced. */
export interface EditorOptions {
  domain: Domain | null
  isReadOnly: boolean
}

export default function makeEditor(
  { customField, field, format = field?.format, stringFieldOption: option, richTextPlugins }: FieldInfo,
  { domain, isReadOnly }: EditorOptions,
): FieldEditor {
  const { name, type } = field!
  const kind = kindOf(type)
  // A supplied control wins even if the field is read-only.
  if (customField) return new CustomEditor(customField)
  if (isReadOnly || kind === 'data') {
    const fields = [{ name, type, domain }]
    // The result is shown as markup, so rich text is sanitized first.
    return new ReadOnlyValue((value) =>
      option === stringOptions.richText
        ? sanitizeHTML(value)
        : linkedText(fieldText({ [name]: value }, name, { fields }, format)),
    )
  }
  // This precedes the checks by kind, so that numbers and dates with coded values also get a list.
  // An empty list falls through.
  if (domain?.codedValues?.length) return new ChoiceEditor(field!, domain.codedValues)
  if (kind === 'date') {
    const isDateOnly = field!.format?.dateFormat === 'shortDate'
    return new DateEditor(format?.time || /Time/.test(format?.dateFormat ?? ''), domain, isDateOnly)
  }
  // Without a domain, the null lets NumberEditor fall back to the range of the integer type.
  if (kind === 'number') return new NumberEditor(field!, domain)
  if (option === stringOptions.richText) return new RichTextFieldEditor(field!, richTextPlugins)
  return new TextEditor(field!, option === stringOptions.textArea)
}
