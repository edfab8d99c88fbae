import { messageKinds } from '../../chat/bubble'
import { threadActions } from '../../chat/header'
import { featureInstructions, promptData } from '../../chat/history'
import { promptTools } from '../../chat/prompt-box'
import { requestAIResponse } from '../../chat/reply'
import { promptRoutes } from '../../chat/send'
import { services } from '../../kernel/services'
import type { ChatMessage } from '../../threads/message'
import { agentFor, isAtWork, progressView } from './answer'
import { renderMcpCard } from './card'
import { completedCallsText } from './completed-calls'
import { agentActions, agentSwitch } from './switch'
import { mcpAgentDisponivel } from './tools'
import { renderMcpWidget } from './widget'

const agent = { agentFor }

declare module '../../kernel/services' {
  interface Services {
    /** Answers with tools, in threads where Auto MCP is on. */
    agent?: typeof agent
  }
}
services.agent = agent

const IMAGEM_AGENT_DIRECTIVE =
  'Esta é uma thread de IMAGEM: o pedido da pessoa é gerar ou editar imagens. Se houver ferramentas MCP de geração/edição de imagem disponíveis, use-as para produzir a imagem pedida (propondo a chamada e deixando a pessoa aprovar). Sem ferramenta adequada, descreva a imagem que seria gerada e sugira usar o fluxo normal de imagem.'

promptRoutes.add({
  name: 'picture-agent',
  // Before the route that makes pictures without tools.
  order: 15,
  takes: ({ thread }) => thread.mode === 'imagem' && !!thread.mcpAgentOn && mcpAgentDisponivel(),
  run: prompt => requestAIResponse(prompt),
})
featureInstructions.add({
  name: 'picture-agent',
  order: 90,
  // A plan is answered in words, whatever the thread's mode.
  text: ({ mode }, forAgent, prompt) =>
    forAgent && mode === 'imagem' && !prompt?.runs ? IMAGEM_AGENT_DIRECTIVE : undefined,
})

const card = { alone: true, brief: ({ servidor, tool }: ChatMessage) => `MCP ${servidor} · ${tool}` }
messageKinds.add(
  { ...card, name: 'mcp', draws: ({ role }) => role === 'mcp', view: renderMcpCard },
  { ...card, name: 'mcp-widget', draws: ({ role }) => role === 'mcp-widget', view: renderMcpWidget },
  { name: 'agent', draws: isAtWork, view: progressView },
)
promptData.add({ name: 'mcp-agent', text: (_, prompt, messages) => completedCallsText(messages, prompt) })
promptTools.add({ name: 'mcp-agent', order: 7, view: agentSwitch })
threadActions.add(...agentActions)
