import type { KnowledgeStatus } from '../../common/knowledge'
import { type IconName, icon, spinner, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { type Base, knownBase, loadBase } from './bases'
import { documentList } from './documents'

export const hint = (symbol: IconName, text: string) => html`<p class="fine kb-hint">${icon(symbol)}${text}</p>`

/** An error, with a button that tries again. */
export const failureLine = (text: string, again: () => unknown) => html`<p class="row kb-end says-bad" role="alert">
  ${icon('circle-alert')}<span class="grow">${text}</span>
  ${wordButton(t('Tentar novamente'), again, 'small')}
</p>`

/** A base with its documents, or why it couldn't be loaded. */
export const baseView = (base: Base, facts: (status: KnowledgeStatus) => unknown, question?: string) => {
  const { status, failure } = knownBase(base)
  if (failure) return failureLine(t('Erro: ') + failure, () => loadBase(base))
  if (!status) return html`<p class="row faint">${spinner()}Carregando base...</p>`
  return html`${facts(status)} ${documentList(base, status, question)}`
}
