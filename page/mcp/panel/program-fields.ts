import { translatedError } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { mcpTokenizar, type RecipeEntry, variablesIn } from '../servers/recipe'

/** The form fields for a server that is a program on this machine. */
export const programFields = () => html`
  <label><span>Nome</span><input class="field" name="nome" autocomplete="off" placeholder="Ex.: arquivos" /></label>
  <label>
    <span>Comando (qualquer executável — a linha completa aparece para você confirmar antes de instalar)</span>
    <input class="field" name="command" autocomplete="off" spellcheck="false" placeholder="Ex.: npx" />
  </label>
  <label>
    <span>Argumentos (separados por espaço; aspas para caminhos com espaço)</span>
    <input
      class="field"
      name="args"
      autocomplete="off"
      spellcheck="false"
      placeholder=${'-y @modelcontextprotocol/server-filesystem "C:\\Docs 2027"'}
    />
  </label>
  <label>
    <span>Variáveis de ambiente (opcional, uma por linha: CHAVE=valor)</span>
    <textarea class="field" name="env" rows="3" spellcheck="false" placeholder=${'API_KEY=...'}></textarea>
  </label>`

/** The server that was typed into these fields. */
export const typedProgram = ({ nome, command, args, env }: Record<string, string>): RecipeEntry => {
  if (!nome || !command) throw translatedError('Preencha nome e comando.')
  return { nome, descricao: '', command, args: mcpTokenizar(args), env: variablesIn(env) }
}
