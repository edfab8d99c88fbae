import { threadActions } from '../../chat/header'
import { featureInstructions, promptData } from '../../chat/history'
import { promptParts } from '../../chat/prompt'
import { promptTools } from '../../chat/prompt-box'
import { closeAllDialogs } from '../../kernel/dialog'
import { isPhone } from '../../kernel/frame'
import { iconButton, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { settingsTabs } from '../../settings/dialog'
import { mayUseTools } from '../servers/bridge'
import { promptResult } from './prompt-result'
import { hasResultToSend, mcpTextoParaPrompt, sendResult, sentResult } from './results'

/** Opens the panel of the tool servers, from whatever screen. */
const openPanel = async () => (await import('./panel')).mcpAbrirModal()

const openFromSettings = () => {
  closeAllDialogs()
  return openPanel()
}

promptTools.add({
  name: 'mcp',
  order: 6,
  // Phones have the button in the thread's menu, and the start screen's narrow column has no space for it.
  view: () =>
    isPhone() || !mayUseTools() || state.view !== 'chat'
      ? nothing
      : iconButton('plug', t('MCP: ferramentas conectadas'), openPanel),
})
threadActions.add({
  name: 'mcp',
  order: 16,
  icon: 'plug',
  label: 'MCP',
  act: openPanel,
  when: () => isPhone() && mayUseTools(),
})

settingsTabs.add({
  name: 'mcp',
  label: 'MCP',
  icon: 'plug',
  order: 35,
  when: mayUseTools,
  view: () => html`
    <h3>MCP — ferramentas externas</h3>
    <p>Conecte MCPs (plugins e ferramentas) direto na conversa. O painel é o mesmo do chat.</p>
    ${wordButton(t('Abrir painel MCP'), openFromSettings, 'small', 'plug')}`,
})

promptParts.add({
  name: 'mcp',
  order: 30,
  isExtra: true,
  waits: hasResultToSend,
  join: sendResult,
  view: promptResult,
})
promptData.add({ name: 'mcp', text: sentResult })

featureInstructions.add({
  name: 'mcp',
  order: 20,
  text: (thread, forAgent) => (forAgent || thread.mcpAgentOn ? undefined : mcpTextoParaPrompt()),
})
