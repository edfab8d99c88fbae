import {
  type Completion,
  type CompletionMessage,
  completeWithTools,
  isToolUseUnsupported,
  type Tool,
} from '../../common/completions'
import { translatedError } from '../kernel/language'
import { askCloud, askLocalServer, readCompletion, retryAfterRestart } from './client'
import type { RequestError } from './errors'
import type { ModelRequest } from './request'

/** A model's turn in a conversation with tools. */
export interface AgentTurn {
  /** The model's message with its `tool_calls`, unchanged: the next request has to send it back like that. */
  message: CompletionMessage
  finishReason: string
  usage: Record<string, unknown> | null
}

/**
 * Asks a model for its next turn in a conversation with tools, with exactly these messages. The answer is streamed, so that a
 * model which writes for minutes doesn't run into a timeout.
 */
export const llmCompletionsOnce = async (
  messages: CompletionMessage[],
  tools: Tool[],
  request: ModelRequest,
  { signal, maxTokens, onPicturesRefused }: { signal: AbortSignal; maxTokens?: number; onPicturesRefused?: () => void },
): Promise<AgentTurn> => {
  const { provider, model, temperature, channel } = request
  const common = { messages, temperature, max_tokens: maxTokens, tools: tools.length ? tools : undefined }
  const ask = async (): Promise<Completion> => {
    const response =
      channel === 'local'
        ? await askLocalServer(
            { model, ...common, stream: true, stream_options: { include_usage: true } },
            request,
            signal,
          )
        : await askCloud(completeWithTools, { provider, model: model || undefined, ...common }, request, signal)
    return readCompletion(response, onPicturesRefused)
  }
  const { choices, usage } = await retryAfterRestart(request, signal, ask).catch((error: RequestError) => {
    if (error.status !== 400 || !tools.length || !isToolUseUnsupported(error.message, tools)) throw error
    const unable = translatedError('Este modelo não suporta chamada de ferramentas.')
    throw Object.assign(unable, { code: 'AGENT_SEM_SUPORTE_TOOLS' } satisfies Partial<RequestError>)
  })
  const { message, finish_reason } = choices?.[0] ?? {}
  return {
    message: message ?? { role: 'assistant', content: '' },
    finishReason: finish_reason ?? '',
    usage: usage ?? null,
  }
}
