import './style-tab.css'
import { askConfirmation } from '../kernel/dialog'
import { icon, wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { settingsTabs } from '../settings/dialog'
import { forgetStyle, STYLE_MIN_SAMPLES, setStyleTone } from './style'
import { STYLE_PRESETS } from './tones'

const styleResetProfile = async () => {
  const question = t(
    'Resetar o perfil de respostas?\n\nTodas as avaliações acumuladas e o estilo aprendido serão apagados (em todos os aparelhos). As estrelas já dadas nas threads continuam visíveis, mas deixam de influenciar a IA.\n\nO estilo de fala ESCOLHIDO (Amigável, Profissional...) é mantido.',
  )
  if (await askConfirmation(question, t('Resetar'), true)) forgetStyle()
}

const learnt = () => {
  const { count, directive } = state.styleProfile
  if (!count) {
    return html`<p class="faint">
      Nenhuma resposta avaliada ainda. Dê estrelas às respostas da IA e o Velmora vai aprendendo o seu estilo.
    </p>`
  }
  return html`<p class="says-good">${icon('star')} <strong>${count}</strong> avaliação(ões) consideradas.</p>
    ${
      directive
        ? html`<blockquote><strong>O que a IA aprendeu:</strong> ${directive}</blockquote>`
        : html`<p class="faint">${t('A diretriz de estilo é gerada após {n} avaliações.', { n: STYLE_MIN_SAMPLES })}</p>`
    }`
}

settingsTabs.add({
  name: 'perfil',
  label: 'Perfil de respostas',
  order: 30,
  icon: 'star',
  view: () => html`
    <h3>Estilo de fala</h3>
    <p>Escolha como a IA fala com você:</p>
    <div class="wraps tones" id="styleToneRow" role="group">
      ${STYLE_PRESETS.map(tone => {
        const isChosen = tone.id === state.styleProfile.tone
        return html`<button
          class="btn small ${isChosen ? 'active' : ''}"
          aria-pressed=${isChosen}
          @click=${() => setStyleTone(tone.id)}
        >${icon(tone.icon)}${t(tone.label)}</button>`
      })}
    </div>
    <h3>O que suas estrelas ensinam</h3>
    <p>
      Com as estrelas que você dá às respostas, o Velmora aprende o seu estilo, combinando as avaliações de todas as suas threads. Respostas sem estrelas não contam.
    </p>
    <div class="style-learnt" id="styleProfileBox">${learnt()}</div>
    ${wordButton(t('Resetar perfil de respostas'), styleResetProfile, 'small', '', { disabled: !state.styleProfile.count })}`,
})
