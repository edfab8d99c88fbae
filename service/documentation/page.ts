import { html, raw } from 'hono/html'
import type { Switches } from '../../common/access'
import type { Role } from '../../common/invites'
import type { Language } from '../../common/reply-language'
import { ABILITIES, BEYOND, integrationsNow, LAYERS, REACH, type Reach, ROLES } from './content'
import { example, settings } from './readme'
import style from './style.css?raw'
import texts from './texts.json'

/** How the platform is set up at this moment. */
export interface Now {
  standards: Partial<Record<Role, Switches>>
  dailyMessages: number
}

/** Code in a sentence stands between backticks. */
const marked = (text: string) =>
  text.split('`').map((part, at) => (at % 2 ? html`<code>${part}</code>` : html`${part}`))

/** The documentation as one page, with everything that it needs in it. */
export const documentationPage = (language: Language, { standards, dailyMessages }: Now) => {
  /** The program's texts are known by their Portuguese, those of the README by their English. */
  const say = (text: string) => texts.find(({ pt, en }) => pt === text || en === text)?.[language] ?? text
  const number = new Intl.NumberFormat(language).format(dailyMessages)

  const roleHeads = ROLES.map(({ name }) => html`<th scope="col"><span>${say(name)}</span></th>`)
  const mark = (reach: Reach, name: string) =>
    html`<td><span class="mark ${reach}" title="${name}" role="img" aria-label="${name}"></span></td>`

  const sections: [id: string, title: string, content: unknown][] = [
    [
      'papeis',
      say('Papéis'),
      html`<dl>${ROLES.map(({ name, about }) => html`<div><dt>${say(name)}</dt><dd>${say(about)}</dd></div>`)}</dl>`,
    ],
    [
      'direitos',
      say('O que cada papel pode fazer'),
      html`<p class="legend">${Object.entries(REACH).map(([reach, name]) => html`<span><i class="mark ${reach}"></i>${say(name)}</span>`)}</p>
        <div class="wide"><table class="marks">
          <thead><tr><th scope="col"><span class="unseen">${say('Ação')}</span></th>${roleHeads}</tr></thead>
          <tbody>${ABILITIES.map(
            ([what, ...reach]) => html`<tr>
              <th scope="row">${say(what)}</th>
              ${reach.map(one => mark(one, say(REACH[one])))}
            </tr>`,
          )}</tbody>
        </table></div>`,
    ],
    [
      'limites',
      say('Integrações e limites'),
      html`<p>${say('Cada pessoa pode enviar até {n} mensagens por dia, somando todas as IAs.').replace('{n}', number)}
          ${say('Onde nenhuma empresa ou pessoa tem outra definição, vale agora:')}</p>
        <div class="wide"><table class="marks">
          <thead><tr><th scope="col"><span class="unseen">${say('Integração')}</span></th>${roleHeads}</tr></thead>
          <tbody>${integrationsNow(standards).map(
            ({ label, on }) => html`<tr>
              <th scope="row">${say(label)}</th>
              ${on.map(one => (one ? mark('all', say('Ligada')) : mark('none', say('Desligada'))))}
            </tr>`,
          )}</tbody>
        </table></div>
        <h3>${say('O que vale quando há várias definições')}</h3>
        <ol>${LAYERS.map(text => html`<li>${say(text)}</li>`)}</ol>`,
    ],
    [
      'ias',
      say('IAs para todos'),
      html`<p>${marked(
        say(
          'Cadastre uma API em Plataforma → IA & APIs e marque-a como compartilhada, ou defina uma variável `MODEL_API_<ID>` para cada API antes de iniciar o serviço. O que vem de uma variável só muda nela.',
        ),
      )}</p>
        <pre><code>${example}</code></pre>`,
    ],
    [
      'configuracoes',
      say('Configurações do serviço'),
      html`<p>${say('Todas vêm do ambiente em que o serviço é iniciado.')}</p>
        <div class="wide"><table class="settings">
          <thead><tr><th scope="col">${say('Nome')}</th><th scope="col">${say('O que faz')}</th><th scope="col">${say('Sem ela')}</th></tr></thead>
          <tbody>${settings.map(
            ([names, what, without]) => html`<tr>
              <th scope="row">${marked(names)}</th><td>${marked(say(what))}</td><td data-name="${say('Sem ela')}">${marked(say(without))}</td>
            </tr>`,
          )}</tbody>
        </table></div>`,
    ],
    [
      'maquinas',
      say('Além de uma máquina'),
      html`<p>${marked(
        say(
          'Com estas configurações, várias cópias do serviço trabalham juntas. Todas precisam da mesma pasta `data/secrets/`, e o projeto hospedado, das regras de `service/hosted/rules.json`.',
        ),
      )}</p>
        <div class="wide"><table class="settings">
          <thead><tr><th scope="col">${say('Nome')}</th><th scope="col">${say('O que faz')}</th></tr></thead>
          <tbody>${BEYOND.map(
            ([names, what]) => html`<tr><th scope="row">${marked(names)}</th><td>${say(what)}</td></tr>`,
          )}</tbody>
        </table></div>`,
    ],
  ]

  return html`<!doctype html>
<html lang="${language}">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${say('Documentação do Velmora')}</title>
    <style>${raw(style)}</style>
  </head>
  <body>
    <nav aria-label="${say('Conteúdo')}"><ol>
      ${sections.map(([id, title]) => html`<li><a href="#${id}">${title}</a></li>`)}
    </ol></nav>
    <main>
      <h1>${say('Documentação do Velmora')}</h1>
      <p class="lead">${say('O que quem administra a plataforma precisa saber: quem pode o quê, que limites valem e como o serviço é configurado.')}</p>
      ${sections.map(([id, title, content]) => html`<section id="${id}"><h2>${title}</h2>${content}</section>`)}
    </main>
  </body>
</html>`
}
