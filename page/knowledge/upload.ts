import { parseJson } from '../../common/json'
import { type UploadLine, type UploadProgress, type UploadResult, uploadDocument } from '../../common/knowledge'
import { linesIn, textPieces } from '../../common/lines'
import type { SentBody } from '../../common/route'
import { offlineError, refusalText } from '../account/call-service'
import { newIdleTimeout } from '../account/idle-timeout'
import { askCloud } from '../chat/client'
import type { RequestError } from '../chat/errors'
import type { ModelRequest } from '../chat/request'
import { translatedError } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { skillsDiretivaParaAnalise } from '../skills/prompt'

/** How long sending the whole document may take, in ms. */
const UPLOAD_TIMEOUT_MS = 300_000

/** The pause before another attempt, in ms, while the account has as many analyses as the service allows, on any device. */
const RETRY_AFTER_MS = 3000

const noAnswerError = () => translatedError('A análise parou de responder. Tente de novo.')

/** The lines of a response, each as soon as it has arrived. */
export const responseLines = (body: ReadableStream<Uint8Array>) =>
  linesIn(textPieces(body, error => (error instanceof TypeError ? offlineError() : error)))

const incompleteError = () => translatedError('Resposta incompleta do servidor.')

/** Reads a response that is one JSON object, in which all fields are optional. */
const readWholeResponse = async (response: Response, scope: UploadResult['scope']): Promise<UploadResult> => ({
  fim: true,
  key: '',
  nodes: 0,
  edges: 0,
  resumo: '',
  md: '',
  scope,
  charsTotal: 0,
  charsAnalyzed: 0,
  visao: { nodes: [], edges: [] },
  // A proxy may have answered in the service's place.
  ...(await response.json().catch(() => Promise.reject(incompleteError()))),
})

/** Has the service analyse a document or a web page. Rejects if the service is silent for too long. */
export const upload = async (
  body: Omit<SentBody<typeof uploadDocument.body>, 'lang'>,
  request: ModelRequest,
  { signal, onProgress }: { signal: AbortSignal; onProgress: (progress: UploadProgress) => void },
): Promise<UploadResult> => {
  const idleTimeout = newIdleTimeout(noAnswerError)
  try {
    const lang = (services.coop?.hostLang() ?? state.i18nLang) as SentBody<typeof uploadDocument.body>['lang']
    const skillsTexto = skillsDiretivaParaAnalise('analise') || undefined
    const fullBody = { skillsTexto, ...body, lang }
    const send = async (): Promise<Response> => {
      idleTimeout.restart(UPLOAD_TIMEOUT_MS)
      const response = await askCloud(
        uploadDocument,
        fullBody,
        request,
        AbortSignal.any([signal, idleTimeout.signal]),
      ).catch((error: RequestError) => {
        // A proxy responds like this when the service can't be reached.
        if (error.status! >= 502) throw offlineError()
        if (error.status !== 429) throw error
      })
      return response ?? new Promise(done => setTimeout(done, RETRY_AFTER_MS)).then(send)
    }
    const response = await send()
    if (!response.headers.get('Content-Type')?.includes('ndjson')) return await readWholeResponse(response, body.scope)
    for await (const text of responseLines(response.body!)) {
      idleTimeout.restart()
      const line = parseJson<UploadLine>(text)
      if (!line) continue
      if ('error' in line) throw new Error(refusalText(line))
      if ('fim' in line) return line
      onProgress(line)
    }
  } finally {
    idleTimeout.end()
  }
  throw incompleteError()
}
