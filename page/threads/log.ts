import { filled } from '../../common/text'
import { t } from '../kernel/language'
import { dateText, type LogEntry, type Thread } from './thread'

export const addLog = (thread: Thread, type: string, text: string, values?: LogEntry['values']) => {
  const entry: LogEntry = { type, text: filled(text, values), time: dateText(), ...(values && { form: text, values }) }
  thread.logs.push(entry)
  return entry
}

/** Stored entries may still call a project a folder. */
export const logText = ({ text, form = text, values }: LogEntry) =>
  t(form.replace('Movida para a pasta:', 'Movida para o projeto:'), values)
