import './destination.css'
import { openQuestion } from '../kernel/dialog'
import { fieldValue } from '../kernel/fields'
import { type IconName, icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'
import { projectById, projectOptions } from './projects'
import type { Destination } from './source'

/** Asks where the knowledge of these documents should go. Null if the person cancels. */
export const askKnowledgeDest = (thread: Thread, names: string[]) =>
  openQuestion<Destination>(answer => {
    let scope: Destination['scope'] = 'thread'
    let projectId = projectById(thread.projectId)?.id ?? state.kbProjects[0]?.id
    const choose = (next: typeof scope) => {
      scope = next
      redraw()
    }
    const choice = (name: typeof scope, symbol: IconName, label: string, about: string, more: unknown = nothing) =>
      html`<label class="soft kd-choice">
        <input type="radio" name="kd" ?autofocus=${name === 'thread'} .checked=${scope === name} @change=${() => choose(name)} />
        ${icon(symbol)}<span class="grow"><strong>${label}</strong><small class="minor">${about}</small>${more}</span>
      </label>`
    const projects = () => html`<select
      class="field"
      aria-label=${t('Base do projeto')}
      @focus=${() => choose('project')}
      @change=${(event: Event) => {
        projectId = fieldValue(event)
        redraw()
      }}
    >${projectOptions(projectId)}</select>`
    return {
      title: t('Destino do documento'),
      body: () => html`<p class="muted kd-names">${names.join(', ')}</p>
        ${
          projectId
            ? choice(
                'project',
                'brain',
                t('Base do projeto'),
                projectById(projectId)?.isOwn
                  ? t('Base pessoal no projeto escolhido.')
                  : t('Compartilhada com a equipe no projeto escolhido.'),
                projects(),
              )
            : nothing
        }
        ${choice('thread', 'brain', t('Base desta thread'), t('Só você vê. Enriquece as respostas desta conversa.'))}
        ${choice('chat', 'message-square', t('Só analisar e enviar para o chat'), t('Não guarda na base de conhecimento.'))}`,
      footer: () => html`
        ${wordButton(t('Cancelar'), () => answer())}
        ${wordButton(t('Continuar'), () => answer(scope === 'project' ? { scope, projectId } : { scope }), 'go')}`,
    }
  })
