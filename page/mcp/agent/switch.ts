import { isPhone } from '../../kernel/frame'
import { iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { saveThread } from '../../threads/store'
import { activeThread, type Thread } from '../../threads/thread'
import { mayUseTools } from '../servers/bridge'
import { hasTrustedServers, revokeTrust } from './calls'
import { mcpAgentDisponivel, NO_TOOLS, omittedToolsText } from './tools'

/** Switches Auto MCP on or off in a thread: whether its answers may use tools. */
export const setAgent = (thread: Thread, on: boolean) => {
  thread.mcpAgentOn = on
  void saveThread(thread)
}

const mcpAgentAlternar = (thread: Thread) => {
  setAgent(thread, !thread.mcpAgentOn)
  if (!thread.mcpAgentOn) return
  if (!mcpAgentDisponivel()) coopToast(t(NO_TOOLS))
  else if (omittedToolsText()) coopToast(omittedToolsText(), () => {})
  else {
    const text = t('Auto MCP ligado nesta thread: a IA vai propor chamadas de ferramentas com aprovação por chamada.')
    coopToast(text, undefined, thread)
  }
}

const mcpAgentRevogar = (thread: Thread) => {
  revokeTrust(thread)
  redraw()
  coopToast(t('Confiança automática revogada: as chamadas voltam a pedir confirmação.'))
}

/** The switch for Auto MCP, beside the button of the tools panel. Phones have both in the thread's menu. */
export const agentSwitch = () => {
  const thread = activeThread()
  if (!thread || !mayUseTools() || isPhone() || state.view !== 'chat') return nothing
  const on = !!thread.mcpAgentOn
  const label = on
    ? t('Auto MCP ligado nesta thread — clique para desligar')
    : t('Auto MCP: a IA propõe chamadas de ferramentas com aprovação por chamada (clique para ligar nesta thread)')
  return [
    iconButton('bot', label, () => mcpAgentAlternar(thread), { look: on ? 'on' : '', pressed: on }),
    hasTrustedServers(thread)
      ? iconButton(
          'shield-half',
          t('Confiança automática ativa — clique para revogar'),
          () => mcpAgentRevogar(thread),
          {
            look: 'says-warn',
          },
        )
      : nothing,
  ]
}

export const agentActions = [
  {
    name: 'mcp-agent',
    order: 16,
    icon: 'bot',
    get label() {
      return activeThread()?.mcpAgentOn ? 'Desativar Auto MCP na thread' : 'Ativar Auto MCP na thread'
    },
    act: mcpAgentAlternar,
    when: () => isPhone() && mayUseTools(),
  },
  {
    name: 'mcp-trust',
    order: 17,
    icon: 'shield-half',
    label: 'Revogar confiança automática',
    act: mcpAgentRevogar,
    when: () => isPhone() && mayUseTools() && hasTrustedServers(activeThread()!),
  },
] as const
