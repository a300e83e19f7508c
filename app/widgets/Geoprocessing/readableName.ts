import { escapeHTML } from 'toolkit/template'

/** Markup for a name that services use, such as "corvaneJobExecuting": people see what it says, "Executing". */
export default function readableName(name: string): string {
  return escapeHTML(name).replace(/^corvane(Job)?(?=[A-Z])/, '<span hidden>$&</span>')
}
