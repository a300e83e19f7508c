import type ValidationTextBox from 'toolkit/ValidationTextBox'

/** What can't be read is no value of any kind: marks the field, and fails with what is wrong. */
export default function requireValid(box: ValidationTextBox): void {
  if (!box.isValid() && !box.reportValidity()) throw new Error(box.invalidMessage)
}
