import { openDialog } from '../../kernel/dialog'
import { icon, rowAction, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import {
  type HarnessPreset,
  HS_PRESETS_BUILTINS,
  hsPresetDuplicar,
  hsPresetExcluir,
  hsPresetObj,
  hsPresetRascunho,
  hsPresetSalvarEdicao,
  hsPresetsCustom,
  hsPresetUsar,
} from './presets'

/** The tools that a preset can leave out, by the engine's names for them. */
const HS_FERRAMENTAS_PRESET = Object.entries({
  read_file: 'Ler arquivos',
  write_file: 'Escrever arquivos',
  edit_file: 'Editar trechos',
  list_dir: 'Listar pastas',
  search_files: 'Buscar no conteúdo',
  run_command: 'Shell',
  web_search: 'Busca na web',
  ask_user: 'Perguntas',
})

/** Opens a dialog with the presets. While one is being edited, its form takes the place of the list. */
export const hsAbrirPresets = () => {
  let edited: HarnessPreset | null = null
  const edit = (preset: HarnessPreset | null) => {
    edited = preset
    redraw()
  }

  const hsPresetCard = (preset: HarnessPreset) => {
    const { id, nome, desc, builtIn } = preset
    const isInUse = id === hsPresetObj().id
    return html`<li class="agent-card ${isInUse ? 'on' : ''}">
      <button class="soft" aria-pressed=${isInUse} @click=${() => hsPresetUsar(id)}>
        <span class="row">
          <strong class="cut">${nome}</strong><span class="chip">${builtIn ? t('Built-in') : t('Custom')}</span>
          ${isInUse ? html`<span class="chip accent">In use</span>` : nothing}
        </span>
        <span class="muted">${builtIn ? t(desc) : desc}</span>
        <small class="faint">${id}</small>
      </button>
      <span class="acts">
        ${builtIn ? nothing : rowAction('pencil', t('Editar'), nome, () => edit(preset))}
        ${rowAction('copy', builtIn ? t('Duplicar como custom') : t('Duplicar'), nome, () => edit(hsPresetDuplicar(preset)))}
      </span>
    </li>`
  }

  const list = () => {
    const custom = hsPresetsCustom()
    return html`
      <p class="muted">Um preset é a composição de ferramentas e instrução de uma sessão do agente. Duplique um existente ou crie o seu.</p>
      <h3 class="fine">BUILT-IN</h3>
      <ul>${HS_PRESETS_BUILTINS.map(hsPresetCard)}</ul>
      ${
        custom.length
          ? html`<h3 class="fine">CUSTOM</h3>
              <ul>${custom.map(hsPresetCard)}</ul>`
          : nothing
      }`
  }

  const save = (event: SubmitEvent, { id }: HarnessPreset) => {
    const data = new FormData(event.currentTarget as HTMLFormElement)
    const text = (name: string, longest: number) => `${data.get(name)}`.slice(0, longest)
    const tools = data.getAll('tool').map(String)
    hsPresetSalvarEdicao({
      id,
      nome: text('nome', 40) || 'Preset',
      desc: text('desc', 200),
      // Null stands for all tools, including those of later versions.
      tools: tools.length === HS_FERRAMENTAS_PRESET.length ? null : tools,
      system: text('system', 2000),
    })
    edit(null)
  }

  const editor = (preset: HarnessPreset) => {
    const { nome, desc, tools, system } = preset
    return html`<form id="hsPreset" @submit=${(event: SubmitEvent) => save(event, preset)}>
      <label><span>Nome</span><input class="field" name="nome" maxlength="40" autocomplete="off" .defaultValue=${nome} /></label>
      <label><span>Descrição</span><input class="field" name="desc" maxlength="200" autocomplete="off" .defaultValue=${desc} /></label>
      <h3 class="fine">FERRAMENTAS</h3>
      <div class="agent-tools">
        ${HS_FERRAMENTAS_PRESET.map(
          ([tool, label]) => html`<label class="row">
            <input type="checkbox" name="tool" value=${tool} ?checked=${!tools || tools.includes(tool)} />${t(label)}
          </label>`,
        )}
      </div>
      <label>
        <span>Instrução de sistema</span><textarea class="field" name="system" rows="4" maxlength="2000" .defaultValue=${system}></textarea>
      </label>
    </form>`
  }

  openDialog({
    get title() {
      return edited ? t('Editar preset') : t('Agent presets')
    },
    look: 'agent-dialog',
    body: () => (edited ? editor(edited) : list()),
    footer: () => {
      const preset = edited
      if (!preset) {
        return wordButton(t('Draft a custom preset with Creator mode'), () => edit(hsPresetRascunho()), '', 'plus')
      }
      return html`
        ${wordButton(t('Excluir'), async () => (await hsPresetExcluir(preset)) && edit(null), 'quiet', 'trash-2')}
        <button class="btn go" form="hsPreset">${icon('check')}<span>Salvar</span></button>`
    },
  })
}
