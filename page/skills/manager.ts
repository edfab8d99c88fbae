import './manager.css'
import { fbAuthAvailable } from '../account/firebase'
import { mayDiscard, openDialog, showAlert } from '../kernel/dialog'
import { formValues, pickedFile } from '../kernel/fields'
import { icon, rowAction, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { openThreadContextModal } from '../naming/directive'
import { activeThread, isVault } from '../threads/thread'
import type { Skill } from './catalogue'
import { importSkills, skillsExportar } from './file'
import {
  addSkills,
  changeSkill,
  type SkillText,
  saveExtra,
  skillById,
  skillsAlternar,
  skillsExcluir,
  skillsTodas,
} from './store'

/** What the dialog shows: the list, the form for a skill, or the form for what the person adds to a built-in one. */
type Pane = 'list' | { edits: Skill | null } | { extends: string; from: string }

const shown = ownState('skillsPane', () => ({ pane: 'list' as Pane }))

let close = () => {}

const show = (next: Pane) => {
  shown.pane = next
  redraw(() => document.querySelector<HTMLElement>('#skillsEditor .field')?.focus())
}

const CONTEXTS = { estrutura: 'Modo Estrutura', analise: 'Análise e chat', ambos: 'Estrutura + análise' }

const skillsAbrirEditor = (id: string | null) => {
  const skill = state._skillsLista.find(one => one.id === id) ?? null
  // Another device may have deleted the skill.
  if (id && !skill) {
    return coopToast(t('Skill nativa não é editável — só ligar/desligar. Crie uma skill própria para personalizar.'))
  }
  show({ edits: skill })
}

const row = ({ id, nome, descricao, contexto, builtin, outra, ativa }: ReturnType<typeof skillsTodas>[number]) => {
  const name = builtin ? t(nome) : nome
  return html`<li class=${ativa ? 'on' : ''} data-id=${id}>
    <button
      class="switch"
      role="switch"
      aria-checked=${ativa}
      aria-label=${name}
      title=${ativa ? t('Clique para desativar') : t('Clique para ativar')}
      @click=${() => skillsAlternar(id, !ativa)}
    ></button>
    <div class="grow">
      <strong>${name}</strong>
      ${builtin ? html`<span class="chip">nativa</span>` : nothing}
      ${outra ? html`<span class="chip" title="Escrita em outro aparelho ao mesmo tempo">outra versão</span>` : nothing}
      <small class="faint">${t(CONTEXTS[contexto])}</small>
      ${state._skillsExtras[id] ? html`<span class="chip accent">+info</span>` : nothing}
      <p class="muted">${builtin ? t(descricao) : descricao}</p>
    </div>
    ${
      builtin
        ? rowAction('plus', t('Incrementar com infos suas'), name, () =>
            show({ extends: id, from: state._skillsExtras[id] ?? '' }),
          )
        : html`${rowAction('pen', t('Editar'), name, () => skillsAbrirEditor(id))}
          ${rowAction('trash-2', t('Excluir'), name, () => skillsExcluir(id))}`
    }
  </li>`
}

const list = () => {
  const all = skillsTodas()
  const own = all.filter(({ builtin }) => !builtin)
  const thread = activeThread()
  return html`
    <p class="muted">
      Skills são instruções permanentes que entram no prompt da IA quando ativas. São texto puro, sem código: dizem como a IA deve trabalhar para você. As do contexto "Modo Estrutura" guiam a montagem do plano; as de "Análise e chat" valem nas respostas e execuções.
    </p>
    ${
      thread
        ? wordButton(
            t('Instrução desta thread'),
            () => {
              close()
              openThreadContextModal(thread)
            },
            'small',
            'notebook-pen',
          )
        : nothing
    }
    <h3>Skills nativas</h3>
    <ul class="lined">${all.filter(({ builtin }) => builtin).map(row)}</ul>
    <h3>Minhas skills</h3>
    ${
      own.length
        ? html`<ul class="lined">${own.map(row)}</ul>`
        : html`<p class="faint">Nenhuma ainda. Crie a primeira — é só texto, sem código.</p>`
    }`
}

const save = async (event: Event, skill: Skill | null) => {
  const text = formValues(event) as unknown as SkillText
  if (!text.nome || !text.instrucoes) return showAlert(t('Preencha pelo menos o nome e as instruções.'))
  if (skill) changeSkill(skill, text)
  else addSkills([text])
  show('list')
  coopToast(t('Skill "{nome}" salva.', { nome: text.nome }))
}

/** Warns, while a Vault thread is open, that a skill doesn't stay on this device. */
const vaultWarning = () =>
  fbAuthAvailable() && isVault(activeThread())
    ? html`<p class="faint">A thread aberta é Modo Cofre, mas uma skill vai para a sua conta e para a IA das suas outras threads.</p>`
    : nothing

const editor = (skill: Skill | null) => html`<form id="skillsEditor" @submit=${(event: Event) => save(event, skill)}>
  <label><span>Nome</span>
    <input class="field" name="nome" autocomplete="off" placeholder="Ex.: Tom executivo" .defaultValue=${skill?.nome ?? ''} />
  </label>
  <label><span>Descrição curta (aparece na lista)</span>
    <input
      class="field"
      name="descricao"
      autocomplete="off"
      placeholder="Ex.: Respostas sempre abrem com a conclusão."
      .defaultValue=${skill?.descricao ?? ''}
    />
  </label>
  <label><span>Onde se aplica</span>
    <select class="field" name="contexto">
      <option value="ambos">Estrutura + análise (tudo)</option>
      <option value="estrutura" ?selected=${skill?.contexto === 'estrutura'}>Só Modo Estrutura (montagem do plano)</option>
      <option value="analise" ?selected=${skill?.contexto === 'analise'}>Só análise e chat (respostas, execuções e análise de documentos)</option>
    </select>
  </label>
  <label><span>Instruções para a IA</span>
    <textarea
      class="field"
      name="instrucoes"
      rows="7"
      placeholder="Escreva como se estivesse instruindo a IA diretamente. Ex.: Em respostas longas, abra sempre com um resumo de 3 linhas antes de desenvolver."
      .defaultValue=${skill?.instrucoes ?? ''}
    ></textarea>
  </label>
  ${vaultWarning()}
</form>`

const extraEditor = (id: string, from: string) => html`<form
  id="skillsEditor"
  @submit=${(event: Event) => {
    saveExtra(id, formValues(event).extra, from)
    show('list')
  }}
>
  <label><span>Texto seu que complementa esta skill nativa — entra no prompt junto com as instruções dela. Deixe vazio para remover.</span>
    <textarea
      class="field"
      name="extra"
      rows="5"
      placeholder="Ex.: com viés em leis do Canadá"
      .defaultValue=${from}
    ></textarea>
  </label>
  ${vaultWarning()}
</form>`

const listButtons = () => html`
  <label class="btn quiet">
    ${icon('upload')}Importar (.json)
    <input
      type="file"
      accept=".json,application/json"
      @change=${(event: Event) => {
        const file = pickedFile(event)
        if (file) void importSkills(file)
      }}
    />
  </label>
  ${wordButton(t('Exportar'), skillsExportar, 'quiet', 'download')}
  <span class="grow"></span>
  ${wordButton(t('Nova skill'), () => skillsAbrirEditor(null), 'go', 'plus')}`

const back = async () => {
  if (await mayDiscard(document.querySelector('#skillsEditor')!)) show('list')
}

const editorButtons = () => html`
  ${wordButton(t('Voltar'), back)}
  <button class="btn go" form="skillsEditor">Salvar</button>`

const titleOf = (pane: Pane) => {
  if (pane === 'list') return t('Skills')
  if ('edits' in pane) return pane.edits ? t('Editar skill') : t('Nova skill')
  return `${t(skillById(pane.extends)?.nome ?? pane.extends)} — ${t('acréscimo seu')}`
}

/** Opens the dialog in which people switch skills on and off, write them, and save them as a file. */
export const skillsAbrirModal = () => {
  shown.pane = 'list'
  close = openDialog({
    get title() {
      return titleOf(shown.pane)
    },
    look: 'skills',
    body() {
      const { pane } = shown
      if (pane === 'list') return list()
      return 'edits' in pane ? editor(pane.edits) : extraEditor(pane.extends, pane.from)
    },
    footer: () => (shown.pane === 'list' ? listButtons() : editorButtons()),
  })
}
