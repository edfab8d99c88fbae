import { parsed } from '../../common/json'
import { type UploadLine, type UploadProgress, type UploadResult, uploadDocument } from '../../common/knowledge'
import { linesIn, textIn } from '../../common/lines'
import type { Given } from '../../common/route'
import { offline, refusalText } from '../account/ask'
import { newSilence } from '../account/silence'
import { askCloud } from '../chat/client'
import type { RequestError } from '../chat/errors'
import type { ModelRequest } from '../chat/request'
import { failure } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { skillsDiretivaParaAnalise } from '../skills/prompt'

/** How long sending the whole document may take, in ms. */
const ARRIVAL = 300_000

/** The pause before another attempt, in ms, while the account has as many analyses as the service allows, on any device. */
const AGAIN = 3000

const silent = () => failure('A análise parou de responder. Tente de novo.')

/** The lines of a response, each as soon as it has arrived. */
export const linesOf = (body: ReadableStream<Uint8Array>) =>
  linesIn(textIn(body, error => (error instanceof TypeError ? offline() : error)))

const incomplete = () => failure('Resposta incompleta do servidor.')

/** Reads a response that is one JSON object, in which all fields are optional. */
const wholeAnswer = async (answer: Response, scope: UploadResult['scope']): Promise<UploadResult> => ({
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
  ...(await answer.json().catch(() => Promise.reject(incomplete()))),
})

/** Has the service analyse a document or a web page. Rejects if the service is silent for too long. */
export const upload = async (
  body: Omit<Given<typeof uploadDocument.body>, 'lang'>,
  request: ModelRequest,
  { signal, tell }: { signal: AbortSignal; tell: (progress: UploadProgress) => void },
): Promise<UploadResult> => {
  const quiet = newSilence(silent)
  try {
    const lang = (services.coop?.hostLang() ?? state.i18nLang) as Given<typeof uploadDocument.body>['lang']
    const skillsTexto = skillsDiretivaParaAnalise('analise') || undefined
    const asked = { skillsTexto, ...body, lang }
    const send = async (): Promise<Response> => {
      quiet.heard(ARRIVAL)
      const answer = await askCloud(uploadDocument, asked, request, AbortSignal.any([signal, quiet.signal])).catch(
        (error: RequestError) => {
          // A proxy responds like this when the service can't be reached.
          if (error.status! >= 502) throw offline()
          if (error.status !== 429) throw error
        },
      )
      return answer ?? new Promise(done => setTimeout(done, AGAIN)).then(send)
    }
    const answer = await send()
    if (!answer.headers.get('Content-Type')?.includes('ndjson')) return await wholeAnswer(answer, body.scope)
    for await (const text of linesOf(answer.body!)) {
      quiet.heard()
      const line = parsed<UploadLine>(text)
      if (!line) continue
      if ('error' in line) throw new Error(refusalText(line))
      if ('fim' in line) return line
      tell(line)
    }
  } finally {
    quiet.end()
  }
  throw incomplete()
}
