import { html, raw } from 'hono/html'
import type { Switches } from '../../common/access'
import type { Role } from '../../common/invites'
import type { Language } from '../../common/reply-language'
import { ABILITIES, integrationsNow, MULTI_MACHINE_SETTINGS, PRECEDENCE, REACH, type Reach, ROLES } from './content'
import { modelApiExample, settings } from './readme'
import style from './style.css?raw'
import texts from './texts.json'

/** The platform's present settings. */
export interface PlatformSettings {
  standards: Partial<Record<Role, Switches>>
  dailyMessages: number
}

/** Formats the parts between backticks as code. */
const formatCode = (text: string) =>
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
export const documentationPage = (language: Language, { standards, dailyMessages }: PlatformSettings) => {
  /** Translates a text. It is looked up by its Portuguese, or if it comes from the README, by its English. */
  const translate = (text: string) => texts.find(({ pt, en }) => pt === text || en === text)?.[language] ?? text
  const number = new Intl.NumberFormat(language).format(dailyMessages)

  const mark = (reach: Reach, name: string) =>
    html`<span class="mark ${reach}" title="${name}" role="img" aria-label="${name}"></span>`
  /** A table with a column for each role. */
  const marks = (head: string, rows: unknown[][]) =>
    table(
      'marks',
      [html`<span class="unseen">${translate(head)}</span>`, ...ROLES.map(({ name }) => translate(name))],
      rows,
    )

  const sections: [id: string, title: string, content: unknown][] = [
    [
      'papeis',
      translate('Papéis'),
      html`<dl>${ROLES.map(({ name, about }) => html`<div><dt>${translate(name)}</dt><dd>${translate(about)}</dd></div>`)}</dl>`,
    ],
    [
      'direitos',
      translate('O que cada papel pode fazer'),
      html`<p class="legend">${Object.entries(REACH).map(([reach, name]) => html`<span><i class="mark ${reach}"></i>${translate(name)}</span>`)}</p>
        ${marks(
          'Ação',
          ABILITIES.map(([what, ...reach]) => [translate(what), ...reach.map(one => mark(one, translate(REACH[one])))]),
        )}`,
    ],
    [
      'limites',
      translate('Integrações e limites'),
      html`<p>${translate('Cada pessoa pode enviar até {n} mensagens por dia, somando todas as IAs.').replace('{n}', number)}
          ${translate('Onde nenhuma empresa ou pessoa tem outra definição, vale agora:')}</p>
        ${marks(
          'Integração',
          integrationsNow(standards).map(({ label, on }) => [
            translate(label),
            ...on.map(one => (one ? mark('all', translate('Ligada')) : mark('none', translate('Desligada')))),
          ]),
        )}
        <h3>${translate('O que vale quando há várias definições')}</h3>
        <ol>${PRECEDENCE.map(text => html`<li>${translate(text)}</li>`)}</ol>`,
    ],
    [
      'ias',
      translate('IAs para todos'),
      html`<p>${formatCode(
        translate(
          'Cadastre uma API em Plataforma → IA & APIs e marque-a como compartilhada, ou defina uma variável `MODEL_API_<ID>` para cada API antes de iniciar o serviço. O que vem de uma variável só muda nela.',
        ),
      )}</p>
        <pre><code>${modelApiExample}</code></pre>`,
    ],
    [
      'configuracoes',
      translate('Configurações do serviço'),
      html`<p>${translate('Todas vêm do ambiente em que o serviço é iniciado.')}</p>
        ${table(
          'settings',
          ['Nome', 'O que faz', 'Sem ela'].map(translate),
          settings.map(texts => texts.map(text => formatCode(translate(text)))),
        )}`,
    ],
    [
      'maquinas',
      translate('Além de uma máquina'),
      html`<p>${formatCode(
        translate(
          'Com estas configurações, várias cópias do serviço trabalham juntas. Todas precisam da mesma pasta `data/secrets/`, e o projeto hospedado, das regras de `service/hosted/rules.json`.',
        ),
      )}</p>
        ${table(
          'settings',
          ['Nome', 'O que faz'].map(translate),
          MULTI_MACHINE_SETTINGS.map(texts => texts.map(text => formatCode(translate(text)))),
        )}`,
    ],
  ]

  return html`<!doctype html>
<html lang="${language}">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${translate('Documentação do Velmora')}</title>
    <style>${raw(style)}</style>
  </head>
  <body>
    <nav aria-label="${translate('Conteúdo')}"><ol>
      ${sections.map(([id, title]) => html`<li><a href="#${id}">${title}</a></li>`)}
    </ol></nav>
    <main>
      <h1>${translate('Documentação do Velmora')}</h1>
      <p class="lead">${translate('O que quem administra a plataforma precisa saber: quem pode o quê, que limites valem e como o serviço é configurado.')}</p>
      ${sections.map(([id, title, content]) => html`<section id="${id}"><h2>${title}</h2>${content}</section>`)}
    </main>
  </body>
</html>`
}
