import { html, raw } from 'hono/html'
import type { Switches } from '../../common/access'
import type { Role } from '../../common/invites'
import type { Language } from '../../common/reply-language'
import { ABILITIES, BEYOND, integrationsNow, LAYERS, REACH, type Reach, ROLES } from './content'
import { example, settings } from './readme'
import style from './style.css?raw'
import texts from './texts.json'

/** The platform's present settings. */
export interface Now {
  standards: Partial<Record<Role, Switches>>
  dailyMessages: number
}

/** Formats the parts between backticks as code. */
const marked = (text: string) =>
  text.split('`').map((part, at) => (at % 2 ? html`<code>${part}</code>` : html`${part}`))

/** A table whose first column has the heading of each row. */
const table = (
  look: 'marks' | 'settings',
  heads: unknown[],
  rows: unknown[][],
) => html`<div class="wide"><table class="${look}">
  <thead><tr>${heads.map(head => html`<th scope="col"><span>${head}</span></th>`)}</tr></thead>
  <tbody>${rows.map(
    ([name, ...cells]) => html`<tr>
      <th scope="row">${name}</th>${cells.map((cell, at) => html`<td data-name="${heads[at + 1]}">${cell}</td>`)}
    </tr>`,
  )}</tbody>
</table></div>`

/** The documentation as a single HTML page, which loads no other files. */
export const documentationPage = (language: Language, { standards, dailyMessages }: Now) => {
  /** Translates a text. It is looked up by its Portuguese, or if it comes from the README, by its English. */
  const say = (text: string) => texts.find(({ pt, en }) => pt === text || en === text)?.[language] ?? text
  const number = new Intl.NumberFormat(language).format(dailyMessages)

  const mark = (reach: Reach, name: string) =>
    html`<span class="mark ${reach}" title="${name}" role="img" aria-label="${name}"></span>`
  /** A table with a column for each role. */
  const marks = (head: string, rows: unknown[][]) =>
    table('marks', [html`<span class="unseen">${say(head)}</span>`, ...ROLES.map(({ name }) => say(name))], rows)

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
        ${marks(
          'Ação',
          ABILITIES.map(([what, ...reach]) => [say(what), ...reach.map(one => mark(one, say(REACH[one])))]),
        )}`,
    ],
    [
      'limites',
      say('Integrações e limites'),
      html`<p>${say('Cada pessoa pode enviar até {n} mensagens por dia, somando todas as IAs.').replace('{n}', number)}
          ${say('Onde nenhuma empresa ou pessoa tem outra definição, vale agora:')}</p>
        ${marks(
          'Integração',
          integrationsNow(standards).map(({ label, on }) => [
            say(label),
            ...on.map(one => (one ? mark('all', say('Ligada')) : mark('none', say('Desligada')))),
          ]),
        )}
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
        ${table(
          'settings',
          ['Nome', 'O que faz', 'Sem ela'].map(say),
          settings.map(texts => texts.map(text => marked(say(text)))),
        )}`,
    ],
    [
      'maquinas',
      say('Além de uma máquina'),
      html`<p>${marked(
        say(
          'Com estas configurações, várias cópias do serviço trabalham juntas. Todas precisam da mesma pasta `data/secrets/`, e o projeto hospedado, das regras de `service/hosted/rules.json`.',
        ),
      )}</p>
        ${table(
          'settings',
          ['Nome', 'O que faz'].map(say),
          BEYOND.map(texts => texts.map(text => marked(say(text)))),
        )}`,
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
