import type { EngineEvent } from '../../common/coding'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { renewDeviceToken } from './device'
import { lineOf, takeEvent } from './events'
import { toolEnds } from './moments'
import { projectOf } from './project'
import { codeRenderStatus } from './status'
import { turnEnded } from './turn'

/** Whatever an engine says comes in here, for every project alike. */
const codeAoEvento = (event: EngineEvent) => {
  if (event.type === 'device-token.refused') {
    return void renewDeviceToken().catch(error => codeRenderStatus((error as Error).message, 'erro'))
  }
  const project = projectOf(event.data.sessionID)
  // A session that nobody has any more.
  if (!project) return
  takeEvent(project, event)
  if (event.type === 'session.next.tool.success') {
    const line = lineOf(project, event.data.callID)
    if (line) for (const { follow } of toolEnds.rows) void follow(project, line)
  }
  if (event.type === 'session.idle') turnEnded(project, event.data.turno)
  // What only grows is drawn as it comes.
  if (!event.type.endsWith('.delta')) redraw()
}

const { onEvent, onError } = window.velmoraCode!
onEvent(codeAoEvento)
onError(text => codeRenderStatus(t('Erro no motor: {motivo}', { motivo: t(text) }), 'erro'))
