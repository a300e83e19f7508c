import type ValidationTextBox from 'toolkit/ValidationTextBox'

/** What can't be read is no value of any kind: marks the field, and fails with what is wrong. */
export default function insistOn(box: ValidationTextBox): void {
  if (!box.isValid() && !box.insist()) throw new Error(box.invalidMessage)
}
