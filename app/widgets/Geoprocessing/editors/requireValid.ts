import type ValidationTextBox from 'toolkit/ValidationTextBox'

/** Throws an error and marks the field if its text is invalid, because it must not count as empty. */
export default function requireValid(box: ValidationTextBox): void {
  if (!box.isValid() && !box.reportValidity()) throw new Error(box.invalidMessage)
}
