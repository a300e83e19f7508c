import { escapeHTML } from 'toolkit/template'

/** Returns HTML for a service's name, such as "corvaneJobExecuting", of which only "Executing" is visible. */
export default function readableName(name: string): string {
  return escapeHTML(name).replace(/^corvane(Job)?(?=[A-Z])/, '<span hidden>$&</span>')
}
