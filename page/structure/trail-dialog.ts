import './trail-dialog.css'
import { unsafeHTML } from 'lit-html/directives/unsafe-html.js'
import { downloadFile } from '../chat/code-actions'
import { openDialog } from '../kernel/dialog'
import { icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { coopToast } from '../kernel/toast'
import { activeThread, type Thread } from '../threads/thread'
import { executedLabel } from './plan'
import { estruturasDaThread, type Step, stepName, trilhaMermaid } from './trail'
import { montarTrilhaMarkdown, trilhaEtapaMd, trilhaRenderMd } from './trail-markdown'

/** Draws the flowchart of a trail. Undefined if that fails, so that its text is shown instead. */
const draw = (steps: Step[]): Promise<string | undefined> =>
  import('./diagram').then(({ drawFlowchart }) => drawFlowchart(trilhaMermaid(steps))).catch(() => undefined)

const fileName = (title: string) => `Trilha-Estrutura-${(title || 'thread').replace(/[\\/:*?"<>|]/g, '-').slice(0, 60)}`

const baixarTrilhaHtml = async ({ title, messages }: Thread) => {
  const steps = estruturasDaThread(messages)
  const { montarTrilhaHTML } = await import('./trail-page')
  const page = montarTrilhaHTML(title, steps, await draw(steps))
  downloadFile(`${fileName(title)}.html`, 'text/html;charset=utf-8', page)
  coopToast(t('Trilha baixada (.html).'))
}

const stepView = ({ executado }: Step, name: string, at: number, text: string) => html`<details class="trail-step">
  <summary>
    ${icon('chevron-right', 'turns')}
    <span class="grow cut prose" dir="auto"><b>${t('Etapa {n}', { n: at + 1 })}</b> · ${name}</span>
    <span class="chip">
      ${executado ? icon('check') : ''}<span class="cut">${executado ? executedLabel(executado) : t('aguardando execução')}</span>
    </span>
  </summary>
  <div class="prose">${unsafeHTML(text)}</div>
</details>`

/** Opens a dialog with the trail of the open thread. `quiet` means that nobody asked for it, so an empty one isn't mentioned. */
export const abrirTrilhaEstruturas = (quiet = false) => {
  const thread = activeThread()
  const steps = estruturasDaThread(thread?.messages ?? [])
  if (!thread || !steps.length) {
    if (!quiet) coopToast(t('Nenhuma estrutura nesta thread ainda.'))
    return
  }
  const { title } = thread
  const markdown = montarTrilhaMarkdown(title, steps)
  const texts = steps.map((_, at) => trilhaRenderMd(trilhaEtapaMd(steps, at)))
  let chart: unknown
  void draw(steps).then(drawing => {
    chart = drawing ? unsafeHTML(drawing) : html`<pre>${trilhaMermaid(steps)}</pre>`
    redraw()
  })
  const close = openDialog({
    title: t('Trilha — {titulo}', { titulo: title || 'thread' }),
    look: 'wide trail',
    body: () => html`
      <details class="trail-step" open>
        <summary>${icon('chevron-right', 'turns')}${icon('network')}<b>Fluxograma do caminho</b></summary>
        <div class="mermaid" tabindex="0">${chart}</div>
      </details>
      ${steps.map((step, at) => stepView(step, stepName(step, 80), at, texts[at]))}`,
    footer: () => html`
      ${wordButton(t('Baixar .html'), () => baixarTrilhaHtml(thread), '', 'file-code', {
        title: t('Documento estilizado com a identidade Velmora — tópicos em roxo e fluxograma renderizado'),
      })}
      ${wordButton(
        t('Baixar .md'),
        () => downloadFile(`${fileName(title)}.md`, 'text/markdown;charset=utf-8', markdown),
        '',
        'download',
        {
          title: t('Versão em texto puro (dados) para ferramentas externas'),
        },
      )}
      ${wordButton(t('Fechar'), () => close(), 'go')}`,
  })
  coopToast(
    quiet
      ? t('Modo Estrutura desligado — trilha com o caminho e as decisões pronta (baixe o .md se quiser).')
      : t('Trilha do Modo Estrutura: {n} etapa(s).', { n: steps.length }),
  )
}
